/*
 * Plans how text moves into a column, or out to the note around it, as a list of replacements;
 * nothing is written here. Both planners check the source and turn it into a cut, apply the cut to
 * a copy of the note, parse that again, and then work out the insertion in the offsets of the
 * copy. The edits therefore hold only in their order, cut first. One more parse makes sure that
 * the result has lost no region. A check that fails gives back a status, which a plan does not
 * have.
 */
import { Text } from "@codemirror/state";
import { insertionOf, removalOf } from "../../editor/kit/commands/block-gaps";
import { type Column, type ColumnsDocument, parseColumnsDocument } from "../../note/structure/columns-document";
import type { ColumnsMoveRequest, ColumnsOperationResult } from "./contracts";

/** One replacement. In a list, each counts its offsets in what the ones before it have left. */
export interface BodyEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
  /** What stands there until then, from those who know it already. */
  readonly removed?: string;
}

export interface MovePlan {
  readonly ok: true;
  readonly edits: readonly BodyEdit[];
  /** Where the moved text begins in its new column. */
  readonly insertedAt: number;
}

export type MovePlanResult = MovePlan | ColumnsOperationResult;

export function findColumn(document: ColumnsDocument, regionId?: string, columnId?: string): Column | undefined {
  return document.regions.find(({ id }) => id === regionId)?.columns.find(({ id }) => id === columnId);
}

export function columnTextOf({ source }: ColumnsDocument, { contentRange }: Column): string {
  return source.slice(contentRange.from, contentRange.to);
}

/** Puts a text in the place of a column's own. An empty column has no line of its own. */
export function replaceColumnText({ contentRange, framingRange, lineEnding }: Column, text: string): BodyEdit {
  // The range runs past the content to the end of its framing, so the line ending is written anew
  // or goes with the text. With the ending "\n", "ab" is written as "ab\n" and "" as "", which
  // leaves no blank line behind.
  return { from: contentRange.from, to: framingRange.to, insert: text === "" ? "" : text + lineEnding };
}

export function planMoveIntoColumn(document: ColumnsDocument, request: ColumnsMoveRequest): MovePlanResult {
  const cut = resolveMoveSource(document, request);
  if ("status" in cut) return cut;
  const { targetRegionId, targetColumnId, targetDocument, sourceText } = request;
  const present = findColumn(document, targetRegionId, targetColumnId);
  if (!present) return refuse("missing-target");
  if (targetDocument !== undefined && targetDocument !== columnTextOf(document, present)) return refuse("stale");
  if (
    request.sourceKind === "column" &&
    request.sourceRegionId === targetRegionId &&
    request.sourceColumnId === targetColumnId
  ) {
    return refuse("same-column-target");
  }

  const rest = parseColumnsDocument(applyEdits(document.source, cut.edits));
  const target = findColumn(rest, targetRegionId, targetColumnId);
  if (!target) return refuse("missing-target");
  const text = columnTextOf(rest, target);
  const at = request.targetInsertAt ?? text.length;
  if (!isOffset(at, text)) return refuse("invalid-target");
  const moved = insertedBlock(text, at, request.insertText ?? sourceText, target.lineEnding);
  // The whole column is rewritten instead of inserting at the offset, because a column that was
  // empty also needs the line ending that replaceColumnText adds.
  const edit = replaceColumnText(target, text.slice(0, at) + moved.insert + text.slice(at));
  const result = parseColumnsDocument(applyEdits(rest.source, [edit]));
  if (!keepsRegions(rest, result) || !findColumn(result, targetRegionId, targetColumnId)) {
    return refuse("invalid-result");
  }
  // Moving "2" to offset 3 of "abcdef" puts a gap of two line breaks before it, so the text begins
  // at 5.
  return { ok: true, edits: [...cut.edits, edit], insertedAt: at + moved.start };
}

export function planMoveToParent(document: ColumnsDocument, request: ColumnsMoveRequest): MovePlanResult {
  const { source } = document;
  const cut = resolveMoveSource(document, request);
  if ("status" in cut) return cut;
  const rest = parseColumnsDocument(applyEdits(source, cut.edits));
  const lineEnding = source.includes("\r\n") ? "\r\n" : "\n";
  let at: number;
  if (request.targetBoundary === "before" || request.targetBoundary === "after") {
    const region = rest.regions.find(({ id }) => id === request.targetRegionId);
    if (!region) return refuse("missing-target");
    const { from, to } = region.sourceRange;
    // Behind a region the line break after its last line is skipped too, so that the text starts
    // on a line of its own; at the end of the note there is none to skip.
    at = request.targetBoundary === "before" ? from : to + lineBreakAfter(rest.source, to).length;
  } else {
    const wanted = request.targetInsertAt;
    if (request.sourceKind !== "column") return refuse("invalid-target");
    if (request.targetDocument !== undefined && request.targetDocument !== source) return refuse("stale");
    if (!isOffset(wanted, source)) return refuse("invalid-target");
    const [deleted] = cut.edits;
    // Text dropped inside the range that it would leave stays where it is. The two edges of that
    // range still count as places to move to.
    if (deleted && wanted > deleted.from && wanted < deleted.to) return { ok: true, status: "unchanged" };
    const isBelow = deleted && wanted >= deleted.to;
    // A place below the cut moves up by what the cut takes away: with 10 to 14 deleted and nothing
    // put there, 20 becomes 16.
    at = isBelow ? wanted - (deleted.to - deleted.from) + deleted.insert.length : wanted;
    // The start of a region still lies outside it, but its end does not, as the line of its last
    // marker ends there: for a region from 6 to 90, offset 6 passes and 7 to 90 are refused.
    if (rest.regions.some(({ sourceRange: { from, to } }) => at > from && at <= to)) return refuse("invalid-target");
  }
  const { insert, start } = insertedBlock(rest.source, at, request.sourceText, lineEnding);
  const edit = { from: at, to: at, insert };
  if (!keepsRegions(rest, parseColumnsDocument(applyEdits(rest.source, [edit])))) return refuse("invalid-result");
  return { ok: true, edits: [...cut.edits, edit], insertedAt: at + start };
}

