import { ownMemory, runTask } from "../../import/worker-task";
import type { HandwritingMerger, MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { mergeSyncedFile } from "./merge-synced-file";

/** Versions that are shorter together are merged in less time than a worker takes to start. */
const LONG = 30_000;

/**
 * Does the same as `mergeSyncedFile`, with long texts beside the window's thread. Somebody may write in the file
 * meanwhile: whoever writes the answer checks that the versions still are those of the file.
 */
export async function mergeBeside(request: MergeRequest, handwriting: HandwritingMerger): Promise<MergeOutcome> {
  const { path, base, ours, theirs } = request;
  const kind = syncedFileKind(path);
  const isShort = base.length + ours.length + theirs.length < LONG;
  if (typeof Worker === "undefined" || isShort || kind === "ink" || kind === "opaque") {
    return mergeSyncedFile(request, handwriting);
  }
  const start = () => new Worker(new URL("./merge-worker.ts", import.meta.url), { type: "module" });
  // A view takes the whole memory along in which it lies.
  const versions = { base: ownMemory(base), ours: ownMemory(ours), theirs: ownMemory(theirs) };
  try {
    return await runTask<MergeRequest, MergeOutcome>(start, { ...request, ...versions });
  } catch {
    // A worker that can't be had is no reason to keep two versions apart.
    return mergeSyncedFile(request, handwriting);
  }
}
