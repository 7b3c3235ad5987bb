/*
 * Runs mergeSyncedFile for each task with a handwriting merger that merges nothing: it only
 * reports a conflict that carries the bytes of theirs.
 */
import { answerTasks } from "../../import/worker-task";
import type { HandwritingMerger, MergeRequest } from "../../records/sync/merge-outcome";
import { mergeSyncedFile } from "./merge-synced-file";

/** Handwriting is merged in the window. */
const noHandwriting: HandwritingMerger = {
  check: () => null,
  merge: ({ theirs }) => ({ kind: "conflict", reason: "handwriting", conflictBytes: theirs }),
};

answerTasks((request: MergeRequest) => mergeSyncedFile(request, noHandwriting));
