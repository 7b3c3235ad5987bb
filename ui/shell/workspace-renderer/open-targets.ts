import { fileNameOf } from "../../../shared/fs/paths";
import type { PageId } from "../../records/workspace/core-pages";
import { PAGES_OF_TYPES, shownPath } from "../../records/workspace/item-identity";
import type { PageParams, PageRequest } from "../../records/workspace/layout";
import type { OpenTarget } from "../../records/workspace/page-context";
import type { ItemRecord, WorkspacePorts, WorkspaceVault } from "./ports";
import { findItem } from "./tab-look";

/** Where to show something, and what to call it. */
export interface OpenRoute extends PageRequest {
  readonly label: string;
}

/** A record by its id, also one that the quick lookup does not know yet. */
export function itemRecord(vault: WorkspaceVault | undefined, id: string): ItemRecord | null {
  return findItem(vault, id) ?? vault?.listFiles?.().find((meta) => meta.id === id) ?? null;
}

type RoutePorts = Pick<WorkspacePorts, "vault" | "assetRoute" | "pluginFileViewer">;

/** The page that shows an item or a file of the vault; `null` for files that no page can show. */
export function resolveOpenTarget(ports: RoutePorts, target: OpenTarget | null | undefined): OpenRoute | null {
  if (target?.kind === "asset") return assetRoute(ports, target.path, target.viewerId ?? null);
  if (target?.kind !== "meta" || !target.id) return null;
  const { id, lineNumber, bookmarkId } = target;
  const meta = itemRecord(ports.vault, id);
  const label = meta?.title || "Untitled";
  const own = PAGES_OF_TYPES.get(meta?.type ?? "");
  if (own) return { pageId: own.pageId, params: { [own.param]: id, ...(bookmarkId && { bookmarkId }) }, label };
  const params: PageParams = {
    noteId: id,
    ...(lineNumber !== undefined && lineNumber !== null && { lineNumber }),
    ...(target.highlightLine === true && { highlightLine: true }),
    ...(target.zoomLine === true && { zoomLine: true }),
  };
  return { pageId: "notes", params, label };
}

function assetRoute(ports: RoutePorts, path: string, viewerId: string | null): OpenRoute | null {
  const route = ports.assetRoute?.(path);
  if (!route) return null;
  const file = String(route.params.pdfPath ?? route.params.path ?? path);
  const label = fileNameOf(file) || file;
  const viewer = ports.pluginFileViewer?.(file, viewerId);
  return viewer ? { pageId: "file-preview", params: viewer, label } : { ...route, label };
}

/** Turns a request into the one that really shows the item: ink notes and files may have a page of their own. */
export function redirectRequest(ports: WorkspacePorts, pageId: PageId, params: PageParams): PageRequest {
  return routeToPluginFileViewer(ports, redirectInkNote(ports, { pageId, params }));
}

function redirectInkNote(ports: WorkspacePorts, request: PageRequest): PageRequest {
  const { noteId, bookmarkId } = request.params;
  if (request.pageId !== "notes" || typeof noteId !== "string") return request;
  if (findItem(ports.vault, noteId)?.type !== "ink") return request;
  return { pageId: "ink", params: { inkId: noteId, ...(bookmarkId ? { bookmarkId } : {}) } };
}

/** An annotation belongs to the built-in viewer, which alone knows it. */
function routeToPluginFileViewer(ports: WorkspacePorts, request: PageRequest): PageRequest {
  const { pageId, params } = request;
  const path = shownPath(pageId, params);
  if (path === null || params.annotationId) return request;
  const preferred = typeof params.pluginViewerId === "string" ? params.pluginViewerId : null;
  const viewer = ports.pluginFileViewer?.(path, preferred);
  return viewer ? { pageId: "file-preview", params: viewer } : request;
}
