import { syntaxTree } from "@codemirror/language";
import type { EditorState, Line } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import { openFence } from "../../../note/text/fences";
import type { TextRange } from "../contracts/view-modes";
import { headingFoldRange } from "../structure/heading-fold-range";
import { getStructureIndex } from "../structure/structure-index";

/** A piece of a note that moves as a whole. */
export interface BlockRange extends TextRange {
  readonly firstLineFrom: number;
  readonly lastLineFrom: number;
  /** "RawFencedCode", "HeadingSection", "Line", or what the parser calls the block. */
  readonly kind: string;
}

export interface RawFencedBlock {
  /** Lines count from 1. */
  readonly fromLine: number;
  readonly toLine: number;
  readonly range: BlockRange;
}

/**
 * The block on a position's line: fenced code, a heading with its section, a list item with those below it, a line
 * of a paragraph, or another block of the note.
 */
export function blockRangeAtLine(state: EditorState, position: number): BlockRange {
  const line = state.doc.lineAt(position);
  const { top, item } = blocksAt(state, firstTextOffset(line));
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
  if (item) return nodeRange(state, item);
  return top && top.name !== "Paragraph" ? nodeRange(state, top) : lineRange(line);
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

export function firstTextOffset({ from, text }: Line): number {
  return from + /^\s*/.exec(text)![0].length;
}

/** An item below another takes the blanks before it along. */
export function nodeRange({ doc }: EditorState, { from, to, name }: SyntaxNode): BlockRange {
  const line = doc.lineAt(from);
  const isIndented = line.text.slice(0, from - line.from).trim() === "";
  return {
    from: isIndented ? line.from : from,
    to,
    firstLineFrom: line.from,
    lastLineFrom: doc.lineAt(to).from,
    kind: name,
  };
}

function lineRange({ from, to }: Line): BlockRange {
  return { from, to, firstLineFrom: from, lastLineFrom: from, kind: "Line" };
}
