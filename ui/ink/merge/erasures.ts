import { compareText } from "../../../shared/json/values";
import { compareInkSiblings, type OrderedRecord, orderKeyBetween } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { type InkTouchedRecords, inkRecord } from "../../records/ink/sheet-versions";
import type { InkItem, InkRowBreak, InkSheet, InkSpace } from "../../records/ink/types";
import type { InkWorkingCopy } from "../changes/working-copy";
import { MIN_SPACE_WIDTH } from "../commands/owners";
import { joinInkNeighbours } from "../commands/pipeline";
import { layoutInkSheet } from "../layout/layout-cache";

// An erased word leaves a space, a row without words leaves its break, and a page joins those that come to stand side by
// side. So of two devices that erase neighbouring words, each changes what the other one's erasure has left. Here every
// erased word gets a space of its own and every row its break again; merged like that, they are joined anew.

/** Some items of a page as they are to be merged, by id; null for one that isn't. */
export type SeparatedItems = ReadonlyMap<string, InkItem | null>;

/** Widths are sums of widths, and may differ by what a computer makes of fractions. */
const TOLERANCE = 0.01;

export function separateErasures(base: InkSheet, sheet: InkSheet, changes: InkTouchedRecords): SeparatedItems {
  const separated = new Map<string, InkItem | null>();
  for (const id of changes.get("items") ?? []) {
    const item = inkRecord(sheet.items, id);
    if (!item || item.kind === "word") continue;
    if (!inkRecord(base.items, id) && keepsRow(sheet, item)) separated.set(id, null);
    const siblings = inkSheetOrder(base).items(item.paragraphId);
    // A space takes the place of the first word that it stands for.
    const at = siblings.findIndex(({ orderKey }) => orderKey === item.orderKey);
    const first = siblings[at];
    if (!first || (first.id !== id && inkRecord(sheet.items, first.id))) continue;
    const next = siblings.findIndex((other, place) => place > at && inkRecord(sheet.items, other.id));
    const gone = siblings.slice(at + 1, next < 0 ? undefined : next);
    const pieces = item.kind === "space" ? splitSpace(item, first, gone) : splitBreak(item, first, gone);
    if (item.kind === "space" && id !== first.id) separated.set(id, null);
    for (const piece of pieces) separated.set(piece.id, piece);
  }
  return separated;
}

/** Whether a break only parts the spaces of two rows. It is made anew once everything is joined. */
function keepsRow(sheet: InkSheet, item: InkItem): boolean {
  if (item.kind !== "rowBreak" || item.blankRowsAfter > 0) return false;
  const siblings = inkSheetOrder(sheet).items(item.paragraphId);
  const at = siblings.indexOf(item);
  return siblings[at - 1]?.kind === "space" && siblings[at + 1]?.kind === "space";
}

function splitSpace(space: InkSpace, first: InkItem, gone: readonly InkItem[]): readonly InkItem[] {
  const pieces = [{ ...space, id: first.id, width: Math.min(space.width, widthOf(first)) }];
  let rest = space.width - pieces[0]!.width;
  for (const item of gone) {
    if (item.kind === "rowBreak" || rest < item.gapBefore + widthOf(item) - TOLERANCE) break;
    const { id, paragraphId, orderKey, gapBefore } = item;
    pieces.push({ id, paragraphId, orderKey, gapBefore, kind: "space", width: widthOf(item) });
    rest -= gapBefore + widthOf(item);
  }
  // What the person has added to it since.
  const last = pieces.pop()!;
  return [...pieces, rest > TOLERANCE ? { ...last, width: last.width + rest } : last];
}

