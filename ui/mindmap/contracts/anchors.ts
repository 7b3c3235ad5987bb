import type { MindmapHeadingRecord, MindmapSourceModel } from "./source";

/** A heading with an anchor of its own, as the text reads now. */
export interface HeadingAnchorResult {
  readonly blockId: string;
  readonly heading: MindmapHeadingRecord;
  readonly source: MindmapSourceModel;
}

/** Gives headings an anchor, so that positions and colours stay with them. */
export interface MindmapAnchorService {
  /** Resolves without a write when the heading has one. Rejects with a `MindmapAnchorError`, whose `code` tells why. */
  ensureHeadingAnchor(source: MindmapSourceModel, heading: MindmapHeadingRecord): Promise<HeadingAnchorResult>;
  dispose(): void;
}
