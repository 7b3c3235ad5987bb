import { assetOpenRoute } from "../../shared/asset-viewer-registry/built-in";
import type { PageRequest } from "./workspace-renderer/records/layout";

/** The page that shows a file of the vault; null for files that the application can't show. */
export function assetPageRoute(path: string): PageRequest | null {
  const route = assetOpenRoute(path);
  if (!route) return null;
  return route === "pdf" ? { pageId: "pdf", params: { pdfPath: path } } : { pageId: "file-preview", params: { path } };
}
