import type { PageParams } from "./layout";

/** The parameter that names the item a page shows. */
const ITEM_PARAMS: Readonly<Record<string, string>> = {
  notes: "noteId",
  tasks: "taskId",
  canvases: "canvasId",
  "saved-views": "savedViewId",
  drawing: "drawingId",
  ink: "inkId",
  pdf: "pdfPath",
  "file-preview": "path",
};

/**
 * What tells two panes of one page apart: the item they show. `null` for pages that show no single item; those
 * never count as already open.
 */
export function workspaceItemIdentity(pageId: string, params: unknown): string | null {
  const key = Object.hasOwn(ITEM_PARAMS, pageId) ? ITEM_PARAMS[pageId] : undefined;
  if (!key || typeof params !== "object" || params === null) return null;
  const { [key]: item, pluginViewerId } = params as PageParams;
  if (item === undefined || item === null || item === "") return null;
  return pageId === "file-preview" ? `${item}\n${pluginViewerId || "built-in"}` : String(item);
}

/** The params of a page whose item has another name now; themselves when it hasn't. */
export function renamedItem(pageId: string, params: PageParams, rename: (item: string) => string): PageParams {
  const key = Object.hasOwn(ITEM_PARAMS, pageId) ? ITEM_PARAMS[pageId] : undefined;
  const item = key && params[key];
  if (!key || typeof item !== "string") return params;
  const renamed = rename(item);
  return renamed === item ? params : { ...params, [key]: renamed };
}

/** The item a tab shows, for what is done with items. */
export interface TabItem {
  readonly id: string;
  readonly pageId: string;
  readonly params: PageParams;
}

/** Saved views are no items of their own here: they are settings of a search. */
export function tabItemOf(pageId: string, params: PageParams | null): TabItem | null {
  const key = pageId === "saved-views" || !Object.hasOwn(ITEM_PARAMS, pageId) ? undefined : ITEM_PARAMS[pageId];
  const id = key && params?.[key];
  return key && typeof id === "string" && id ? { id, pageId, params: { [key]: id } } : null;
}
