import { validateImportApplyCheckpoint } from "../../../import/apply/checkpoint";
import type { ImportApplyCheckpointV1 } from "../../../import/apply/contracts";
import { MAX_CHECKPOINT_BYTES, MAX_CHECKPOINTS } from "../../../import/routines/limits";
import type { DataLayerInternals } from "../internals";
import { IMPORT_RUNS_FOLDER } from "../vault-files";

const pathOf = (key: string) => `${IMPORT_RUNS_FOLDER}/${key.slice(key.indexOf(":") + 1)}.json`;

export async function readCheckpoint(data: DataLayerInternals, key: string): Promise<ImportApplyCheckpointV1 | null> {
  const path = pathOf(key);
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

/** Only a run that goes on needs its checkpoint, and that one is young. */
async function makeRoom(data: DataLayerInternals): Promise<void> {
  if (!(await data.fs.stat(IMPORT_RUNS_FOLDER))) return;
  const files: { readonly path: string; readonly modifiedAt: number }[] = [];
  for await (const entry of data.fs.list(IMPORT_RUNS_FOLDER)) if (entry.kind === "file") files.push(entry);
  files.sort((a, b) => b.modifiedAt - a.modifiedAt);
  for (const { path } of files.slice(MAX_CHECKPOINTS - 1)) await data.fs.delete(path);
}
