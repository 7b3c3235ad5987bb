import { splitPath } from "../../../shared/fs/paths";
import { corePageOf, type PageId, storedPageId } from "./core-pages";

import { renamedItem, shownPath } from "./item-identity";
import type { PageParams } from "./layout";
import { type PathMove, rewriteParamPaths } from "./navigation-paths";

/** Something the user opened. The list holds one entry for each key, newest first. */
export interface RecentItem {
  /** Made of the page and the item alone, so that two places in one note are one entry. */
  readonly key: string;
  readonly pageId: PageId;
  readonly params: PageParams;
  readonly type: string;
  readonly title: string;
  /** The item's folder; empty at the top of the vault. */
  readonly subdir: string;
  readonly filename: string;
  /** Milliseconds since the epoch. */
  readonly openedAt: number;
}

/** What is kept of a visit's parameters; `null` for pages that the list leaves out. */
export function recentItemParams(pageId: string, params: PageParams): PageParams | null {
  const item = corePageOf(pageId)?.item;
  if (!item?.isRemembered) return null;
  const named = [item.param, item.formerParam].flatMap((name) => (name ? [params[name]] : []));
  const value = named.find((id) => id !== undefined && id !== null && id !== "");
  return value === undefined ? null : { [item.param]: String(value) };
}

export function recentItemKey(pageId: string, params: PageParams): string {
  const item = recentItemParams(pageId, params);
  return item ? `${pageId}:${Object.values(item)[0]}` : "";
}

/** Reads one stored entry; `null` when it doesn't say what was opened. */
export function normalizeRecentItem(value: unknown): RecentItem | null {
  if (typeof value !== "object" || value === null) return null;
  const stored = value as Partial<Record<keyof RecentItem, unknown>>;
  const text = (field: unknown, fallback = "") => (typeof field === "string" ? field : fallback);
  const pageId = text(stored.pageId);
  const isObject = typeof stored.params === "object" && stored.params !== null && !Array.isArray(stored.params);
  const params = isObject ? { ...(stored.params as PageParams) } : {};
  const key = text(stored.key) || recentItemKey(pageId, params);
  if (!pageId || !key) return null;
  return {
    key,
    pageId: storedPageId(pageId),
    params,
    type: text(stored.type, "note"),
    title: text(stored.title),
    subdir: text(stored.subdir),
    filename: text(stored.filename),
    openedAt: Number.isFinite(stored.openedAt) ? (stored.openedAt as number) : 0,
  };
}

/** Lets the entries of files follow their moves. */
export function moveRecentItems(items: readonly RecentItem[], moves: readonly PathMove[]): readonly RecentItem[] {
  return followItems(items, (item) => moveRecentItem(item, moves));
}

/** Lets the entries of files follow them to their new keys. */
export function renameRecentItems(
  items: readonly RecentItem[],
  keys: ReadonlyMap<string, string>,
): readonly RecentItem[] {
  return followItems(items, (item) => {
    const params = renamedItem(item.pageId, item.params, (key) => keys.get(key) ?? key);
    return params === item.params ? item : { ...item, params, key: recentItemKey(item.pageId, params) };
  });
}

/** Two entries that become one stand where the first stood. */
function followItems(items: readonly RecentItem[], follow: (item: RecentItem) => RecentItem): readonly RecentItem[] {
  let changed = false;
  const byKey = new Map<string, RecentItem>();
  for (const item of items) {
    const next = follow(item);
    if (next !== item) changed = true;
    byKey.set(next.key, next);
  }
  return changed ? [...byKey.values()] : items;
}

function moveRecentItem(item: RecentItem, moves: readonly PathMove[]): RecentItem {
  const params = rewriteParamPaths(item.pageId, item.params, moves);
  const moved = shownPath(item.pageId, params);
  if (params === item.params || moved === null) return item;
  return { ...item, params, key: recentItemKey(item.pageId, params), ...splitPath(moved) };
}
