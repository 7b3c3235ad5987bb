import { FileSyncEngine } from "../../ui/sync/engine/file-sync-engine";
import type { HandwritingMerger } from "../../ui/sync/records/merge-outcome";
import type { CreateEngine } from "./engine";

/** Nobody writes by hand here. */
const handwriting: HandwritingMerger = {
  check: () => null,
  merge: ({ theirs }) => ({ kind: "conflict", reason: "handwriting", conflictBytes: theirs }),
};

export const createModelEngine: CreateEngine = (ports) =>
  new FileSyncEngine({
    ...ports,
    handwriting,
    transfer: {
      upload: async () => {},
      download: async () => new Uint8Array(),
    },
  });
