import type { HandwritingMerger } from "../../ui/records/sync/merge-outcome";
import { createVaultEngine } from "../../ui/sync/engine/file-sync-engine";
import type { ModelEngine, ModelSync } from "./engine";
import { VaultServer } from "./servers";

/** Nobody writes by hand here. */
export const handwriting: HandwritingMerger = {
  check: () => null,
  merge: ({ theirs }) => ({ kind: "conflict", reason: "handwriting", conflictBytes: theirs }),
};

/** Pictures with a few words go beside the line. */
const MAX_INLINE_CONTENT_LENGTH = 60;

/** A vault of one person. */
export const vaultSync: ModelSync = {
  newcomers: { "device-9": "anna" },
  createServer: () => new VaultServer(),
  createEngine: (ports) =>
    createVaultEngine({
      ...{ ...ports, handwriting, longestUpdateOf: () => Number.POSITIVE_INFINITY },
      maxInlineContentLength: MAX_INLINE_CONTENT_LENGTH,
    }) as ModelEngine,
};
