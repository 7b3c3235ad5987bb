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
  const { before, after } = separators(text, at, target.lineEnding);
  const moved = before + (request.insertText ?? sourceText) + after;
  const edit = replaceColumnText(target, text.slice(0, at) + moved + text.slice(at));
  const result = parseColumnsDocument(applyEdits(rest.source, [edit]));
  if (!keepsRegions(rest, result) || !findColumn(result, targetRegionId, targetColumnId)) {
    return refuse("invalid-result");
  }
  return { ok: true, edits: [...cut.edits, edit], insertedAt: at + before.length };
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
    at = request.targetBoundary === "before" ? from : to + lineBreakAfter(rest.source, to).length;
  } else {
    const wanted = request.targetInsertAt;
    if (request.sourceKind !== "column") return refuse("invalid-target");
    if (request.targetDocument !== undefined && request.targetDocument !== source) return refuse("stale");
    if (!isOffset(wanted, source)) return refuse("invalid-target");
    const [deleted] = cut.edits;
    if (deleted && wanted > deleted.from && wanted < deleted.to) return { ok: true, status: "unchanged" };
    at = deleted && wanted >= deleted.to ? wanted - (deleted.to - deleted.from) : wanted;
    if (rest.regions.some(({ sourceRange: { from, to } }) => at > from && at <= to)) return refuse("invalid-target");
  }
  const { before, after } = separators(rest.source, at, lineEnding);
  const edit = { from: at, to: at, insert: before + request.sourceText + after };
  if (!keepsRegions(rest, parseColumnsDocument(applyEdits(rest.source, [edit])))) return refuse("invalid-result");
  return { ok: true, edits: [...cut.edits, edit], insertedAt: at + before.length };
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
    start = column.contentRange.from;
  } else if (sourceKind !== "parent") return refuse("invalid-source");
  if (sourceDocument !== text) return refuse("stale");
  if (to > text.length) return refuse("invalid-source");
  if (!column && regions.some(({ sourceRange: region }) => from < region.to && to > region.from)) {
    return refuse("invalid-source");
  }
  if (text.slice(from, to) !== sourceText) return refuse("stale");

  let deleted = { from: start + from, to: start + to };
  if (column && from === 0 && to === text.length) deleted = { from: deleted.from, to: column.framingRange.to };
  else if (lineBreakAfter(text, to) !== "") deleted = { ...deleted, to: deleted.to + lineBreakAfter(text, to).length };
  else deleted = { ...deleted, from: deleted.from - lineBreakBefore(text, from).length };
  return { edits: [{ ...deleted, insert: "" }] };
}

function separators(text: string, at: number, lineEnding: string): { readonly before: string; readonly after: string } {
  const standsApart = (sign: string | undefined) => sign === undefined || sign === "\n" || sign === "\r";
  return {
    before: standsApart(text[at - 1]) ? "" : lineEnding,
    after: standsApart(text[at]) ? "" : lineEnding,
  };
}

function lineBreakAfter(text: string, at: number): string {
  return /^(?:\r\n|\n|\r)/.exec(text.slice(at, at + 2))?.[0] ?? "";
}

function lineBreakBefore(text: string, at: number): string {
  return /(?:\r\n|\n|\r)$/.exec(text.slice(Math.max(0, at - 2), at))?.[0] ?? "";
}

function keepsRegions(before: ColumnsDocument, after: ColumnsDocument): boolean {
  const left = new Set(after.regions.map(({ id }) => id));
  return before.regions.every(({ id }) => left.has(id));
}

function isOffset(value: number | undefined, text: string): value is number {
  return Number.isSafeInteger(value) && value! >= 0 && value! <= text.length;
}

function refuse(status: Extract<ColumnsOperationResult, { ok: false }>["status"]): ColumnsOperationResult {
  return { ok: false, status };
}
