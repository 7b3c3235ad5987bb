import { AUTOMATIC_RUN_PREFIX, validateImportApplyCheckpoint } from "../../../import/apply/checkpoint";
import type { ImportApplyCheckpointV1 } from "../../../import/apply/contracts";
import { MAX_CHECKPOINT_BYTES, MAX_CHECKPOINTS } from "../../../import/routines/limits";
import type { DataLayerInternals } from "../internals";
import { IMPORT_RUNS_FOLDER } from "../vault-files";

const pathOf = (key: string) => `${IMPORT_RUNS_FOLDER}/${key.slice(key.indexOf(":") + 1)}.json`;

export function readCheckpoint(data: DataLayerInternals, key: string): Promise<ImportApplyCheckpointV1 | null> {
  return readCheckpointFile(data, pathOf(key));
}

async function readCheckpointFile(data: DataLayerInternals, path: string): Promise<ImportApplyCheckpointV1 | null> {
  const stat = await data.fs.stat(path);
  if (!stat) return null;
  if (stat.kind !== "file" || stat.size > MAX_CHECKPOINT_BYTES) {
    throw new Error("The import apply checkpoint is not a bounded ordinary file.");
  }
  const bytes = await data.fs.readBounded(path, MAX_CHECKPOINT_BYTES);
  return validateImportApplyCheckpoint(JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes)));
}

/** Keeps how far a run has come, with all that another try of the same run has kept meanwhile. */
export function writeCheckpoint(data: DataLayerInternals, checkpoint: ImportApplyCheckpointV1): Promise<void> {
  const path = pathOf(checkpoint.key);
  return data._lockedVaultConfigWrite(path, async () => {
    const stored = await readCheckpoint(data, checkpoint.key);
    if (!stored) await makeRoom(data);
    const { materialConfigurationSignature: signature, succeededOperationIds: succeeded } = checkpoint;
    if (stored && stored.materialConfigurationSignature !== signature) {
      throw new Error("The import checkpoint material configuration changed concurrently.");
    }
    const all = new Set([...(stored?.succeededOperationIds ?? []), ...succeeded]);
    const next = { ...checkpoint, succeededOperationIds: [...all].sort() };
    await data.fs.write(path, new TextEncoder().encode(JSON.stringify(next)));
  });
}

/**
 * Only a run that goes on needs its checkpoint. One by hand is young then, but the last automatic one of a routine goes
 * on until its file changes: without its checkpoint it would write over what people have changed since.
 */
async function makeRoom(data: DataLayerInternals): Promise<void> {
  if (!(await data.fs.stat(IMPORT_RUNS_FOLDER))) return;
  const files: { readonly path: string; readonly modifiedAt: number }[] = [];
  for await (const entry of data.fs.list(IMPORT_RUNS_FOLDER)) if (entry.kind === "file") files.push(entry);
  if (files.length < MAX_CHECKPOINTS) return;
  files.sort((a, b) => b.modifiedAt - a.modifiedAt);
  const automatic = new Set<string>();
  for (const [index, { path }] of files.entries()) {
    const checkpoint = await readCheckpointFile(data, path).catch(() => null);
    if (checkpoint?.runId.startsWith(AUTOMATIC_RUN_PREFIX) && !automatic.has(checkpoint.routineId)) {
      automatic.add(checkpoint.routineId);
    } else if (index >= MAX_CHECKPOINTS - 1) {
      await data.fs.delete(path);
    }
  }
}
