import type { NoteProjection } from "../../editor/surfaces/projection/contracts";
import { BLOCK_ANCHOR_ORIGIN } from "../../note/structure/block-anchor-port";
import {
  type BlockLocation,
  type EnsureAnchorOptions,
  newNodeAnchorId,
} from "../../note/structure/ensure-block-anchor";
import type { HeadingAnchorResult, MindmapAnchorService } from "../contracts/anchors";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import { parseMindmapSource } from "../source/parse-source";
import { withMapAnchor } from "../text-blocks/heading-lines";

export interface AnchorServiceOptions {
  readonly noteId: string;
  /** Of the whole note. */
  readonly projection: Pick<NoteProjection, "getCurrent" | "descriptor" | "replace">;
  /** The data layer's. Rejects when the note has changed since. */
  ensureBlockAnchor(noteId: string, block: BlockLocation, options: EnsureAnchorOptions): Promise<string>;
  /** Whether the note is only to be read here: nothing is written then, not even what nobody sees. */
  isReading(): boolean;
}

const MESSAGES = {
  released: "The mind map is closed.",
  "projection-unavailable": "The note can't be read now.",
  "stale-source": "The note has changed since the map was drawn.",
  "projection-not-whole": "Only a part of the note is open.",
  "source-unavailable": "The note is too large for a mind map.",
  "heading-mismatch": "The heading is not one of this note.",
  "ambiguous-anchor": "Another line has the same link ID as the heading.",
  "read-only": "The note can't be changed.",
  "anchor-missing": "The heading has lost its link ID again.",
  "heading-changed": "The heading was changed meanwhile.",
} as const;

/** A heading that got no anchor. */
export class MindmapAnchorError extends Error {
  override readonly name = "MindmapAnchorError";

  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}

export function createMindmapAnchorService(options: AnchorServiceOptions): MindmapAnchorService {
  const { noteId, projection } = options;
  /** Whoever asks twice for the same heading of the same text waits for the same write. */
  const underway = new Map<MindmapHeadingRecord, Promise<HeadingAnchorResult>>();
  let isReleased = false;

  /** The heading as the note reads now, which must be the one it was. */
  function confirm(asked: MindmapHeadingRecord): HeadingAnchorResult {
    if (isReleased) throw new MindmapAnchorError("released");
    const { text = "", revision } = projection.getCurrent();
    const source = parseMindmapSource(text, revision);
    const heading = source.headings.find(({ lineStart }) => lineStart === asked.lineStart);
    if (heading?.level !== asked.level || heading.text !== asked.text) throw new MindmapAnchorError("heading-changed");
    const { status, id } = heading.anchor;
    if (status !== "unique" || id === null) {
      throw new MindmapAnchorError(status === "none" ? "anchor-missing" : "ambiguous-anchor");
    }
    return Object.freeze({ blockId: id, heading, source });
  }

  /**
   * Writes the anchor where the data layer adds none: a heading without a name gets one so that it can be named, and
   * copies of a heading are told apart.
   */
  function writeOwn(source: MindmapSourceModel, heading: MindmapHeadingRecord): HeadingAnchorResult {
    const copies = copiesOf(source, heading);
    const content = withNewAnchors(source, copies.length > 0 ? copies : [heading]);
    projection.replace(content, { expectedRevision: source.revision, origin: BLOCK_ANCHOR_ORIGIN });
    return confirm(heading);
  }

  async function write(source: MindmapSourceModel, heading: MindmapHeadingRecord): Promise<HeadingAnchorResult> {
    const { lineStart, headingRange } = heading;
    const { from, to, lineEnd } = headingRange;
    const line = { from, to, text: source.content.slice(from, to), lineStart, lineEnd };
    try {
      await options.ensureBlockAnchor(
        noteId,
        { lineStart, lineEnd: lineStart },
        { marker: "mindmap", guard: { expectedSource: source.content, heading: line } },
      );
    } catch (error) {
      // It is in the note all the same when only somebody who follows the note has failed.
      if ((error as { readonly code?: unknown } | null)?.code !== "note-session.mutation-committed") throw error;
    }
    return confirm(heading);
  }

  return {
    async ensureHeadingAnchor(source, heading) {
      if (isReleased) throw new MindmapAnchorError("released");
      const { text, revision, readOnly } = projection.getCurrent();
      if (text === undefined) throw new MindmapAnchorError("projection-unavailable");
      if (source.content !== text || source.revision !== revision) throw new MindmapAnchorError("stale-source");
      if (projection.descriptor.kind !== "whole") throw new MindmapAnchorError("projection-not-whole");
      if (source.status !== "ready") throw new MindmapAnchorError("source-unavailable");
      if (source.headings[heading.sourceIndex] !== heading) throw new MindmapAnchorError("heading-mismatch");
      const { status, id } = heading.anchor;
      if (status === "unique" && id !== null) return Object.freeze({ blockId: id, heading, source });
      if (readOnly || options.isReading()) throw new MindmapAnchorError("read-only");
      if (status === "ambiguous" || heading.text === "") return writeOwn(source, heading);
      const known = underway.get(heading);
      if (known) return known;
      const work = write(source, heading).finally(() => underway.delete(heading));
      underway.set(heading, work);
      return work;
    },
    dispose() {
      isReleased = true;
      underway.clear();
    },
  };
}

/**
 * The headings that have the same anchor of the map as this one, their first. Anchors are hidden where notes are written,
 * so whoever copies a section copies them too.
 */
function copiesOf({ content, headings, anchors }: MindmapSourceModel, { sourceIndex, anchor }: MindmapHeadingRecord) {
  const use = anchors.get(anchor.id ?? "");
  const [first, ...others] = (use?.headingIndexes ?? []).map((index) => headings[index]!);
  const isOfMap = [first, ...others].every(
    (heading) =>
      heading && content.slice(heading.headingRange.from, heading.headingRange.to).includes(`<!--mm:${anchor.id}`),
  );
  // Something else that has the id, as a line of text, can't be given another.
  return first?.sourceIndex === sourceIndex && isOfMap && use?.count === others.length + 1 ? others : [];
}

function withNewAnchors({ content, anchors }: MindmapSourceModel, headings: readonly MindmapHeadingRecord[]): string {
  const used = new Set(anchors.keys());
  let text = content;
  for (const { headingRange } of headings.toReversed()) {
    const { from, to } = headingRange;
    const id = newNodeAnchorId((candidate) => used.has(candidate));
    used.add(id);
    text = text.slice(0, from) + withMapAnchor(text.slice(from, to), id) + text.slice(to);
  }
  return text;
}
