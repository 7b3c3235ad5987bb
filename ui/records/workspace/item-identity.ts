import { CORE_PAGES, corePageOf, type PageId } from "./core-pages";
import type { PageParams } from "./layout";

const itemOf = (pageId: string) => corePageOf(pageId)?.item;

/**
 * What tells two panes of one page apart: the item they show. `null` for pages that show no single item; those
 * never count as already open.
 */
export function workspaceItemIdentity(pageId: string, params: unknown): string | null {
  const key = itemOf(pageId)?.param;
  if (!key || typeof params !== "object" || params === null) return null;
  const { [key]: item, pluginViewerId } = params as PageParams;
  if (item === undefined || item === null || item === "") return null;
  return pageId === "file-preview" ? `${item}\n${pluginViewerId || "built-in"}` : String(item);
}

/** The params of a page whose item has another name now; themselves when it hasn't. */
export function renamedItem(pageId: string, params: PageParams, rename: (item: string) => string): PageParams {
  const key = itemOf(pageId)?.param;
  const item = key && params[key];
  if (!key || typeof item !== "string") return params;
  const renamed = rename(item);
  return renamed === item ? params : { ...params, [key]: renamed };
}

/** The item a tab shows, for what is done with items. */
export interface TabItem {
  readonly id: string;
  readonly pageId: PageId;
  readonly params: PageParams;
}

/** Saved views are no items of their own here: they are settings of a search. */
export function tabItemOf(pageId: PageId, params: PageParams | null): TabItem | null {
  const item = itemOf(pageId);
  const id = item && params?.[item.param];
  return item && item.kind !== "view" && typeof id === "string" && id
    ? { id, pageId, params: { [item.param]: id } }
    : null;
}

/** The types of notes that have a page of their own, which a build may lack. */
export const PAGES_OF_TYPES: ReadonlyMap<string, { readonly pageId: PageId; readonly param: string }> = new Map(
  CORE_PAGES.flatMap(({ id: pageId, item }) =>
    item?.noteType ? [[item.noteType, { pageId, param: item.param }] as const] : [],
  ),
);

/** The file that a page is to show, where it is named by its path. */
export function shownPath(pageId: string, params: PageParams): string | null {
  const item = itemOf(pageId);
  const path = item?.kind === "path" ? params[item.param] : null;
  return typeof path === "string" && path !== "" ? path : null;
}
