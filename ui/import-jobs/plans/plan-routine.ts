import type { ImportPlannerPorts, ImportPreviewV1 } from "../../import/preview/contracts";
import { planImportRoutinePreview } from "../../import/preview/plan-preview";
import { isOfNote, templateColumns } from "../../import/preview/template";
import type { ImportRoutine } from "../../import/routines/routine";
import { assertColumn } from "../../import/tables/prepare-table";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { vaultPlannerPorts } from "./planner-ports";

/** Somebody may be typing in a note, or another program write one: the notes are looked up once more. */
const MAX_TRIES = 5;

/** The columns that a routine reads, what identifies the rows first. */
export function expectedColumns({ identity, mappings, create }: ImportRoutine): readonly string[] {
  const ofBody = templateColumns(create.bodyTemplate ?? "").filter((column) => !isOfNote(column));
  return [
    ...new Set([
      identity.sourceField,
      ...mappings.map(({ sourceField }) => sourceField),
      ...(create.enabled ? [...templateColumns(create.titleTemplate), ...ofBody] : []),
    ]),
  ];
}

/** Finds out what a routine would do to the notes of the open vault, if it is still the one that is given. */
export async function planRoutine(
  data: VaultDataLayer,
  routine: ImportRoutine,
  readSource: ImportPlannerPorts["source"]["readSource"],
  signal: AbortSignal,
): Promise<ImportPreviewV1> {
  const source: ImportPlannerPorts["source"] = {
    async readSource(...given) {
      const read = await readSource(...given);
      // A title may need a column that no property does.
      for (const column of expectedColumns(routine)) assertColumn(read.table.headers, column);
      return read;
    },
  };
  const getRoutine = async (routineId: string) => {
    const current = await data.getImportRoutine(routineId);
    if (current && current.revision !== routine.revision) {
      throw Object.assign(new Error(), { code: "routine-revision-changed" });
    }
    return current;
  };
  const ports = { ...vaultPlannerPorts(data, source, signal), routine: { getRoutine } };
  for (let tries = 1; ; tries += 1) {
    try {
      return await planImportRoutinePreview(routine.id, ports);
    } catch (error) {
      const isStale = (error as { readonly code?: unknown }).code === "lookup-stale";
      if (!isStale || tries === MAX_TRIES || signal.aborted) throw error;
    }
  }
}
