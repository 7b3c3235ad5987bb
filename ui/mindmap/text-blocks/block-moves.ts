import { isWords, joins } from "../../editor/kit/commands/block-gaps";
import { indentWidth } from "../../editor/kit/structure/list-lines";
import { readListLine } from "../../editor/note-editor/blocks/line-kinds";
import { parseAtxHeadingLine } from "../../note/text/headings";
import { isBlankLine, type TextLines, takeTextLines } from "../commands/text-lines";
import type { MindmapHeadingRecord } from "../contracts/source";
import type {
  MindmapBlockMove,
  MindmapBlockMoveRefusal,
  MindmapBlockPlacement,
  MindmapTextBlock,
  WrittenLines,
} from "../contracts/text-blocks";
import { shiftLines } from "./indentation";
import { countFrom, countWithout, numberedAt } from "./list-numbers";

/** What a move needs to know of a block. */
type PlacedBlock = Pick<MindmapTextBlock, "id" | "parentId" | "kind" | "provisional"> & {
  readonly displayRange: Pick<MindmapTextBlock["displayRange"], "lineStart" | "lineEnd">;
};

type PlacedHeading = Pick<MindmapHeadingRecord, "key" | "lineStart" | "headingRange">;

/** What the parser hasn't read to its end yet stays where it is. */
export function isMovableBlock(block: Pick<MindmapTextBlock, "provisional">): boolean {
  return !block.provisional;
}

export interface BlockSpan extends WrittenLines {
  /** The block and all that is nested in it. */
  readonly ids: ReadonlySet<string>;
}

export function blockSubtreeSpan(blocks: readonly PlacedBlock[], block: PlacedBlock): BlockSpan {
  const ids = new Set([block.id]);
  let end = block.displayRange.lineEnd;
  for (let at = blocks.indexOf(block) + 1; at < blocks.length; at += 1) {
    const { id, parentId, displayRange } = blocks[at]!;
    // Those nested in a block follow it without a gap.
    if (!ids.has(parentId)) break;
    ids.add(id);
    end = Math.max(end, displayRange.lineEnd);
  }
  return { start: block.displayRange.lineStart, end, ids, isWritten: true };
}

/** Puts a block, with all nested in it, below a heading or beside or into another block. */
export function planBlockMove(
  text: string,
  blocks: readonly MindmapTextBlock[],
  moved: MindmapTextBlock,
  destination: MindmapHeadingRecord | MindmapTextBlock | null,
  placement: MindmapBlockPlacement,
): MindmapBlockMove {
  const parts = takeTextLines(text);
  const move = moveBlock(parts, blocks, moved, destination, placement);
  return "reason" in move
    ? move
    : { content: parts.join(move.lines), line: move.placeOf(moved.displayRange.lineStart) };
}

export interface BlockMoves {
  readonly content: string;
  /** Where a line of the old text stands in the new one. */
  placeOf(line: number): number;
  /** Why blocks stay where they are, for each that does. */
  readonly refusals: readonly MindmapBlockMoveRefusal[];
}

/** Puts blocks in one place, one after another, without reading the text again in between. */
export function planBlockMoves(
  text: string,
  blocks: readonly MindmapTextBlock[],
  moved: readonly MindmapTextBlock[],
  destination: MindmapHeadingRecord | MindmapTextBlock,
  placement: MindmapBlockPlacement,
): BlockMoves {
  const parts = takeTextLines(text);
  let { lines } = parts;
  let placed: readonly PlacedBlock[] = blocks;
  let heading: PlacedHeading | null = "headingRange" in destination ? destination : null;
  const moves: LinesMove[] = [];
  const refusals: MindmapBlockMoveRefusal[] = [];
  const find = (id: string) => placed.find((block) => block.id === id)!;
  for (const { id } of moved) {
    const target = heading ?? find((destination as MindmapTextBlock).id);
    const move = moveBlock({ ...parts, lines }, placed, find(id), target, placement);
    if ("reason" in move) {
      refusals.push(move.reason);
      continue;
    }
    moves.push(move);
    ({ lines } = move);
    const above = "headingRange" in target ? target.key : placement === "child-last" ? target.id : target.parentId;
    placed = placed
      .map((block) => followLines(block, move, block.id === id ? above : block.parentId))
      .sort((a, b) => a.displayRange.lineStart - b.displayRange.lineStart);
    heading &&= { ...heading, lineStart: move.placeOf(heading.lineStart) };
  }
  return {
    content: parts.join(lines),
    placeOf: (line) => moves.reduce((at, move) => move.placeOf(at), line),
    refusals,
  };
}

function followLines({ id, kind, provisional, displayRange }: PlacedBlock, move: LinesMove, parentId: string) {
  const lineStart = move.placeOf(displayRange.lineStart);
  const lineEnd = lineStart + displayRange.lineEnd - displayRange.lineStart;
  return { id, parentId, kind, ...(provisional && { provisional }), displayRange: { lineStart, lineEnd } };
}