export function applyEdits(text: string, edits: readonly BodyEdit[]): string {
  return edits.reduce((body, { from, to, insert }) => body.slice(0, from) + insert + body.slice(to), text);
}

/** What has to go where the text comes from: the text with the line break that it leaves behind. */
function resolveMoveSource(
  document: ColumnsDocument,
  request: ColumnsMoveRequest,
): { readonly edits: readonly BodyEdit[] } | ColumnsOperationResult {
  const { sourceKind, sourceRange, sourceText, sourceDocument } = request;
  if (typeof sourceText !== "string") return refuse("invalid-source");
  if (sourceKind === "foreign") return { edits: [] };
  const { from = -1, to = -1 } = sourceRange ?? {};
  if (!Number.isSafeInteger(from) || !Number.isSafeInteger(to) || from < 0 || to < from) {
    return refuse("invalid-source");
  }
  const { source, regions } = document;
  let text = source;
  let start = 0;
  let column: Column | undefined;
  if (sourceKind === "column") {
    column = findColumn(document, request.sourceRegionId, request.sourceColumnId);
    if (!column) return refuse("missing-source");
    text = columnTextOf(document, column);
    // The range of a column counts from the column's own text, so start carries it over to the
    // note; for the note itself it stays 0.
    start = column.contentRange.from;
  } else if (sourceKind !== "parent") return refuse("invalid-source");
  if (sourceDocument !== text) return refuse("stale");
  if (to > text.length) return refuse("invalid-source");
  if (!column && regions.some(({ sourceRange: region }) => from < region.to && to > region.from)) {
    return refuse("invalid-source");
  }
  if (text.slice(from, to) !== sourceText) return refuse("stale");

  // A column that is moved whole gives up its line ending too and is left without a line;
  // removalOf sees only the text without that ending.
  if (column && from === 0 && to === text.length) {
    return { edits: [{ from: start, to: column.framingRange.to, insert: "" }] };
  }
  const removal = removalOf(linesOf(text), { from, to });
  return { edits: [{ ...removal, from: start + removal.from, to: start + removal.to }] };
}

/** The moved text with the line breaks that part it from its new neighbours. */
function insertedBlock(text: string, at: number, block: string, lineEnding: string) {
  const lines = linesOf(text);
  const line = lines.lineAt(at);
  if (at > line.from && at < line.to) {
    const gap = lineEnding + lineEnding;
    return { insert: gap + block + gap, start: gap.length };
  }
  const { insert, start } = insertionOf(lines, at, block, true);
  // The breaks around the block take on the line ending of the target, while the block itself is
  // passed on as it came; that is why the two sides are split off first.
  const [before, after] = [insert.slice(0, start), insert.slice(start + block.length)];
  // Below the last line there is nothing to part it from.
  const end = at === text.length ? "" : after.replaceAll("\n", lineEnding);
  const begin = before.replaceAll("\n", lineEnding);
  return { insert: begin + block + end, start: begin.length };
}

/** Offsets stay what they are in the text, whatever its line ends. */
function linesOf(text: string): Text {
  // Splitting at "\n" alone leaves each "\r" in its line, so "a\r\nb" stays 4 long and string
  // offsets still fit.
  return Text.of(text.split("\n"));
}

function lineBreakAfter(text: string, at: number): string {
  return /^(?:\r\n|\n|\r)/.exec(text.slice(at, at + 2))?.[0] ?? "";
}

function keepsRegions(before: ColumnsDocument, after: ColumnsDocument): boolean {
  // Regions that are new in the result are fine; only an id that has vanished counts as a loss.
  const left = new Set(after.regions.map(({ id }) => id));
  return before.regions.every(({ id }) => left.has(id));
}

function isOffset(value: number | undefined, text: string): value is number {
  return Number.isSafeInteger(value) && value! >= 0 && value! <= text.length;
}

function refuse(status: Extract<ColumnsOperationResult, { ok: false }>["status"]): ColumnsOperationResult {
  return { ok: false, status };
}
