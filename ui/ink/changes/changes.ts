/*
 * Turns the difference between two sheets into a frozen change and replays such a change forward
 * or backward. diffInkSheets collects the records that differ, findScope widens their ids to
 * everything the edit depends on, and a guard of each sheet over that scope goes into the change.
 * applyInkChange takes the same guard of the present sheet and compares it with the stored one
 * before it writes anything. Only then do the records go into a working copy, which is validated
 * before it is returned.
 */
import { compareText, jsonEqual } from "../../../shared/json/values";
import { InkCommandError } from "../../records/ink/errors";
import { inkEncodedSize } from "../../records/ink/ink-document";
import { type InkSheetOrder, inkSheetOrder } from "../../records/ink/sheet-order";
import { findInkAncestor, inkRecord, inkTableIds } from "../../records/ink/sheet-versions";
import { INK_TABLES, type InkSheet, type InkTableName } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkChange, InkChangeEntry, InkChangeScope } from "../contracts/change";
import { holdsAllInk, inkChangeGuard } from "./guard";
import { createInkWorkingCopy } from "./working-copy";

/** What an edit changed and what it depends on, or null when both sheets say the same. */
export function diffInkSheets(
  before: InkSheet,
  after: InkSheet,
  options: { readonly allItems?: boolean; readonly allFigures?: boolean } = {},
): InkChange | null {
  validateInkSheet(before);
  validateInkSheet(after);
  if (before === after) return null;
  const changes: InkChangeEntry[] = [];
  const isPageChanged = !jsonEqual(before.page, after.page);
  if (isPageChanged) changes.push({ table: "page", id: before.id, before: before.page, after: after.page });
  // If after was derived from before, the ids noted as written are enough, and a table without a
  // note has nothing to compare. Without that link every id of both tables is compared.
  const touched = findInkAncestor(after, (ancestor) => ancestor === before)?.touched;
  for (const table of INK_TABLES) {
    const [old, now] = [before[table], after[table]];
    if (old === now) continue;
    const ids = touched ? (touched.get(table) ?? []) : new Set([...inkTableIds(old ?? {}), ...inkTableIds(now ?? {})]);
    for (const id of ids) {
      const [from, to] = [inkRecord<object>(old, id), inkRecord<object>(now, id)];
      // A written record may have its old value again, such as a gap set from 20 to 30 and back to
      // 20. That is no change, so contents decide, not the note.
      if (from === to || (from && to && jsonEqual(from, to))) continue;
      changes.push({ table, id, before: from, after: to } as InkChangeEntry);
    }
  }
  if (changes.length === 0) return null;
  const scope = findScope(before, after, changes, {
    isPageChanged,
    allItems: isPageChanged || options.allItems === true,
    allFigures: isPageChanged || options.allFigures === true,
  });
  return Object.freeze({
    sheetId: before.id,
    changes: Object.freeze(changes),
    scope,
    beforeGuard: inkChangeGuard(before, scope),
    afterGuard: inkChangeGuard(after, scope),
  });
}

/**
 * Grows the sets step by step, and each step reads what the earlier ones filled: changed records
 * first, then anchors of owners, then paragraphs, then the members of those paragraphs, and at
 * last the figures that hang on them. Moving a step up would leave dependencies out of the guard.
 */
function findScope(
  before: InkSheet,
  after: InkSheet,
  changes: readonly InkChangeEntry[],
  flags: { readonly isPageChanged: boolean; readonly allItems: boolean; readonly allFigures: boolean },
): InkChangeScope {
  // Both sheets are searched because a removed record is found only in the old one and an added
  // record only in the new one.
  const sheets = [before, after].map((sheet) => ({ sheet, order: inkSheetOrder(sheet) }));
  const paragraphs = new Set<string>();
  const owners = new Set<string>();
  const anchors = new Set<string>();
  if (flags.isPageChanged) {
    for (const { order } of sheets) {
      for (const { id } of order.paragraphs) paragraphs.add(id);
      for (const { id } of order.figures) owners.add(id);
    }
  }
  for (const change of changes) {
    if (change.table === "paragraphs") {
      paragraphs.add(change.id);
      anchors.add(change.id);
    } else if (change.table === "items") {
      // An item that moves from paragraph p to paragraph q brings in both, since the flow of each
      // depends on it.
      for (const item of [change.before, change.after]) {
        if (!item) continue;
        paragraphs.add(item.paragraphId);
        anchors.add(item.id);
        if (item.kind === "word") owners.add(item.id);
      }
    } else if (change.table === "placements") {
      for (const placement of [change.before, change.after]) if (placement) owners.add(placement.owner.id);
    } else if (change.table === "figures") owners.add(change.id);
  }
  const addAnchorOf = ({ figures }: InkSheet, id: string) => {
    const anchor = inkRecord(figures, id)?.anchor;
    if (anchor?.kind === "flow") anchors.add(anchor.target.id);
  };
  for (const { sheet } of sheets) for (const id of owners) addAnchorOf(sheet, id);
  for (const { sheet } of sheets) {
    for (const id of [...owners, ...anchors]) {
      const item = inkRecord(sheet.items, id);
      if (item) paragraphs.add(item.paragraphId);
      else if (inkRecord(sheet.paragraphs, id)) paragraphs.add(id);
    }
  }
  // Gives one entry for each paragraph and sheet: three paragraphs make six.
  const members = Array.from(paragraphs, (id) => sheets.map(({ order }) => order.itemIds(id))).flat();
  const anchorIds = unite([...members.map(({ all }) => all), sortIds(anchors)]);
  for (const { order } of sheets) {
    if (order.figures.length === 0) continue;
    const isAnchor = new Set(anchorIds);
    // Figures in the flow come along with what they are anchored to, even if the edit left them
    // alone. This has to wait until anchorIds is complete.
    for (const { id, anchor } of order.figures) {
      if (anchor.kind === "flow" && isAnchor.has(anchor.target.id)) owners.add(id);
    }
  }
  const ownerIds = unite([...members.map(({ words }) => words), sortIds(owners)]);
  return {
    paragraphIds: sortIds(paragraphs),
    ownerIds,
    anchorIds,
    styleIds: sortIds(new Set(sheets.flatMap(({ order }) => stylesOf(order, ownerIds, paragraphs)))),
    allItems: flags.allItems,
    allFigures: flags.allFigures,
  };
}