function moveBlock(
  parts: TextLines,
  blocks: readonly PlacedBlock[],
  moved: PlacedBlock,
  destination: PlacedHeading | PlacedBlock | null,
  placement: MindmapBlockPlacement,
): LinesMove | { readonly reason: MindmapBlockMoveRefusal } {
  if (!isMovableBlock(moved)) return { reason: "unsupported-block" };
  if (!destination) return { reason: "invalid-target" };
  const { lines } = parts;
  const span = blockSubtreeSpan(blocks, moved);
  const place =
    "headingRange" in destination
      ? placeInHeading(blocks, span, destination, placement)
      : placeAtBlock(blocks, span, destination, placement, lines);
  if ("reason" in place) return place;
  const indent = depthOf(moved, lines);
  if (place.line >= span.start && place.line <= span.end) {
    if (place.line > span.start && place.line < span.end) return { reason: "target-inside-source" };
    if (place.indent === indent) return { reason: "no-change" };
  }
  return moveLines(parts, span, Math.min(place.line, lines.length), place.indent - indent);
}

type Place = { readonly line: number; readonly indent: number } | { readonly reason: MindmapBlockMoveRefusal };

function placeInHeading(
  blocks: readonly PlacedBlock[],
  { ids }: BlockSpan,
  { key, lineStart }: PlacedHeading,
  placement: MindmapBlockPlacement,
): Place {
  if (placement !== "child-last") return { reason: "invalid-placement" };
  const last = blocks.findLast(({ id, parentId }) => parentId === key && !ids.has(id));
  return { line: last ? blockSubtreeSpan(blocks, last).end : lineStart + 1, indent: 0 };
}

function placeAtBlock(
  blocks: readonly PlacedBlock[],
  { ids }: BlockSpan,
  target: PlacedBlock,
  placement: MindmapBlockPlacement,
  lines: readonly string[],
): Place {
  if (!isMovableBlock(target)) return { reason: "unsupported-block" };
  if (ids.has(target.id)) return { reason: "target-inside-source" };
  const { start, end } = blockSubtreeSpan(blocks, target);
  const indent = depthOf(target, lines);
  if (placement === "before") return { line: start, indent };
  if (placement === "after") return { line: end, indent };
  if (placement !== "child-last") return { reason: "invalid-placement" };
  if (target.kind !== "paragraph" && target.kind !== "list-item") return { reason: "invalid-target" };
  const marker = readListLine(lines[start]!)?.marker.length;
  // Below a paragraph two blanks nest a block, and four would make code of it.
  return { line: end, indent: indent + (marker === undefined ? 2 : marker + 1) };
}

/**
 * The lines of a note in which a block has become a heading. No list goes on below one, and what stands four blanks in is
 * code there, so all that was nested in the block, or stood beside it in an item, begins at the margin.
 */
export function liftBelowHeading(
  lines: readonly string[],
  blocks: readonly MindmapTextBlock[],
  heading: MindmapTextBlock,
): string[] {
  const lifted = [...lines];
  const ended = new Set([heading.id]);
  const place = blocks.indexOf(heading);
  let { parentId } = heading;
  for (const above of blocks.slice(0, place).toReversed()) {
    if (above.id !== parentId) continue;
    ended.add(above.id);
    ({ parentId } = above);
  }
  for (let at = place + 1; at < blocks.length && ended.has(blocks[at]!.parentId); ) {
    const { start, end, ids } = blockSubtreeSpan(blocks, blocks[at]!);
    lifted.splice(start, end - start, ...shiftLines(lifted.slice(start, end), -depthOf(blocks[at]!, lifted)));
    at += ids.size;
  }
  return lifted;
}

