/*
 * Works out the rows of the outline for a range of lines from the structure index and the syntax
 * tree. The range is first widened to places where blocks can be told apart, then cut into
 * stretches between headings, in which blocks are detected. Headings, blocks and remaining empty
 * lines become rows, and those outside the asked range are dropped at the end. Rows and ranges
 * count lines from 0, whereas `lineNumber` and CodeMirror's lines count from 1.
 */
import { syntaxTree } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { SourceLine } from "../../../note/text/source-lines";
import type { DocumentStructureIndex, StructureHeading } from "../../kit/contracts/structure";
import { getStructureIndex } from "../../kit/structure/structure-index";
import type { EditorBlockUnit } from "../blocks/contracts";
import { detectEditorBlocks } from "../blocks/editor-blocks";

/** A line or block of the note as the outline shows it. Lines count from 0. */
export interface OutlineRow {
  /**
   * Unique only within one build: block ids come from a counter that starts anew each time.
   */
  readonly id: string;
  readonly kind: string;
  readonly depth: number;
  /**
   * Set for headings alone.
   */
  readonly headingIndex?: number;
  readonly from: number;
  readonly to: number;
  readonly lineStart: number;
  /** Exclusive. */
  readonly lineEnd: number;
  /** False for what stands within another block, such as an item below an item. */
  readonly topLevel: boolean;
  /** How much deeper it stands than its heading says. */
  readonly shift?: number;
}

/** How far a window is made larger, so that no block is cut. */
const MAX_SEARCH = 200;

/** The rows of some lines, by where they begin. Only what stands around them is read. */
export function buildOutlineRowsInRange(state: EditorState, firstLine: number, endLine: number): OutlineRow[] {
  const index = getStructureIndex(state);
  const { headings } = index;
  const lines = new LineWindow(state);
  const start = safeBoundary(lines, index, firstLine, -1);
  const end = safeBoundary(lines, index, endLine, 1);
  // This may be a heading on the first line of the window itself, which is then also in `shown`;
  // the check below keeps it from being used twice.
  const above = lastHeadingAt(headings, start);
  const shown = headings.filter(({ lineNumber }) => lineNumber - 1 >= start && lineNumber - 1 < end);
  const bodies = [...(above && !shown.includes(above) ? [above] : []), ...shown];
  // The text stretches between headings, ends exclusive. Since `lineNumber` counts from 1, it is
  // also the 0-based line after the heading: a heading with number 5 and `bodyEnd` 8 gives 5 to 9.
  // Text with no heading above gets the parent "".
  const intervals = [
    ...(above ? [] : [{ fromLine: start, toLine: Math.min(end, (shown[0]?.lineNumber ?? end + 1) - 1), parentId: "" }]),
    ...bodies.map((heading) => ({
      fromLine: Math.max(start, heading.lineNumber),
      toLine: Math.min(end, heading.bodyEnd + 1),
      parentId: String(heading.index),
    })),
  ].filter(({ fromLine, toLine }) => fromLine < toLine);

  const rows = shown.map((heading) => headingRow(heading, lines));
  // The marker line numbers count from 1. Such lines are kept out of the blocks here and out of
  // the empty rows later.
  const isMarker = (line: number) => index.columnsMarkerLineNumbers.has(line + 1);
  let count = 0;
  const blocks = detectEditorBlocks({
    tree: syntaxTree(state),
    lines: lines.list,
    protectedBlocks: index.fences
      .filter(({ lineStart, lineEnd }) => lineEnd > start && lineStart < end)
      .map(({ lineStart, lineEnd, closed }) => ({
        kind: "code",
        from: lines.at(lineStart).start,
        to: lines.at(Math.min(lineEnd, lines.length) - 1).contentEnd,
        lineStart,
        lineEnd,
        incomplete: !closed,
      })),
    intervals,
    nextId: () => String(count++),
    skipLines: new Set(Array.from({ length: end - start }, (_, at) => start + at).filter(isMarker)),
    syntaxRange: { from: lines.at(start).start, to: lines.at(Math.max(start, end - 1)).contentEnd },
  });
  let shift = 0;
  blocks.forEach((block, at) => {
    // "" has to be caught first, because `Number("")` is 0 and would name the first heading.
    const heading = block.parentId === "" ? null : headings[Number(block.parentId)];
    shift = listShift(blocks[at - 1], block, shift);
    // A block may add many rows, its children included. All those from here on belong to it and
    // get the same shift.
    const first = rows.length;
    addBlock(rows, block, (heading ? heading.depth + 1 : 0) + shift, true, lines);
    if (shift > 0) for (let row = first; row < rows.length; row += 1) rows[row] = { ...rows[row]!, shift };
  });
  // Must follow the blocks, as a line that a row already covers gets no row of its own.
  addBlankRows(rows, index, lines, firstLine, endLine);
  // Removes the rows that only the widened window brought in. On the same line the shallower row
  // comes first.
  return rows
    .filter(({ lineStart, lineEnd }) => lineEnd > firstLine && lineStart < endLine)
    .sort((a, b) => a.lineStart - b.lineStart || a.depth - b.depth);
}

