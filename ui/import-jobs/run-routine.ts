import { importWorkId } from "../import/apply/checkpoint";
import type { ImportPreviewV1 } from "../import/preview/contracts";
import type { ImportRoutine, ImportSource } from "../import/routines/routine";
import { sourceFingerprint } from "../import/tables/read-source";
import { readTable } from "../import/tables/read-table";
import { type ImportApplyOptions, PRIVATE_VALUES_CODE } from "../vault/data-layer/operations/imports";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { planRoutine } from "./plans/plan-routine";
import { readVaultSource } from "./plans/read-vault-source";
import { type ImportJobCounts, type ImportJobResult, NO_COUNTS } from "./records";

/** The consent under which a run writes without the person. */
export interface AutomaticWrites extends NonNullable<ImportApplyOptions["automationPolicy"]> {
  readonly approvalId: string;
  /** The same run for the same `work` until another came in between: what it has written stays the person's to change. */
  runIdOf(work: string): string;
}

export interface ImportRoutineJobRequest {
  readonly data: VaultDataLayer;
  readonly routine: ImportRoutine;
  /** Null where the run may only find out what there is to do. */
  readonly writes: AutomaticWrites | null;
  readonly signal: AbortSignal;
}

/** Plans a routine for the file that it watches, and applies exactly that if it may. */
export async function runImportRoutineJob({
  data,
  routine,
  writes,
  signal,
}: ImportRoutineJobRequest): Promise<ImportJobResult> {
  const label = routine.source.assetPath ?? "";
  const read = async (source: ImportSource) =>
    readTable({ bytes: await readVaultSource(data, source, signal), fileName: label, source, detects: false }, signal);
  let table: ReturnType<typeof read> | null = null;
  const readSource = async (source: ImportSource) => {
    table ??= read(source);
    return { ...(await table), label };
  };
  const preview = await planRoutine(data, routine, readSource, signal);
  const counts = { ...NO_COUNTS, leftOut: countLeftOut(preview) };
  const result = (outcome: ImportJobResult["outcome"], changes: Partial<ImportJobCounts> = {}): ImportJobResult => ({
    outcome,
    previewId: preview.token.id,
    counts: { ...counts, ...changes },
  });
  if (await hasLostFolder(data, routine, preview)) return result("folder-missing");
  if (!writes) return result("preview", { proposed: preview.operations.length });
  const { status, preflightFailure, detail } = await data.applyImportPreview(
    {
      preview,
      acceptedPreviewId: preview.token.id,
      runId: writes.runIdOf(importWorkId(preview)),
      execution: { mode: "automation", approvalId: writes.approvalId },
      signal,
    },
    {
      source: {
        readCurrentSource: async (source) => ({
          ...preview.source,
          fingerprint: await sourceFingerprint(await readVaultSource(data, source, signal)),
        }),
      },
      automationPolicy: writes,
    },
  );
  // Nothing differs, or all of that has been written before and changed by a person since.
  if (preview.operations.length === 0 || detail?.counts.attempted === 0) return result("preview");
  if (status === "invalid" || !detail) {
    const message = `The preview could not be applied: ${preflightFailure}.`;
    throw Object.assign(new Error(message), { code: preflightFailure ?? "preview-invalid" });
  }
  const { updated, created, unchanged, attempted } = detail.counts;
  const withheld = detail.statuses.filter(({ code }) => code === PRIVATE_VALUES_CODE).length;
  return result(status, {
    ...{ updated, created, withheld },
    unwritten: attempted - updated - created - unchanged - withheld,
  });
}

/** The rows that should stand for a note and don't. Blank ones are no loss. */
function countLeftOut({ rows, counts }: ImportPreviewV1): number {
  const { create, update, unchanged } = counts.classifications;
  const blank = rows.filter(({ diagnosticCode }) => diagnosticCode === "blank-record").length;
  return counts.sourceRecords - create - update - unchanged - blank;
}

/**
 * Whether the folder for new notes seems to have another name by now: it is gone, and notes that the routine knows are
 * out of its reach. Only a person can say where new ones go then.
 */
async function hasLostFolder(
  data: VaultDataLayer,
  { create }: ImportRoutine,
  { rows, operations }: ImportPreviewV1,
): Promise<boolean> {
  const isLeftBehind =
    operations.some(({ kind }) => kind === "create") &&
    rows.some(({ classification }) => classification === "out-of-scope-match");
  return isLeftBehind && create.folder !== "" && !(await data.statFile(create.folder));
}