function sortIds(ids: ReadonlySet<string>): readonly string[] {
  return [...ids].sort(compareText);
}

/** Joins lists in code-unit order. Mostly the first one holds all others, or nearly. */
function unite(lists: readonly (readonly string[])[]): readonly string[] {
  // Merges two sorted lists at a time and takes an id found in both once: a, c and b, c become a,
  // b, c. Unsorted input would let duplicates through.
  let all = lists[0] ?? [];
  for (const ids of lists.slice(1)) {
    if (ids === all || ids.length === 0) continue;
    const joined: string[] = [];
    let [left, right] = [0, 0];
    while (left < all.length && right < ids.length) {
      const [a, b] = [all[left]!, ids[right]!];
      if (a === b) {
        left += 1;
        right += 1;
        joined.push(a);
      } else if (a < b) {
        left += 1;
        joined.push(a);
      } else {
        right += 1;
        joined.push(b);
      }
    }
    while (left < all.length) joined.push(all[left++]!);
    while (right < ids.length) joined.push(ids[right++]!);
    // Equal length means that the second list added nothing, so the array at hand is kept.
    // Estimates of memory count an array once however often it is used, which a new copy would
    // defeat.
    if (joined.length > all.length) all = joined;
  }
  return all;
}

function stylesOf(
  order: InkSheetOrder,
  ownerIds: readonly string[],
  paragraphIds: ReadonlySet<string>,
): readonly string[] {
  // With all ink in scope the sheet's own list of styles serves, without a walk over the
  // placements.
  if (holdsAllInk(order, ownerIds, paragraphIds)) return [...order.styleIds];
  const styles = new Set<string>();
  for (const id of ownerIds) for (const { styleId } of order.placements(id)) styles.add(styleId);
  return [...styles];
}

/**
 * Does an edit again, or takes it back, on whatever the sheet is by now. Refuses with the code "stale-proof" when
 * something that the edit depends on has changed since.
 */
export function applyInkChange(
  sheet: InkSheet,
  change: InkChange | null,
  direction: "forward" | "backward" = "forward",
): InkSheet {
  validateInkSheet(sheet);
  if (!change) return sheet;
  if (direction !== "forward" && direction !== "backward") throw new InkCommandError("Invalid change direction");
  const isForward = direction === "forward";
  // Doing an edit again needs the state from before it, and taking it back needs the state it left
  // behind.
  const guard = isForward ? change.beforeGuard : change.afterGuard;
  if (change.sheetId !== sheet.id || !jsonEqual(inkChangeGuard(sheet, change.scope), guard)) {
    throw new InkCommandError("Ink change dependencies are stale", "stale-proof");
  }
  const copy = createInkWorkingCopy(sheet);
  for (const { table, id, before, after } of change.changes) {
    // For a gap changed from 20 to 30, going backward expects 30 and writes 20.
    const [expected, next] = isForward ? [before, after] : [after, before];
    const present =
      table === "page"
        ? id === copy.sheet.id
          ? copy.sheet.page
          : null
        : inkRecord<object>(copy.sheet[table as InkTableName], id);
    // The guard has no links or bookmarks in it, so each record is also compared with the value
    // that the edit knew. A throw here leaves the given sheet as it was, since only the copy was
    // written to.
    if (present !== expected && !jsonEqual(present, expected)) {
      throw new InkCommandError("Ink record changed since the command", "stale-proof");
    }
    copy.put(table, id, next);
  }
  const result = validateInkSheet(copy.sheet);
  inkEncodedSize(result);
  return result;
}
