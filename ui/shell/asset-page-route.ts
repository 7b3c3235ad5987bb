import { assetOpenRoute } from "../../shared/asset-viewer-registry/built-in";
import type { PageRequest } from "../records/workspace/layout";
import { hasPage } from "../records/workspace/workspace-state";
import { sidecarKindOf } from "../vault/fs/classification";
import { isNotePath } from "../vault/index/path-rules";

/**
 * The page that shows a file of the vault; null for notes. The preview page also takes files that no viewer claims:
 * many are plain text, and of the others it says what can be done with them.
 */
export function assetPageRoute(path: string): PageRequest | null {
  if (isNotePath(path)) return null;
  // Those that no note stands for yet.
  const kind = sidecarKindOf(path);
  if (kind === "drawing") return { pageId: "drawing", params: { path } };
  if (kind === "canvas") return { pageId: "canvases", params: { path } };
  return assetOpenRoute(path) === "pdf"
    ? { pageId: "pdf", params: { pdfPath: path } }
    : { pageId: "file-preview", params: { path } };
}

/** The same, but only where this build holds the page. */
export function builtAssetPageRoute(path: string): PageRequest | null {
  const route = assetPageRoute(path);
  return route && hasPage(route.pageId) ? route : null;
}
