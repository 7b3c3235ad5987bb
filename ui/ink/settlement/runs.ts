/*
 * Closes the run of strokes that makes up a word and decides how that word stands to the one
 * before it: no boundary, a soft one or a hard one. A live run goes straight to settleInkRun,
 * which takes the active run out of a copy of the state and passes it, with the observed gaps, to
 * the boundary decision. A checkpoint keeps a run without its projection; restoreInkRun checks
 * such a record against the sheet, fills in the context's layout and settles it on the same path.
 * Until then runProjection shows the open word at its own origin.
 */
import { isInkIdentity } from "../../records/ink/check-record";
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import type { InkPage } from "../../records/ink/types";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import type {
  InkActiveRun,
  InkRunRecord,
  InkRunState,
  InkSettlement,
  InkSettleReason,
  ProvisionalBoundary,
} from "../contracts/run";
import type { InkSettlementContext } from "./context";

/** A larger gap isn't one between words. In line heights, as all below. */
export const MAX_WORD_GAP = 0.225;
/**
 * A record with more gaps than this is refused on recovery: 32 pass, 33 don't.
 */
export const MAX_OBSERVED_GAPS = 32;
/**
 * Stands in until a gap was observed. At a line height of 100 it gives 20.
 */
const USUAL_WORD_GAP = 0.2;
/** Nobody fills a row to the last point. */
const FIT_SLACK = 0.25;
/** How far a row may start from where others do without meaning anything. */
export const INDENT_TOLERANCE = 0.4;

/**
 * The type can't stop a wrong string at run time, so settleInkRun looks the reason up here.
 */
const REASONS: readonly InkSettleReason[] = [
  "hover",
  "timeout",
  "leave",
  "row",
  "finish",
  "tool",
  "structural",
  "recovery",
];

/** The gap that the person leaves between words. */
export function preferredWordGap(gaps: readonly number[], lineHeight: number): number {
  if (gaps.length === 0) return USUAL_WORD_GAP * lineHeight;
  // The median, so that one odd gap has little weight. An even count takes the upper middle: 10,
  // 20, 30, 40 gives 30. toSorted leaves the caller's array in its order.
  return gaps.toSorted((a, b) => a - b)[gaps.length >> 1]!;
}

/** Ends the writing of a word, and tells how it stands to the one before it. */
export function settleInkRun(
  context: InkSettlementContext,
  state: InkRunState,
  reason: InkSettleReason,
): { readonly state: InkRunState; readonly settlements: readonly InkSettlement[] } {
  const { active, cursor } = state;
  if (state.sheetId !== context.sheetId) throw new InkCommandError("The written run belongs to another page");
  // These two leave the run open and return the same state object, so the word can still go on.
  if (reason === "hover" || reason === "timeout") return { state, settlements: [] };
  if (!REASONS.includes(reason)) throw new InkCommandError("Invalid settle reason");
  const isStructural = reason === "structural";
  // Without an active run only a structural reason has work left, which is to drop the cursor.
  if (!active && !(isStructural && cursor)) return { state, settlements: [] };
  const settled = Object.freeze({ ...state, active: null, cursor: isStructural ? null : cursor });
  return { state: settled, settlements: active ? [decideRunBoundary(context, active, state.gaps)] : [] };
}

