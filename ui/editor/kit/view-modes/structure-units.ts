import type { EditorState } from "@codemirror/state";
import type { DocumentStructureIndex, StructureHeading } from "../contracts/structure";
import { STRUCTURE_LEVEL_OFF, type StructureModeState, type TextRange, type ZoomBounds } from "../contracts/view-modes";
import { headingAtLine } from "../structure/heading-fold-range";
import { getStructureIndex } from "../structure/structure-index";

/** A heading, or the text between two headings, that structure mode hides. Lines count from 1. */
export interface StructureUnit {
  readonly range: TextRange;
  /** The text before the first heading leaves a sign of itself. */
  readonly kind: "hidden" | "leading-preamble";
  readonly firstLine: number;
  readonly lastLine: number;
}

/** What lies directly below a heading: a deeper heading, or text. */
export interface StructureChild {
  readonly range: TextRange;
  readonly hideable: boolean;
  readonly visible: boolean;
}

export interface StructureToggleState {
  readonly state: "expanded" | "partial" | "collapsed";
  readonly ranges: readonly TextRange[];
}

/** The lines that structure mode applies to, counted from 1. */
export interface StructureSpan {
  readonly startLine: number;
  readonly endLine: number;
  readonly rootFrom: number | null;
}

export function resolveStructureBounds({ doc }: EditorState, bounds: ZoomBounds | null): StructureSpan {
  if (!bounds) return { startLine: 1, endLine: doc.lines, rootFrom: null };
  const from = clamp(bounds.from, 0, doc.length);
  const to = clamp(bounds.to, from, doc.length);
  return {
    startLine: doc.lineAt(from).number,
    endLine: doc.lineAt(to).number,
    rootFrom: clamp(bounds.rootFrom ?? from, 0, doc.length),
  };
}

/** What a structure level hides, top to bottom, before anything is revealed. */
export function computeStructureUnits(state: EditorState, level: number, bounds: ZoomBounds | null): StructureUnit[] {
  if (level >= STRUCTURE_LEVEL_OFF) return [];
  const { startLine, endLine, rootFrom } = resolveStructureBounds(state, bounds);
  const units: StructureUnit[] = [];
  const hide = (firstLine: number, lastLine: number, isHeading: boolean) => {
    if (firstLine > lastLine) return;
    const { range, isBlank } = rangeOfLines(state, firstLine, lastLine);
    if (range.from === range.to) return;
    const isPreamble = !bounds && firstLine === 1 && !isHeading && !isBlank;
    units.push({ range, kind: isPreamble ? "leading-preamble" : "hidden", firstLine, lastLine });
  };
  let next = startLine;
  for (const { line, heading } of boundaries(getStructureIndex(state), startLine, endLine)) {
    hide(next, line - 1, false);
    if (heading && heading.level > level && heading.from !== rootFrom) hide(line, line, true);
    next = line + 1;
  }
  hide(next, endLine, false);
  return units;
}

/** A run of lines that structure mode hides now. */
export type HiddenLines = StructureUnit;

/** What structure mode hides, without what was revealed. */
export function computeHiddenLines(state: EditorState, { level, revealed, bounds }: StructureModeState): HiddenLines[] {
  return computeStructureUnits(state, level, bounds).flatMap((unit) => {
    const around = revealed.filter(({ from, to }) => from <= unit.range.to && to >= unit.range.from);
    return around.length === 0 ? [unit] : hiddenRuns(state, unit, around);
  });
}

/** A revealed range that begins at the end of a line shows only the lines below that. */
function hiddenRuns(state: EditorState, unit: StructureUnit, revealed: readonly TextRange[]): HiddenLines[] {
  const runs: HiddenLines[] = [];
  let first = 0;
  const finish = (last: number) => {
    if (first > 0) {
      const { range } = rangeOfLines(state, first, last);
      if (range.from < range.to) runs.push({ ...unit, range, firstLine: first, lastLine: last });
    }
    first = 0;
  };
  for (let number = unit.firstLine; number <= unit.lastLine; number += 1) {
    const start = state.doc.line(number).from;
    const isRevealed = revealed.some(
      ({ from, to }) => start <= to && (from < start || (from === start && number === unit.firstLine)),
    );
    if (isRevealed) finish(number - 1);
    else first ||= number;
  }
  finish(unit.lastLine);
  return runs;
}

