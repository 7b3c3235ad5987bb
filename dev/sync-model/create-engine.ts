import { createVaultEngine } from "../../ui/sync/engine/file-sync-engine";
import type { HandwritingMerger } from "../../ui/sync/records/merge-outcome";
import type { CreateEngine } from "./engine";

/** Nobody writes by hand here. */
const handwriting: HandwritingMerger = {
  check: () => null,
  merge: ({ theirs }) => ({ kind: "conflict", reason: "handwriting", conflictBytes: theirs }),
};

/** Pictures with a few words go beside the line. */
const MAX_INLINE_CONTENT_LENGTH = 60;

export const createModelEngine: CreateEngine = (ports) =>
  createVaultEngine({ ...ports, handwriting, maxInlineContentLength: MAX_INLINE_CONTENT_LENGTH });
