import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams, PageRequest } from "../../records/workspace/layout";
import type { OpenTarget } from "../../records/workspace/page-context";
import { assetPageRoute } from "../asset-page-route";
import { itemIdOf } from "../page-navigation";
import { resolveOpenTarget } from "../workspace-renderer/open-targets";
import { workspaceVault } from "../workspace-vault";
import { type PanelItem, selectKeyOf } from "./panel-items";

/** A Markdown file that is no note yet can't be opened as it is. */
export function openTargetOf(item: PanelItem): OpenTarget | null {
  if (item.kind === "folder") return null;
  return item.kind === "asset" ? { kind: "asset", path: item.path } : { kind: "meta", id: item.meta.id };
}

/** The page that shows a file; null when this build has none. Every note can at least be read as text. */
export function pageOf(item: PanelItem, hasPage: (id: PageId) => boolean): PageRequest | null {
  const route = resolveOpenTarget({ vault: workspaceVault, assetRoute: assetPageRoute }, openTargetOf(item));
  if (route && hasPage(route.pageId)) return route;
  const isNote = item.kind === "note" || item.kind === "bare";
  return isNote && hasPage("notes") ? { pageId: "notes", params: { noteId: item.meta.id } } : null;
}

/** A picture needs no page: the image viewer shows it. */
export function isPicture(item: PanelItem): boolean {
  return item.kind === "asset" && assetOpenRoute(item.path) === "image";
}

/** The key of the file or Saved View that a pane shows. */
export function shownKeyOf(params: PageParams): string | null {
  const { savedViewId } = params;
  if (typeof savedViewId === "string") return `saved-view:${savedViewId}`;
  const id = itemIdOf(params);
  if (id !== null) return selectKeyOf(id);
  const file = params.pdfPath ?? params.path;
  return typeof file === "string" ? `raw:${file}` : null;
}
