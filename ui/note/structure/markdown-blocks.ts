import { computeHeadingExtents, type HeadingAtLine, scanFencesAndHeadings } from "../text/headings";
import { trailingAnchorId } from "./anchor-tokens";
import { type ColumnsDocument, parseColumnsDocument } from "./columns-document";

export type MarkdownBlockKind = "paragraph" | "heading" | "blockquote" | "listItem";

/** A part of a note that a link can point at. Lines are counted from 0, both inclusive. */
export interface MarkdownBlock {
  readonly kind: MarkdownBlockKind;
  readonly lineStart: number;
  readonly lineEnd: number;
  readonly text: string;
  /** The id of the anchor at the end of the block, or null. */
  readonly anchorId: string | null;
}

export const QUOTE = /^ {0,3}>/;
/** A line that is a block of its own, whatever stands around it. */
export const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;

/** The blocks of a body from top to bottom. Fenced code and column markers belong to none. */
export function scanMarkdownBlocks(
  body: string,
  columns: ColumnsDocument = parseColumnsDocument(body),
): MarkdownBlock[] {
  const lines = body.split("\n");
  const { fenced, headings } = scanFencesAndHeadings(lines);
  const headingLines = new Set(headings.map((heading) => heading.lineStart));
  const markerLines = new Set(
    columns.regions.flatMap((region) => [
      region.markerRange.lineStart,
      region.endMarkerRange.lineStart,
      ...region.columns.map((column) => column.markerRange.lineStart),
    ]),
  );
  const isQuote = (line: number) => !fenced[line] && QUOTE.test(lines[line] ?? "");

  const blocks: MarkdownBlock[] = [];
  const add = (kind: MarkdownBlockKind, lineStart: number, lineEnd: number) => {
    const text = lines.slice(lineStart, lineEnd + 1).join("\n");
    blocks.push({ kind, lineStart, lineEnd, text, anchorId: trailingAnchorId(lines[lineEnd] ?? "") });
  };
  let paragraph: number | null = null;
  const closeParagraph = (next: number) => {
    if (paragraph !== null) add("paragraph", paragraph, next - 1);
    paragraph = null;
  };
  for (let line = 0; line < lines.length; line += 1) {
    const text = lines[line] ?? "";
    if (markerLines.has(line) || fenced[line] || text.trim() === "") closeParagraph(line);
    else if (headingLines.has(line)) {
      closeParagraph(line);
      add("heading", line, line);
    } else if (isQuote(line)) {
      closeParagraph(line);
      const first = line;
      while (isQuote(line + 1)) line += 1;
      add("blockquote", first, line);
    } else if (LIST_ITEM.test(text)) {
      closeParagraph(line);
      add("listItem", line, line);
    } else paragraph ??= line;
  }
  closeParagraph(lines.length);
  return blocks;
}

/** Where a block stands in its body. */
export interface BlockRange {
  readonly block: MarkdownBlock;
  readonly lineStart: number;
  readonly lineEnd: number;
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

/** The block that carries an anchor, or null. */
export function findBlockByAnchor(body: string, anchorId: string): MarkdownBlock | null {
  // Most bodies don't hold the id at all.
  if (anchorId === "" || !body.includes(anchorId)) return null;
  const blocks = scanMarkdownBlocks(body);
  const index = blocks.findIndex((block) => block.anchorId === anchorId);
  const block = blocks[index];
  return block?.text.trim() === `^${anchorId}` ? blockAbove(body, blocks, index) : (block ?? null);
}

/** Other programs put the anchor of a table, a quote or a whole list into a line of its own below it. */
function blockAbove(body: string, blocks: readonly MarkdownBlock[], index: number): MarkdownBlock {
  const anchor = blocks[index]!;
  const above = blocks[index - 1];
  const lines = body.split("\n");
  const between = lines.slice((above?.lineEnd ?? 0) + 1, anchor.lineStart);
  // Where the block was deleted, the one before it must not take its place.
  const isNext = between.length < 2 && between.every((line) => line.trim() === "");
  if (!above || !isNext || above.anchorId !== null) return anchor;
  let first = index - 1;
  while (above.kind === "listItem" && blocks[first - 1]?.lineEnd === blocks[first]!.lineStart - 1) {
    if (blocks[first - 1]!.kind !== "listItem") break;
    first -= 1;
  }
  const { lineStart } = blocks[first]!;
  const text = lines.slice(lineStart, above.lineEnd + 1).join("\n");
  return { ...above, lineStart, text, anchorId: anchor.anchorId };
}

/** The range of an anchored block or, as a "section", of all that stands below its heading too. */
export function locateBlockRange(
  body: string,
  blockId: string,
  mode: "block" | "section" = "block",
): BlockRange | null {
  const block = findBlockByAnchor(body, blockId);
  if (!block) return null;
  const lines = body.split("\n");
  const { lineStart } = block;
  const section =
    mode === "section" ? sectionEndLine(scanFencesAndHeadings(lines).headings, lineStart, lines.length) : null;
  const lineEnd = section ?? block.lineEnd;
  const from = lines.slice(0, lineStart).reduce((offset, line) => offset + line.length + 1, 0);
  const text = lines.slice(lineStart, lineEnd + 1).join("\n");
  return { block, lineStart, lineEnd, from, to: from + text.length, text };
}

/** The last line of the section that the heading on `line` opens, or null without a heading there. */
export function sectionEndLine(
  headings: readonly Pick<HeadingAtLine, "lineStart" | "level">[],
  line: number,
  lineCount: number,
): number | null {
  const index = headings.findIndex((heading) => heading.lineStart === line);
  return computeHeadingExtents(headings, lineCount).sectionEnd[index] ?? null;
}