function decideRunBoundary(
  { page: { lineHeight, marginLeft } }: InkSettlementContext,
  run: InkActiveRun,
  gaps: readonly number[],
): InkSettlement {
  const { wordId, row, bounds, pending, paragraphLeft, firstInParagraph } = run;
  const gap = preferredWordGap(gaps, lineHeight);
  const left = run.origin.x;
  // A pending boundary means that the word came after one on an earlier row. Only at the start of
  // a line can a small flat stroke count as a mark.
  const startsLine = pending !== null || run.lineStart === true || firstInParagraph;
  const hang = startsLine ? hangAfterMarker(bounds, lineHeight, gap) : null;
  const common = { wordId, row, ...(hang !== null && { hang }) };
  if (!pending) {
    // A word left of the margin gets 0, not a negative indent: left 50 with a margin of 60 gives
    // 0.
    const paragraphIndent = Math.max(0, left - marginLeft);
    return { ...common, kind: "none", ...(firstInParagraph && { paragraphIndent }) };
  }
  const { previousWordId, previousRow, previousEnd, pageRight, writerRight, wrapLeft, strictLeft } = pending;
  const advanced = row - previousRow;
  const limit = Math.min(pageRight, writerRight ?? pageRight);
  // Room on the row above means that the person chose a new line. At a line height of 100, a word
  // 150 wide with a gap of 20 needs 195; if the row ended at 700 and the limit is 900, it fits and
  // the boundary is hard.
  const fits = bounds.maxX - bounds.minX + gap + FIT_SLACK * lineHeight <= limit - previousEnd;
  const tolerance = INDENT_TOLERANCE * lineHeight;
  // Starting too far right counts whenever wrapLeft is known, too far left only with strictLeft.
  // At a line height of 100 and a wrapLeft of 60, 101 deviates, and 19 does so only when strict.
  const deviates =
    wrapLeft !== undefined && (left > wrapLeft + tolerance || (strictLeft === true && left < wrapLeft - tolerance));
  // One sign is enough for a hard boundary. Going from row 2 to row 5 advances 3 and leaves 2
  // blank rows; a soft boundary has none, since it never advances 2 or more.
  const isHard = advanced >= 2 || hang !== null || deviates || fits;
  return {
    ...common,
    kind: isHard ? "hard" : "soft",
    previousWordId,
    blankRowsAfter: isHard ? advanced - 1 : 0,
    indent: left - paragraphLeft,
    paragraphLeft,
  };
}

const MAX_MARKER_WIDTH = 0.45;
const MAX_MARKER_HEIGHT = 0.18;

/** A dash or a dot that starts a line is the mark of a list. Its rows wrap behind the mark. */
function hangAfterMarker({ minX, minY, maxX, maxY }: InkBounds, lineHeight: number, gap: number): number | null {
  // Both sides must be small. At a line height of 100 a dash 25 wide and 0 high passes, and with a
  // gap of 20 its rows hang by 45.
  const isMarker = maxX - minX <= MAX_MARKER_WIDTH * lineHeight && maxY - minY <= MAX_MARKER_HEIGHT * lineHeight;
  return isMarker ? maxX - minX + gap : null;
}

/** Where everything stands while a word is written: that word where the pen put it. */
export function runProjection(
  context: InkSettlementContext,
  state: InkRunState | null,
): {
  readonly layout: InkLayout;
  readonly origins: ReadonlyMap<string, InkPoint>;
  readonly activeWordId: string | null;
} {
  const active = state?.active;
  if (!active) return { layout: context.layout, origins: context.layout.origins, activeWordId: null };
  const { projection: layout, origin, wordId: activeWordId } = active;
  const placed = layout.origins.get(activeWordId);
  const isInPlace = placed?.x === origin.x && placed.y === origin.y;
  // The layout's own map is reused when it already has the word there. Otherwise a copy takes the
  // new origin, so the layout stays unchanged.
  const origins = isInPlace ? layout.origins : new Map(layout.origins).set(activeWordId, origin);
  return { layout, origins, activeWordId };
}

/** A run as a checkpoint keeps it. */
export function toInkRunRecord(state: InkRunState | null): InkRunRecord | null {
  if (!state?.active) return null;
  const { projection: _, ...active } = state.active;
  return { version: 1, sheetId: state.sheetId, active, gaps: state.gaps };
}

/** A width at which a run that a checkpoint kept stands as it was written. */
export function inkRunWrapWidth({ active: { pending } }: InkRunRecord, { marginRight }: InkPage): number {
  // A word that went on with its row has no other place, however wide the page was.
  return pending && Number.isFinite(pending.pageRight) ? pending.pageRight + marginRight : INK_LIMITS.coordinate;
}

/** Takes up a run that a checkpoint kept. It is over: the pen left the page when the session ended. */
export function restoreInkRun(
  context: InkSettlementContext,
  record: InkRunRecord,
): { readonly state: InkRunState; readonly settlements: readonly InkSettlement[] } {
  if (!isRunRecord(context, record)) throw new InkCommandError("Invalid active-run recovery evidence");
  const { active, gaps, sheetId } = record;
  // A null pending has no earlier word to check. Otherwise that word must still fit the sheet, or
  // the decision would rest on a word that is gone.
  if (active.pending !== null && !isBoundary(context, active)) {
    throw new InkCommandError("Stale provisional boundary evidence");
  }
  const { wordId, paragraphId } = active;
  // The record has no cursor, so it is rebuilt from the active word. A missing lineStart counts as
  // false.
  const state: InkRunState = {
    sheetId,
    active: { ...active, lineStart: active.lineStart ?? false, projection: context.layout },
    cursor: { wordId, paragraphId },
    gaps,
  };
  return settleInkRun(context, state, "recovery");
}

