import { assetOpenRoute } from "../../shared/asset-viewer-registry/built-in";
import type { PageRequest } from "./workspace-renderer/records/layout";
import { workspaceState } from "./workspace-renderer/records/workspace-state";

/** The page that shows a file of the vault; null for files that the application can't show. */
export function assetPageRoute(path: string): PageRequest | null {
  const route = assetOpenRoute(path);
  if (!route) return null;
  return route === "pdf" ? { pageId: "pdf", params: { pdfPath: path } } : { pageId: "file-preview", params: { path } };
}

/** The same, but only where this build holds the page. */
export function builtAssetPageRoute(path: string): PageRequest | null {
  const route = assetPageRoute(path);
  return route && workspaceState.pages.some(({ id }) => id === route.pageId) ? route : null;
}
