/*
 * Turns requests to add, rename or move a bookmark into edit plans, without changing the sheet.
 * Every planner either rejects with a sentence for the person or returns the commands to run,
 * which may be none when nothing would change. The sequence of bookmarks lives in their order
 * keys, so the planners first sort by key and then look for a key between two neighbours. Where no
 * such key exists, the whole list gets evenly dealt new keys in one command.
 */
import { clamp } from "../../../shared/clamp";
import { INK_LIMITS } from "../../records/ink/constants";
import { compareInkSiblings, orderKeyBetween, spreadOrderKeys } from "../../records/ink/order-keys";
import type { InkBookmark, InkSheet } from "../../records/ink/types";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";

export function orderedBookmarks(sheet: InkSheet): readonly InkBookmark[] {
  return Object.values(sheet.bookmarks ?? {}).sort(compareInkSiblings);
}

/** What is wrong with a name, as a sentence for the person, or null. */
export function checkBookmarkName(name: string): string | null {
  // Measured after trimming, and the planners store the trimmed name too, so spaces around it
  // neither count nor stay.
  const { length } = name.trim();
  if (length === 0) return "Give the bookmark a name";
  return length > INK_LIMITS.bookmarkNameLength ? `At most ${INK_LIMITS.bookmarkNameLength} characters` : null;
}

export function planAddBookmark(
  sheet: InkSheet,
  strokeIds: readonly string[],
  name: string,
  { allocate }: InkPlanIds,
): InkEditPlan {
  // Repeated ids and strokes that are not on the sheet drop out, and the request is refused only
  // if none remain.
  const marked = [...new Set(strokeIds)].filter((id) => Object.hasOwn(sheet.strokes, id));
  if (marked.length === 0) return rejected("Select handwriting to bookmark");
  const fault = checkBookmarkName(name);
  if (fault) return rejected(fault);
  const bookmarks = orderedBookmarks(sheet);
  if (bookmarks.length >= INK_LIMITS.bookmarks)
    return rejected(`A note holds at most ${INK_LIMITS.bookmarks} bookmarks`);
  const key = orderKeyBetween(bookmarks.at(-1)?.orderKey, null);
  // With three bookmarks and no room after the last, four keys are made: the first three go to the
  // existing ones in their sequence, the fourth to the new one.
  const keys = key === null ? spreadOrderKeys(bookmarks.length + 1) : null;
  const add = {
    kind: "addBookmark",
    id: allocate(),
    name: name.trim(),
    orderKey: key ?? keys!.at(-1)!,
    strokeIds: marked,
  } as const;
  // The new keys come before the add, since the key of the added bookmark belongs to the new
  // series and not to the old one.
  return planned(keys ? [{ kind: "orderBookmarks", orderKeys: keysFor(bookmarks, keys) }, add] : [add]);
}

export function planRenameBookmark(sheet: InkSheet, id: string, name: string): InkEditPlan {
  const bookmark = sheet.bookmarks?.[id];
  if (!bookmark) return rejected("That bookmark no longer exists");
  const fault = checkBookmarkName(name);
  if (fault) return rejected(fault);
  return planned(name.trim() === bookmark.name ? [] : [{ kind: "renameBookmark", id, name: name.trim() }]);
}

/** Moves a bookmark so many places down the list, or up. */
export function planMoveBookmark(sheet: InkSheet, bookmarkId: string, offset: number): InkEditPlan {
  const bookmarks = orderedBookmarks(sheet);
  const from = bookmarks.findIndex(({ id }) => id === bookmarkId);
  if (from < 0) return rejected("That bookmark no longer exists");
  // Overshooting stops at the ends: in a list of four, moving index 1 by 5 lands on 3.
  const to = clamp(from + offset, 0, bookmarks.length - 1);
  if (to === from) return planned([]);
  const others = bookmarks.filter(({ id }) => id !== bookmarkId);
  // The neighbours are read from the list without the moved bookmark, so `to` is its final index.
  // At either end one neighbour is undefined, which leaves that side open.
  const key = orderKeyBetween(others[to - 1]?.orderKey, others[to]?.orderKey);
  if (key !== null) return planned([{ kind: "orderBookmarks", orderKeys: { [bookmarkId]: key } }]);
  const order = [...others.slice(0, to), bookmarks[from]!, ...others.slice(to)];
  return planned([{ kind: "orderBookmarks", orderKeys: keysFor(order, spreadOrderKeys(order.length)) }]);
}

/**
 * Pairs by position, so there must be at least as many keys as bookmarks. A surplus key at the end
 * is ignored, which adding a bookmark relies on.
 */
function keysFor(bookmarks: readonly InkBookmark[], keys: readonly string[]): Readonly<Record<string, string>> {
  return Object.fromEntries(bookmarks.map(({ id }, at) => [id, keys[at]!]));
}