/** The pieces of a range that none of the others covers. */
export function subtractRanges(range: TextRange, others: readonly TextRange[]): TextRange[] {
  const pieces: TextRange[] = [];
  let { from } = range;
  for (const other of [...others].sort((a, b) => a.from - b.from)) {
    if (other.to <= from || other.from >= range.to) continue;
    if (other.from > from) pieces.push({ from, to: other.from });
    from = Math.max(from, other.to);
  }
  if (from < range.to) pieces.push({ from, to: range.to });
  return pieces;
}

export function listStructureChildren(
  state: EditorState,
  { level, revealed, bounds }: StructureModeState,
  position: number,
): StructureChild[] {
  const index = getStructureIndex(state);
  const { number } = state.doc.lineAt(position);
  const heading = headingAtLine(index.headings, number - 1);
  const { startLine, endLine, rootFrom } = resolveStructureBounds(state, bounds);
  if (!heading || number < startLine || number > endLine) return [];
  const end = Math.min(sectionLastLine(index, heading), endLine);
  const isRevealed = (range: TextRange) => subtractRanges(range, revealed).length === 0;
  const children: StructureChild[] = [];
  const addText = (firstLine: number, lastLine: number) => {
    if (firstLine > lastLine) return;
    const { range, isBlank } = rangeOfLines(state, firstLine, lastLine);
    if (!isBlank) children.push({ range, hideable: true, visible: isRevealed(range) });
  };
  let next = number + 1;
  for (const { line, heading: child } of boundaries(index, number + 1, end)) {
    // Headings below the last child belong to it.
    if (line < next) continue;
    addText(next, line - 1);
    if (!child) return children;
    const { range } = rangeOfLines(state, line, line);
    const hideable = child.level > level && child.from !== rootFrom;
    children.push({ range, hideable, visible: !hideable || isRevealed(range) });
    next = sectionLastLine(index, child) + 1;
  }
  addText(next, end);
  return children;
}

/** How much of what lies below a heading structure mode shows; null when it has no say there. */
export function toggleStateOf(
  state: EditorState,
  mode: StructureModeState,
  position: number,
): StructureToggleState | null {
  if (mode.level >= STRUCTURE_LEVEL_OFF) return null;
  const children = listStructureChildren(state, mode, position);
  if (children.length === 0) return null;
  const hideable = children.filter((child) => child.hideable);
  const ranges = hideable.map(({ range }) => range);
  if (hideable.every(({ visible }) => visible)) return { state: "expanded", ranges };
  return { state: children.some(({ visible }) => visible) ? "partial" : "collapsed", ranges };
}

interface Boundary {
  readonly line: number;
  /** Null for a marker of column regions. */
  readonly heading: StructureHeading | null;
}

/** The headings and column markers of a span of lines, which divide the text between them. */
function boundaries(index: DocumentStructureIndex, startLine: number, endLine: number): Boundary[] {
  const { headings, columnsMarkerLineNumbers } = index;
  const found: Boundary[] = [];
  for (let at = firstHeadingFrom(headings, startLine); at < headings.length; at += 1) {
    const heading = headings[at]!;
    if (heading.lineNumber > endLine) break;
    found.push({ line: heading.lineNumber, heading });
  }
  if (columnsMarkerLineNumbers.size === 0) return found;
  for (const line of columnsMarkerLineNumbers) {
    if (line >= startLine && line <= endLine) found.push({ line, heading: null });
  }
  return found.sort((a, b) => a.line - b.line);
}

function firstHeadingFrom(headings: readonly StructureHeading[], line: number): number {
  let low = 0;
  let high = headings.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (headings[middle]!.lineNumber < line) low = middle + 1;
    else high = middle;
  }
  return low;
}

function sectionLastLine(index: DocumentStructureIndex, heading: StructureHeading): number {
  let last = heading.sectionEnd + 1;
  for (const marker of index.columnsMarkerLineNumbers) {
    if (marker > heading.lineNumber && marker <= last) last = marker - 1;
  }
  return last;
}

/**
 * Whole lines. Blank lines alone take the line break below them along, as one of them by itself would be
 * an empty range.
 */
function rangeOfLines({ doc }: EditorState, firstLine: number, lastLine: number) {
  const { from } = doc.line(firstLine);
  const { to } = doc.line(lastLine);
  const isBlank = isBlankText(doc.iterRange(from, to));
  return { range: { from, to: isBlank ? Math.min(to + 1, doc.length) : to }, isBlank };
}

function isBlankText(parts: Iterable<string>): boolean {
  for (const part of parts) if (/\S/.test(part)) return false;
  return true;
}

function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high));
}
