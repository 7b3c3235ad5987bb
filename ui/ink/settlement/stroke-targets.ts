import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkBounds } from "../contracts/geometry";
import type { InkRunState } from "../contracts/run";
import { boundsMeet, moveBounds } from "../geometry/bounds";
import type { InkSettlementContext, InkSettlementWord } from "./context";

/** Where the person usually ends a row, at most the right limit of writing. */
export function writerRightEdge(words: readonly InkSettlementWord[], leftOut: number, pageLimit: number): number {
  const edges = new Map<number, number>();
  for (const { row, bounds } of words) {
    if (row !== leftOut) edges.set(row, Math.max(edges.get(row) ?? Number.NEGATIVE_INFINITY, bounds.maxX));
  }
  if (edges.size < 2) return pageLimit;
  const sorted = [...edges.values()].sort((a, b) => a - b);
  return Math.min(pageLimit, sorted[Math.ceil((sorted.length - 1) * 0.75)]!);
}

/** Words as the person sees them while one of them is written. */
export function projectRunWords(
  words: readonly InkSettlementWord[],
  state: InkRunState | null,
): readonly InkSettlementWord[] {
  const run = state?.active;
  if (!run) return words;
  return words.map((word) => {
    if (word.id === run.wordId) return { ...word, row: run.row, origin: run.origin, bounds: run.bounds };
    const placed = run.projection.items.get(word.id);
    if (!placed || placed.origin === word.origin) return word;
    const by = { x: placed.origin.x - word.origin.x, y: placed.origin.y - word.origin.y };
    return { ...word, row: placed.row, origin: placed.origin, bounds: moveBounds(word.bounds, by) };
  });
}

/** What a drawing on a row moves with: the line that the person began there or above. */
export function rowAnchor(
  { layout, sheet }: Pick<InkSettlementContext, "layout" | "sheet">,
  row: number,
): { readonly kind: "paragraph" | "item"; readonly id: string } {
  for (let at = Math.min(row, layout.rows.length - 1); at >= 0; at--) {
    const { kind, id } = layout.rows[at]!.opening;
    if (kind === "paragraph") return { kind, id };
    if (kind === "soft") continue;
    const item = inkRecord(sheet.items, id);
    if (item?.kind === "rowBreak" && !item.inferred) return { kind: "item", id };
  }
  return { kind: "paragraph", id: layout.paragraphs[0]!.id };
}

/** How near a stroke must be to a word above it, and how small. In line heights, but for the time. */
const ATTACHMENT = {
  freshMs: 1_000,
  size: 1.2,
  inside: 0.1,
  reach: 0.12,
  touchFresh: 0.3,
  touch: 0.1,
  heightInside: 0.7,
  height: 0.35,
  depthInsideFresh: 0.6,
  depthInside: 0.45,
  depthFresh: 0.45,
  depth: 0.25,
} as const;

interface AttachmentQuery {
  readonly words: readonly InkSettlementWord[];
  readonly bounds: InkBounds;
  readonly row: number;
  readonly lineHeight: number;
  /** How far a word may be continued sideways that was just written. */
  readonly freshReach: number;
  readonly current: { readonly wordId: string } | null;
  readonly sincePreviousMs: number | null;
}

/** The word of the row above that a stroke is a part of, such as the tail of a letter. */
export function findWordAbove(query: AttachmentQuery): InkSettlementWord | null {
  const { words, bounds, row, lineHeight, freshReach, current, sincePreviousMs } = query;
  if (bounds.maxX - bounds.minX > ATTACHMENT.size * lineHeight) return null;
  if (words.some((word) => word.row === row && boundsMeet(word.bounds, bounds))) return null;
  const isFresh = isFreshStroke(sincePreviousMs);
  const attaches = (word: InkSettlementWord) => {
    if (word.row !== row - 1 || !word.editable) return false;
    const isInside = bounds.minY < word.bounds.maxY - ATTACHMENT.inside * lineHeight;
    const reach = isFresh && word.id === current?.wordId ? freshReach : ATTACHMENT.reach * lineHeight;
    const touch = isFresh ? ATTACHMENT.touchFresh : ATTACHMENT.touch;
    const height = isInside ? ATTACHMENT.heightInside : ATTACHMENT.height;
    const depth = isInside
      ? isFresh
        ? ATTACHMENT.depthInsideFresh
        : ATTACHMENT.depthInside
      : isFresh
        ? ATTACHMENT.depthFresh
        : ATTACHMENT.depth;
    return (
      horizontalDistance(word.bounds, bounds) <= reach &&
      Math.max(0, bounds.minY - word.bounds.maxY, word.bounds.minY - bounds.maxY) <= touch * lineHeight &&
      bounds.maxY - bounds.minY <= height * lineHeight &&
      bounds.maxY - word.bounds.maxY <= depth * lineHeight
    );
  };
  return words.filter(attaches).sort(byDistance(bounds))[0] ?? null;
}

/** How far a dot may float above the word that was just written. */
const MAX_DOT_DISTANCE = 0.35;
const MAX_DOT_SIZE = 0.5;

/** The word just written, when a small stroke above it is its dot or accent. */
export function findWordBelow({
  words,
  bounds,
  row,
  lineHeight,
  current,
  sincePreviousMs,
}: AttachmentQuery): InkSettlementWord | null {
  const word = words.find(({ id }) => id === current?.wordId);
  const isDot =
    word?.row === row + 1 &&
    isFreshStroke(sincePreviousMs) &&
    Math.max(bounds.maxX - bounds.minX, bounds.maxY - bounds.minY) <= MAX_DOT_SIZE * lineHeight &&
    horizontalDistance(word.bounds, bounds) <= ATTACHMENT.reach * lineHeight &&
    word.bounds.minY - bounds.maxY <= MAX_DOT_DISTANCE * lineHeight;
  return isDot ? word : null;
}

function isFreshStroke(sincePreviousMs: number | null): boolean {
  return sincePreviousMs !== null && sincePreviousMs >= 0 && sincePreviousMs <= ATTACHMENT.freshMs;
}

/** 0 for what stands above each other. */
export function horizontalDistance(a: InkBounds, b: InkBounds): number {
  return Math.max(0, b.minX - a.maxX, a.minX - b.maxX);
}

export function byDistance(bounds: InkBounds) {
  return (a: InkSettlementWord, b: InkSettlementWord) =>
    horizontalDistance(a.bounds, bounds) - horizontalDistance(b.bounds, bounds);
}
