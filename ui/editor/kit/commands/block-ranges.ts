import { syntaxTree } from "@codemirror/language";
import type { EditorState, Line } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import { openFence } from "../../../note/text/fences";
import { embedOfLine } from "../../../note/text/plain-links";
import type { TextRange } from "../contracts/view-modes";
import { headingFoldRange } from "../structure/heading-fold-range";
import { parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { isWords } from "./block-gaps";

/** A piece of a note that moves as a whole. */
export interface BlockRange extends TextRange {
  readonly firstLineFrom: number;
  readonly lastLineFrom: number;
  /** "RawFencedCode", "HeadingSection", "Paragraph", "Columns", or what the parser calls the block. */
  readonly kind: string;
}

export interface RawFencedBlock {
  /** Lines count from 1. */
  readonly fromLine: number;
  readonly toLine: number;
  readonly range: BlockRange;
}

/**
 * The block on a position's line: columns, fenced code, a heading with its section, a list item with those below it, a
 * paragraph, or another block of the note.
 */
export function blockRangeAtLine(state: EditorState, position: number): BlockRange {
  const line = state.doc.lineAt(position);
  const { top, item } = blocksAt(state, firstTextOffset(line));
  const columns = columnsMarkedBy(state, line);
  if (columns) return columns;
  if (top?.name === "FencedCode") return nodeRange(state, top);
  const raw = rawFencedBlockFromLine(state, line);
  if (raw) return raw;
  if (!top) {
    const around = rawFencedBlocks(state).find(
      ({ fromLine, toLine }) => fromLine <= line.number && line.number <= toLine,
    );
    if (around) return around.range;
  }
  const section = headingFoldRange(state, line.from);
  if (section) {
    const to = clampSectionToColumns(state, line, section.to);
    const lastLineFrom = state.doc.lineAt(Math.max(line.from, to - 1)).from;
    return { from: line.from, to, firstLineFrom: line.from, lastLineFrom, kind: "HeadingSection" };
  }
  // Words at the left edge right below a list are a paragraph to whoever sees them.
  const isItem = item !== null && (/^[\s>]/.test(line.text) || parseListLine(line.text) !== null);
  if (isItem) return nodeRange(state, item);
  return top && !item && top.name !== "Paragraph" ? nodeRange(state, top) : paragraphRange(state, line, item !== null);
}

/** The columns whose markers a line is one of, as are all that can be pointed at. */
function columnsMarkedBy(state: EditorState, line: Line): BlockRange | null {
  const { columnsMarkerLineNumbers, columnsDocument } = getStructureIndex(state);
  if (!columnsMarkerLineNumbers.has(line.number)) return null;
  const region = columnsDocument.regions.find(({ sourceRange: { from, to } }) => line.from >= from && line.to <= to);
  return region
    ? linesRange(state.doc.lineAt(region.sourceRange.from), state.doc.lineAt(region.sourceRange.to), "Columns")
    : null;
}

/** The lines of a paragraph, which one may have wrapped. A picture or another embed on its own line stands for itself. */
function paragraphRange({ doc }: EditorState, line: Line, isBelowItem: boolean): BlockRange {
  const goesOn = (number: number) => {
    const text = number >= 1 && number <= doc.lines ? doc.line(number).text : "";
    return isWords(text) && embedOfLine(text) === null && !(isBelowItem && /^\s/.test(text));
  };
  let [first, last] = [line.number, line.number];
  if (goesOn(line.number)) {
    while (goesOn(first - 1)) first -= 1;
    while (goesOn(last + 1)) last += 1;
  }
  return linesRange(doc.line(first), doc.line(last), "Paragraph");
}

function linesRange(first: Line, last: Line, kind: string): BlockRange {
  return { from: first.from, to: last.to, firstLineFrom: first.from, lastLineFrom: last.from, kind };
}

/** The fenced code that a line opens; null for other lines. An unclosed fence runs to the end. */
export function rawFencedBlockFromLine(state: EditorState, line: Line): BlockRange | null {
  if (!openFence(line.text)) return null;
  return rawFencedBlocks(state).find(({ fromLine }) => fromLine === line.number)?.range ?? null;
}

/** All fenced code, found by its lines alone. */
export function rawFencedBlocks(state: EditorState): RawFencedBlock[] {
  return getStructureIndex(state).fences.map(({ lineStart, lineEnd }) => {
    const first = state.doc.line(lineStart + 1);
    const last = state.doc.line(lineEnd);
    const range = { from: first.from, to: last.to, firstLineFrom: first.from, lastLineFrom: last.from };
    return { fromLine: lineStart + 1, toLine: lineEnd, range: { ...range, kind: "RawFencedCode" } };
  });
}

/** A section inside a column ends where the column does. */
export function clampSectionToColumns(state: EditorState, heading: Line, end: number): number {
  const index = getStructureIndex(state);
  const markers = index.columnsMarkerLineNumbers;
  if (markers.size === 0) return end;
  const isInColumns = index.columnsDocument.regions.some(
    ({ sourceRange }) => heading.from >= sourceRange.from && heading.from < sourceRange.to,
  );
  if (!isInColumns) return end;
  const next = Math.min(...[...markers].filter((number) => number > heading.number));
  if (next > state.doc.lines || state.doc.line(next).from > end) return end;
  return Math.min(end, Math.max(heading.to, state.doc.line(next - 1).to));
}

/** The innermost list item and the outermost block at a position. */
export function blocksAt(
  state: EditorState,
  position: number,
): { readonly top: SyntaxNode | null; readonly item: SyntaxNode | null } {
  let item: SyntaxNode | null = null;
  // Not the innermost node: HTML and code have trees of their own, with outermost nodes that are no blocks.
  for (let node: SyntaxNode | null = syntaxTree(state).resolve(position, 1); node; node = node.parent) {
    if (node.name === "ListItem") item ??= node;
    if (node.parent?.type.isTop) return { top: node, item };
  }
  return { top: null, item };
}

/** Where a line begins behind its indentation and the signs of quotes. */
export function firstTextOffset({ from, text }: Line): number {
  return from + /^[\s>]*/.exec(text)![0].length;
}

/** The lines of a block, with the blanks and the signs of a quote that stand before it. */
export function nodeRange({ doc }: EditorState, { from, to, name }: SyntaxNode): BlockRange {
  return linesRange(doc.lineAt(from), doc.lineAt(to), name);
}