/** A list written directly under a paragraph belongs to it. `shift` is that of the block before. */
function listShift(before: EditorBlockUnit | undefined, block: EditorBlockUnit, shift: number): number {
  // The block before must have the same parent and end exactly where this one starts; an empty
  // line between them breaks the link.
  const isNext = before?.parentId === block.parentId && lastLineOf(before) === block.displayRange.lineStart;
  if (!isNext || block.kind !== "list-item") return 0;
  // The first item after a paragraph gets 1, and the items that follow it directly inherit that.
  return before.kind === "paragraph" ? 1 : shift;
}

/** Exclusive. */
function lastLineOf({ displayRange, children }: EditorBlockUnit): number {
  // The last child can reach further down than the block's own range, so the deepest last one
  // decides.
  const last = children.at(-1);
  return last ? lastLineOf(last) : displayRange.lineEnd;
}

/** The rows of headings alone, for notes in which more would take too long. */
export function buildHeadingRows(state: EditorState, firstLine: number, endLine: number): OutlineRow[] {
  const lines = new LineWindow(state);
  return getStructureIndex(state)
    .headings.filter(({ lineNumber }) => lineNumber > firstLine && lineNumber <= endLine)
    .map((heading) => headingRow(heading, lines));
}

/** The deepest row at the caret, or the heading above it. */
export function outlineRowAtCursor(state: EditorState): OutlineRow | null {
  const line = state.doc.lineAt(state.selection.main.head).number - 1;
  const covering = buildOutlineRowsInRange(state, line, line + 1).filter(
    ({ lineStart, lineEnd }) => lineStart <= line && line < lineEnd,
  );
  // Of rows equally deep, the later one wins.
  if (covering.length > 0) return covering.reduce((deepest, row) => (row.depth >= deepest.depth ? row : deepest));
  // Reached when no row covers the line, as on a columns marker.
  const heading = lastHeadingAt(getStructureIndex(state).headings, line);
  return heading && headingRow(heading, new LineWindow(state));
}

/** How deep a line stands: one below its heading. */
export function outlineDepthOf({ headings, levelByLineNumber }: DocumentStructureIndex, line: number): number {
  const heading = lastHeadingAt(headings, line);
  if (!heading) return 0;
  // The heading's own line stands at the heading's depth and the text below it one deeper; text
  // before the first heading is at 0.
  return levelByLineNumber.has(line + 1) && heading.lineNumber === line + 1 ? heading.depth : heading.depth + 1;
}

export function lastHeadingAt(headings: readonly StructureHeading[], line: number): StructureHeading | null {
  let [low, high] = [0, headings.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (headings[middle]!.lineNumber - 1 <= line) low = middle + 1;
    else high = middle;
  }
  return headings[low - 1] ?? null;
}

function headingRow({ index, depth, lineNumber }: StructureHeading, lines: LineWindow): OutlineRow {
  const { start, contentEnd } = lines.at(lineNumber - 1);
  return {
    id: `heading:${index}`,
    kind: "heading",
    depth,
    headingIndex: index,
    from: start,
    to: contentEnd,
    lineStart: lineNumber - 1,
    lineEnd: lineNumber,
    topLevel: true,
  };
}

