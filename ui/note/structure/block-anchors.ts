/*
 * Resolves an anchor id to the lines, offsets and text of the block or section it marks.
 * `buildAnchorIndex` reads a body once into lines, offsets, blocks, anchor tokens and headings;
 * `resolveBlockAnchor` then looks the id up among both tokens and blocks and answers only when the
 * two agree. A caller with many ids should build the index once and pass it in, since a string is
 * indexed anew on every call. Failures come back as frozen results with a reason.
 */
import { cleanHeadingText, parseAtxHeadingLine } from "../text/headings";
import { withoutReturn } from "../text/source-lines";
import { type AnchorToken, collectAnchorTokens } from "./anchor-tokens";
import { type MarkdownBlock, type MarkdownBlockKind, scanMarkdownBlocks, sectionEndLine } from "./markdown-blocks";

/** All that a body says about its anchors, so that many can be resolved in one pass. */
export interface AnchorIndex {
  readonly source: string;
  /**
   * Split at "\n" only, so a line of a Windows file still ends with "\r" and the offsets stay true
   * to `source`.
   */
  readonly lines: readonly string[];
  /** The offset of each line. */
  readonly starts: readonly number[];
  /**
   * A list for each id, so that a second block with the same id is noticed and doesn't replace the
   * first.
   */
  readonly blocksByAnchor: ReadonlyMap<string, readonly MarkdownBlock[]>;
  readonly anchorsById: ReadonlyMap<string, readonly AnchorToken[]>;
  readonly headings: readonly { readonly level: number; readonly line: number; readonly text: string }[];
}

export interface BlockDescriptor {
  readonly blockId: string;
  /** A "section" is a heading with all that stands below it. */
  readonly mode: "paragraph" | "section";
}

export type BlockAnchorResolution =
  | {
      readonly status: "resolved";
      readonly reason: null;
      readonly descriptor: BlockDescriptor;
      /** The block without its anchor; of a section its heading's text. */
      readonly text: string;
      /**
       * Offsets in the indexed body. They include the anchor, which `text` leaves out, and stop
       * before the last line's break.
       */
      readonly range: { readonly from: number; readonly to: number };
      /** Counted from 1, inclusive. */
      readonly lineStart: number;
      readonly lineEnd: number;
      readonly blockKind: MarkdownBlockKind;
      readonly anchorFormat: AnchorToken["format"];
    }
  | {
      readonly status: "lost" | "ambiguous";
      readonly reason:
        | "missing-anchor"
        | "duplicate-anchor"
        | "malformed-anchor"
        | "anchor-not-heading"
        | "malformed-heading";
      /**
       * The request as it was understood: an id that is no string stands here as "".
       */
      readonly descriptor: BlockDescriptor;
      /** How often the id occurs, when it does more than once. */
      readonly matches?: number;
      readonly blockKind?: MarkdownBlockKind;
    };

const BLOCK_ID = /^[A-Za-z0-9_-]{1,128}$/;

export function buildAnchorIndex(body: string | null | undefined): AnchorIndex {
  const source = String(body ?? "");
  const lines = source.split("\n");
  let next = 0;
  const starts = lines.map((line) => {
    const start = next;
    // One more for the "\n" that the split took away: "One\r\ntwo" gives the line "One\r" of
    // length 4, so the next starts at 5.
    next += line.length + 1;
    return start;
  });
  const blocks = scanMarkdownBlocks(source);
  const blocksByAnchor = new Map<string, MarkdownBlock[]>();
  for (const block of blocks) {
    if (block.anchorId === null) continue;
    const named = blocksByAnchor.get(block.anchorId);
    if (named) named.push(block);
    else blocksByAnchor.set(block.anchorId, [block]);
  }
  const headings = blocks.flatMap(({ kind, lineStart }) => {
    const heading = kind === "heading" ? parseAtxHeadingLine(lines[lineStart] ?? "") : null;
    return heading ? [{ level: heading.level, line: lineStart, text: cleanHeadingText(heading.text) }] : [];
  });
  return Object.freeze({
    source,
    lines,
    starts,
    blocksByAnchor,
    anchorsById: collectAnchorTokens(lines, starts),
    headings,
  });
}

/** Finds the block, or the section, that an anchor names. */
export function resolveBlockAnchor(
  source: AnchorIndex | string,
  request: { readonly blockId?: unknown; readonly mode?: unknown },
): BlockAnchorResolution {
  const index = typeof source === "string" ? buildAnchorIndex(source) : source;
  const blockId = typeof request.blockId === "string" ? request.blockId : "";
  // Any mode other than "section" counts as "paragraph".
  const descriptor: BlockDescriptor = { blockId, mode: request.mode === "section" ? "section" : "paragraph" };
  const lost = (reason: (BlockAnchorResolution & { status: "lost" })["reason"], blockKind?: MarkdownBlockKind) =>
    Object.freeze({ status: "lost" as const, reason, descriptor, ...(blockKind && { blockKind }) });

  if (!BLOCK_ID.test(blockId)) return lost("missing-anchor");
  const tokens = index.anchorsById.get(blockId) ?? [];
  const blocks = index.blocksByAnchor.get(blockId) ?? [];
  // Must come before the first of each is taken below, or a doubled id would quietly resolve to
  // its first place. A comment anchor and a caret anchor with the same id count as two.
  if (tokens.length > 1 || blocks.length > 1) {
    return Object.freeze({ status: "ambiguous", reason: "duplicate-anchor", descriptor, matches: tokens.length });
  }
  const [token] = tokens;
  const [block] = blocks;
  if (!token) return lost("missing-anchor");
  // An anchor in the middle of a block names nothing: only the last line's counts.
  if (token.line !== block?.lineEnd) return lost("malformed-anchor");

  let lineEnd = block.lineEnd;
  if (descriptor.mode === "section") {
    // Only a heading has a section. The block's kind goes along so the caller can tell what was
    // found.
    if (block.kind !== "heading") return lost("anchor-not-heading", block.kind);
    const headings = index.headings.map(({ level, line }) => ({ level, lineStart: line }));
    const end = sectionEndLine(headings, block.lineStart, index.lines.length);
    if (end === null) return lost("malformed-heading");
    lineEnd = end;
  }
  const lines = index.lines.slice(block.lineStart, lineEnd + 1).map(withoutReturn);
  const from = index.starts[block.lineStart] ?? 0;
  // Measured before the anchor is cut below, so the range covers the anchor but no "\r". For
  // "One\r\ntwo ^x" the last line starts at 5 and the range ends at 11.
  const to = (index.starts[lineEnd] ?? 0) + (lines.at(-1)?.length ?? 0);
  const anchored = token.line - block.lineStart;
  // Token offsets count from the start of the body, so the line's own start is handed over to turn
  // them into places within the line.
  lines[anchored] = cutToken(lines[anchored] ?? "", token, index.starts[token.line] ?? 0);
  const [first = ""] = lines;
  return Object.freeze({
    status: "resolved",
    reason: null,
    descriptor,
    text: descriptor.mode === "section" ? (parseAtxHeadingLine(first)?.text ?? first.trim()) : lines.join("\n"),
    range: Object.freeze({ from, to }),
    lineStart: block.lineStart + 1,
    lineEnd: lineEnd + 1,
    blockKind: block.kind,
    anchorFormat: token.format,
  });
}

/** A line without its anchor and the blanks that part them. */
function cutToken(line: string, token: AnchorToken, lineStart: number): string {
  // Trimming both parts turns "One ^anchor-01  " into "One".
  const before = line.slice(0, token.from - lineStart).trimEnd();
  return before + line.slice(token.to - lineStart).trimEnd();
}