/** How far a block stands in. The blanks that make code of its lines don't count. */
function depthOf({ kind, displayRange }: PlacedBlock, lines: readonly string[]): number {
  const first = lines[displayRange.lineStart]!;
  const isIndentedCode = kind === "code" && !/^\s*(```|~~~)/.test(first);
  return Math.max(0, indentWidth(first) - (isIndentedCode ? 4 : 0));
}

/** The lines of a note once some of them have moved. */
interface LinesMove {
  readonly lines: readonly string[];
  /** Where a line stands now. */
  placeOf(line: number): number;
}

function moveLines({ lines, blank }: TextLines, span: BlockSpan, to: number, indentBy: number): LinesMove {
  const { start, end } = span;
  const moved = shiftLines(lines.slice(start, end), indentBy);
  const stoodAlone = isGap(lines[start - 1]) && isGap(lines[end]);
  const isParagraph =
    isWords(lines[start]!) &&
    !joins(lines[start - 1] ?? "", lines[start]!) &&
    !joins(lines[end - 1]!, lines[end] ?? "");
  const isParted = (upper = "", lower = "") =>
    needsBlank(upper, lower, stoodAlone) || (isParagraph && joins(upper, lower));
  const rest = lines.slice(0, start).concat(countWithout(lines[start]!, lines.slice(end)));
  let at = to >= end ? to - (end - start) : to;
  /** How many lines the gap has grown that the block leaves. */
  let gap = 0;
  // A block that stood between blank lines leaves one of them.
  const leavesGap = start === 0 || isBlankLine(rest[start - 1]) || (isGap(rest[start - 1]) && !isGap(rest[start + 1]));
  if (start !== at && isBlankLine(rest[start]) && leavesGap) {
    rest.splice(start, 1);
    gap = -1;
  } else if (start !== at && heldApart(lines, span)) {
    rest.splice(start, 0, blank);
    gap = 1;
  }
  if (at > start) at += gap;
  moved[0] = numberedAt(moved[0]!, rest, at);
  const above = isParted(rest[at - 1], moved[0]) ? [blank] : [];
  const below = isParted(moved.at(-1), rest[at]) ? [blank] : [];
  const added = above.length + moved.length + below.length;
  return {
    lines: rest.slice(0, at).concat(above, moved, below, countFrom(moved[0], rest.slice(at))),
    placeOf(line) {
      if (line >= start && line < end) return at + above.length + line - start;
      const left = line < start ? line : line - moved.length + gap;
      return left < at ? left : left + added;
    },
  };
}

/** Whether the lines around a block are of two blocks that would become one without it. */
function heldApart(lines: readonly string[], { start, end }: Pick<WrittenLines, "start" | "end">): boolean {
  const [above = "", below = ""] = [lines[start - 1], lines[end]];
  return joins(above, below) && !(joins(above, lines[start]!) && joins(lines[end - 1]!, below));
}

function isGap(line: string | undefined): boolean {
  return line === undefined || line.trim() === "" || parseAtxHeadingLine(line) !== null;
}

/**
 * Without a blank line between them, a paragraph would run into the next or into the item above it, and quotes, tables and
 * HTML would swallow what follows them.
 */
function needsBlank(above: string, below: string, stoodAlone: boolean): boolean {
  if (isGap(above) || isGap(below)) return false;
  const [item, next] = [readListLine(above), readListLine(below)];
  if (item && next) return false;
  const [depth, indent] = [indentWidth(above), indentWidth(below)];
  if (!next && indent < (item ? depth + 1 : depth) && joins(above, below)) return true;
  // Right below words, only an item with the number 1 begins a list.
  if (next && isWords(above) && depth <= indent && /^(?!1\D)\d/.test(next.marker)) return true;
  return stoodAlone || /^\s*[><|]/.test(above);
}

/** A section reaches to the next heading, and a block to its last word: this makes the same of both. */
export function writtenLines(lines: readonly string[], start: number, end: number): WrittenLines {
  let last = Math.min(end, lines.length);
  while (last > start + 1 && isBlankLine(lines[last - 1])) last -= 1;
  return { start, end: last, isWritten: true };
}

/** Takes lines out of a text, each time with a blank line that was there only for them. The parts stand in their order. */
export function removeLines(text: string, parts: readonly WrittenLines[]): string {
  let lines = text.split("\n");
  // From the end, so that nothing shifts what is still to go.
  for (const { start, end } of parts.toReversed()) {
    const below = [...countWithout(lines[start]!, lines.slice(end))];
    const above = lines.slice(0, start);
    if (isGap(below[0]) && isBlankLine(above.at(-1))) above.pop();
    else if (start === 0 && isBlankLine(below[0]) && below.length > 1) below.shift();
    else if (heldApart(lines, { start, end })) above.push(above.at(-1)!.endsWith("\r") ? "\r" : "");
    lines = [...above, ...below];
  }
  const lastLine = lines.pop() ?? "";
  return [...lines, lastLine.replace(/\r$/, "")].join("\n");
}

/** Also a blank line, as one is that was never written in. */
export function removeLine(text: string, line: number): string {
  return removeLines(text, [{ start: line, end: line + 1, isWritten: true }]);
}

/** Of the selected nodes or blocks those that are below no other of them. */
export function outermostSelected<Item extends { readonly id: string; readonly parentId: string | null }>(
  all: readonly Pick<Item, "id" | "parentId">[],
  selected: readonly Item[],
): Item[] {
  const parents = new Map(all.map(({ id, parentId }) => [id, parentId]));
  const ids = new Set(selected.map(({ id }) => id));
  return selected.filter(({ id }) => {
    const seen = new Set([id]);
    for (let above = parents.get(id); above && !seen.has(above); above = parents.get(above)) {
      if (ids.has(above)) return false;
      seen.add(above);
    }
    return true;
  });
}

type LineRange = Pick<WrittenLines, "start" | "end">;

/** Tells where each line went when some were moved. Blank lines have no place of their own. */
export function mapLinesAfterMove(
  before: readonly string[],
  after: readonly string[],
  from: LineRange,
  to: LineRange,
): (line: number) => number | null {
  const places = new Int32Array(before.length).fill(-1);
  let next = 0;
  before.forEach((text, line) => {
    if (line >= from.start && line < from.end) {
      places[line] = to.start + line - from.start;
      return;
    }
    if (text.trim() === "") return;
    while (next < after.length && (after[next]!.trim() === "" || (next >= to.start && next < to.end))) next += 1;
    if (next < after.length) places[line] = next;
    next += 1;
  });
  return (line) => ((places[line] ?? -1) < 0 ? null : places[line]!);
}