function addBlock(rows: OutlineRow[], block: EditorBlockUnit, depth: number, topLevel: boolean, lines: LineWindow) {
  const { from, to, lineStart, lineEnd } = block.displayRange;
  // A paragraph of several lines becomes one row per line, so each can be pressed and moved by
  // itself. Ids then look like "3:12", block and line.
  const isLines = block.kind === "paragraph" && lineEnd - lineStart > 1;
  if (!isLines) rows.push({ id: block.id, kind: block.kind, depth, from, to, lineStart, lineEnd, topLevel });
  for (let line = lineStart; isLines && line < lineEnd; line += 1) {
    const { start, contentEnd, text } = lines.at(line);
    if (text.trim() === "") continue;
    const place = { from: start, to: contentEnd, lineStart: line, lineEnd: line + 1 };
    rows.push({ id: `${block.id}:${line}`, kind: block.kind, depth, ...place, topLevel });
  }
  // Children come after their parent, one deeper, and are never top-level.
  for (const child of block.children) addBlock(rows, child, depth + 1, false, lines);
}

function addBlankRows(
  rows: OutlineRow[],
  index: DocumentStructureIndex,
  lines: LineWindow,
  firstLine: number,
  endLine: number,
): void {
  const covered = new Set<number>();
  for (const { lineStart, lineEnd } of rows) for (let line = lineStart; line < lineEnd; line += 1) covered.add(line);
  // Only the asked range is walked, not the widened window.
  for (let line = firstLine; line < Math.min(endLine, lines.length); line += 1) {
    if (covered.has(line) || index.fenced[line] || index.columnsMarkerLineNumbers.has(line + 1)) continue;
    const { start, contentEnd, text } = lines.at(line);
    if (text.trim() !== "") continue;
    const place = { from: start, to: contentEnd, lineStart: line, lineEnd: line + 1 };
    rows.push({ id: `blank:${line}`, kind: "blank", depth: outlineDepthOf(index, line), ...place, topLevel: true });
  }
}

/** The nearest line at which no block can be under way. */
function safeBoundary(lines: LineWindow, { fences }: DocumentStructureIndex, line: number, step: 1 | -1): number {
  let at = Math.max(0, Math.min(line, lines.length));
  // Strictly within a fence no line can be judged by its look, so the search starts from the
  // fence's edge in the direction of travel.
  const fence = fences.find(({ lineStart, lineEnd }) => lineStart < at && at < lineEnd);
  if (fence) at = Math.min(step > 0 ? fence.lineEnd : fence.lineStart, lines.length);
  for (let searched = 0; searched < MAX_SEARCH && at > 0 && at < lines.length; searched += 1, at += step) {
    // A line that starts at the margin after an empty one. The search also stops at either end of
    // the document, or after `MAX_SEARCH` steps wherever it then stands.
    if (/^\S/.test(lines.at(at).text) && lines.at(at - 1).text.trim() === "") break;
  }
  return at;
}

/** Lines of the document, read when somebody asks for them. */
class LineWindow {
  private readonly known: SourceLine[];

  constructor(private readonly state: EditorState) {
    // Has the length of the document but no entries yet.
    this.known = new Array(state.doc.lines);
  }

  get length(): number {
    return this.known.length;
  }

  at(line: number): SourceLine {
    const { doc } = this.state;
    // A line out of range is moved to the nearest one, since `doc.line` would throw.
    const safe = Math.max(0, Math.min(line, this.length - 1));
    const { from, to, text } = doc.line(safe + 1);
    // `end` takes in the line break, which the last line does not have.
    this.known[safe] ??= { number: safe, start: from, contentEnd: to, end: Math.min(to + 1, doc.length), text };
    return this.known[safe]!;
  }

  /** All lines, each read as it is asked for. */
  get list(): readonly SourceLine[] {
    return new Proxy(this.known, {
      // An index arrives as a string such as "12", while `length` and method names turn into NaN
      // and are read from the array itself. Reading by index or with `for...of` works for every
      // line; `map` and `forEach` skip entries that have not been read yet.
      get: (known, name) => {
        const line = typeof name === "string" ? Number(name) : Number.NaN;
        return Number.isInteger(line) && line >= 0 && line < known.length ? this.at(line) : Reflect.get(known, name);
      },
    });
  }
}
