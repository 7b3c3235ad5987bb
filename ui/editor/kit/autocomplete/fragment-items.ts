/*
 * Splits what is typed for a link into a note and a part of it, and narrows the parts on offer to
 * those that fit. The parsed `scope` and `blockQuery` are what the filter takes. Bookmarks from
 * handwriting are brought into a shape that goes through the same filter as headings and blocks.
 */
import { compareText } from "../../../../shared/json/values";
import { type BlockPickerItem, normalizeSearchText } from "../block-links/block-picker-items";
import type { LinkVault } from "../block-links/link-vault";
import type { LinkCandidate } from "../contracts/link-policy";

/** The name of a note with the beginning of a heading or a block of it. */
export interface FragmentQuery {
  readonly noteQuery: string;
  readonly blockQuery: string;
  readonly scope: "headings" | "blocks";
}

export interface InkBookmarkItem {
  readonly noteId: string;
  readonly label: string;
  readonly kindLabel: string;
  readonly context: string;
  readonly inkBookmark: { readonly id: string; readonly name: string };
  readonly block?: undefined;
  readonly searchText?: undefined;
  readonly noteTitle?: undefined;
}

/**
 * Each side declares the other's fields as undefined, so code can read `block` or `inkBookmark`
 * without telling the kinds apart first.
 */
export type FragmentItem = (BlockPickerItem & { readonly inkBookmark?: undefined }) | InkBookmarkItem;

/** "Plan#aims" asks for headings, "Plan^text" and "Plan#^text" for blocks. */
export function parseFragmentQuery(query: string): FragmentQuery | null {
  // The first mark counts. Without one `at` is -1, which leaves the note's name empty and ends in
  // null.
  const at = query.search(/[#^]/);
  const noteQuery = query.slice(0, Math.max(at, 0)).trim();
  if (noteQuery === "") return null;
  const rest = query.slice(at + 1);
  const isBlock = query[at] === "^" || rest.startsWith("^");
  // For "Plan#^text" the rest is "^text" and loses its sign; for "Plan^text" it is "text" already.
  const blockQuery = query[at] === "#" && isBlock ? rest.slice(1) : rest;
  return { noteQuery, blockQuery: blockQuery.trim(), scope: isBlock ? "blocks" : "headings" };
}

export function filterFragmentItems(
  items: readonly FragmentItem[],
  query: string,
  scope: FragmentQuery["scope"] = "blocks",
): FragmentItem[] {
  const terms = normalizeSearchText(query).split(" ").filter(Boolean);
  return items.filter((item) => {
    // Bookmarks have no block, so they drop out here as well.
    if (scope === "headings" && item.block?.kind !== "heading") return false;
    const text = item.searchText ?? searchTextOf(item);
    // The words may stand in any order. An empty query has none, and keeps all items of the scope.
    return terms.every((term) => text.includes(term));
  });
}

function searchTextOf({ noteTitle, label, context, kindLabel, block }: FragmentItem): string {
  return normalizeSearchText([noteTitle, label, context, kindLabel, block?.text].filter(Boolean).join(" "));
}

/** The bookmarks in the handwriting of a note. */
export async function inkBookmarkItems(
  note: Pick<LinkCandidate, "id">,
  vault: Pick<LinkVault, "readInk"> | null,
): Promise<InkBookmarkItem[]> {
  const noteId = note.id;
  const ink = noteId ? await vault?.readInk?.(noteId) : null;
  if (!noteId || ink?.status !== "ready") return [];
  const bookmarks = Object.values(ink.sheet?.bookmarks ?? {});
  // `Object.values` made a new array, so sorting leaves the sheet alone. The id settles equal
  // order keys.
  bookmarks.sort((a, b) => compareText(a.orderKey, b.orderKey) || compareText(a.id, b.id));
  return bookmarks.map(({ id, name }) => ({
    noteId,
    label: name,
    kindLabel: "Bookmark",
    context: "Handwriting",
    inkBookmark: { id, name },
  }));
}