function splitBreak(rowBreak: InkRowBreak, first: InkItem, gone: readonly InkItem[]): readonly InkItem[] {
  if (first.kind !== "rowBreak") return [];
  const pieces = [first];
  let rest = rowBreak.blankRowsAfter - first.blankRowsAfter;
  for (const item of gone) {
    if (item.kind !== "rowBreak") continue;
    if (item.blankRowsAfter >= rest) break;
    pieces.push(item);
    rest -= item.blankRowsAfter + 1;
  }
  if (pieces.length === 1) return [];
  const { hang: _, ...last } = pieces.pop()!;
  const { indent, hang } = rowBreak;
  return [...pieces, { ...last, blankRowsAfter: last.blankRowsAfter + rest, indent, ...(hang && { hang }) }];
}

function widthOf(item: InkItem): number {
  if (item.kind === "rowBreak") return 0;
  return item.kind === "space" ? item.width : Math.max(MIN_SPACE_WIDTH, item.box.end - item.box.start);
}

/** Joins the spaces and breaks that stand side by side, in the same way on every device. */
export function joinErasures(base: InkSheet, versions: readonly InkSheet[], merged: InkWorkingCopy): void {
  const before = layoutInkSheet(base);
  for (const { id: paragraphId, indent } of Object.values(merged.sheet.paragraphs)) {
    const items = Object.values(merged.sheet.items).filter((item) => item.paragraphId === paragraphId);
    let kept: InkItem | null = null;
    for (const item of items.sort(compareInkSiblings)) {
      const isAlike: boolean = kept !== null && item.kind !== "word" && kept.kind === item.kind;
      const [upper, lower] = [kept, item].map((one) => before.items.get(one?.id ?? "")?.row);
      let joined: InkItem | null = null;
      if (!isAlike || !kept) {
        // Nothing to join.
      } else if (item.kind === "space" && upper !== lower && upper !== undefined && lower !== undefined) {
        const left = before.rows[lower]!.left - base.page.marginLeft - indent;
        const place = allocateBreak(versions, kept, item);
        const fields = { kind: "rowBreak", paragraphId, blankRowsAfter: 0, indent: Math.max(0, left) };
        if (place) merged.put("items", place.id, { ...place, ...fields });
      } else if ([kept, item].every(({ id, kind }) => kind === "rowBreak" && !inkRecord(base.items, id))) {
        // Both devices have kept the lower row where it is.
        joined = kept;
      } else joined = joinInkNeighbours(kept, item);
      if (joined) {
        merged.put("items", joined.id, joined);
        merged.put("items", item.id, null);
      }
      kept = joined ?? item;
    }
  }
  nameSpaces(base, versions, merged);
}

/** For the break that keeps a lower row where it is. A device may have made one already. */
function allocateBreak(versions: readonly InkSheet[], upper: InkItem, lower: InkItem): OrderedRecord | null {
  const [made] = versions
    .flatMap(({ items }) => Object.values(items))
    .filter(({ kind, paragraphId }) => kind === "rowBreak" && paragraphId === lower.paragraphId)
    .filter(({ orderKey }) => upper.orderKey < orderKey && orderKey < lower.orderKey)
    .sort((a, b) => compareText(a.id, b.id));
  if (made) return { id: made.id, orderKey: made.orderKey };
  const orderKey = orderKeyBetween(upper.orderKey, lower.orderKey);
  return orderKey === null ? null : { id: `${lower.id}~row`, orderKey };
}

/** A space that stands for an erased word keeps the id that a device gave it. */
function nameSpaces(base: InkSheet, versions: readonly InkSheet[], merged: InkWorkingCopy): void {
  for (const item of Object.values(merged.sheet.items)) {
    if (item.kind !== "space" || inkRecord(base.items, item.id)?.kind !== "word") continue;
    const [id] = versions
      .flatMap(({ items }) => Object.values(items))
      .filter((one) => one.kind === "space" && one.orderKey === item.orderKey && one.paragraphId === item.paragraphId)
      .map((one) => one.id)
      .sort();
    if (id === undefined) continue;
    merged.put("items", item.id, null);
    merged.put("items", id, { ...item, id });
  }
}