function isRunRecord({ sheetId, page, sheet }: InkSettlementContext, record: InkRunRecord): boolean {
  if (!hasFields(record, ["version", "sheetId", "active", "gaps"]) || record.version !== 1) return false;
  const { active, gaps } = record;
  const fields = ["wordId", "paragraphId", "row", "paragraphLeft", "origin", "bounds", "firstInParagraph", "pending"];
  if (record.sheetId !== sheetId || !hasFields(active, fields, ["lineStart"])) return false;
  const { wordId, paragraphId, row, paragraphLeft, origin, bounds } = active;
  // Object.hasOwn keeps inherited names from passing as items.
  if (!isInkIdentity(wordId) || !Object.hasOwn(sheet.items, wordId)) return false;
  const word = sheet.items[wordId]!;
  // The order matters: hasFields must prove that origin and bounds are objects before their
  // coordinates are read.
  const isPlaced =
    word.kind === "word" &&
    word.paragraphId === paragraphId &&
    isRow(row) &&
    Number.isFinite(paragraphLeft) &&
    hasFields(origin, ["x", "y"]) &&
    [origin.x, origin.y].every(Number.isFinite) &&
    hasFields(bounds, ["minX", "minY", "maxX", "maxY"]) &&
    [bounds.minX, bounds.minY, bounds.maxX, bounds.maxY].every(Number.isFinite) &&
    bounds.minX <= bounds.maxX &&
    bounds.minY <= bounds.maxY;
  return (
    isPlaced &&
    typeof active.firstInParagraph === "boolean" &&
    (active.lineStart === undefined || typeof active.lineStart === "boolean") &&
    Array.isArray(gaps) &&
    gaps.length <= MAX_OBSERVED_GAPS &&
    gaps.every((gap) => gap > 0 && gap <= MAX_WORD_GAP * page.lineHeight)
  );
}

function isBoundary({ sheet }: InkSettlementContext, { pending, row, paragraphId }: InkRunRecord["active"]): boolean {
  const required = ["previousWordId", "previousRow", "previousEnd", "pageRight"];
  const writer = ["writerRight", "wrapLeft", "strictLeft"];
  // Either the four required fields or all seven; anything between is refused.
  if (!hasFields(pending, required) && !hasFields(pending, [...required, ...writer])) return false;
  const { previousWordId, previousRow, previousEnd, pageRight, ...rest } = pending as ProvisionalBoundary;
  if (!isInkIdentity(previousWordId) || !Object.hasOwn(sheet.items, previousWordId)) return false;
  const previous = sheet.items[previousWordId]!;
  // The earlier row must be strictly above, which keeps the count of blank rows from going below
  // 0.
  return (
    previous.kind === "word" &&
    previous.paragraphId === paragraphId &&
    isRow(previousRow) &&
    previousRow < row &&
    row - previousRow <= INK_LIMITS.blankRows + 1 &&
    Number.isFinite(previousEnd) &&
    Number.isFinite(pageRight) &&
    (rest.strictLeft === undefined ||
      (typeof rest.strictLeft === "boolean" && Number.isFinite(rest.writerRight) && Number.isFinite(rest.wrapLeft)))
  );
}

function isRow(value: number): boolean {
  return Number.isInteger(value) && value >= 0 && value < INK_LIMITS.rows;
}

/**
 * Tests for own keys in both directions: a missing required name fails, and so does a name in
 * neither list.
 */
function hasFields(value: unknown, required: readonly string[], optional: readonly string[] = []): boolean {
  if (typeof value !== "object" || value === null) return false;
  const names = Object.keys(value);
  return (
    required.every((name) => Object.hasOwn(value, name)) &&
    names.every((name) => required.includes(name) || optional.includes(name))
  );
}
