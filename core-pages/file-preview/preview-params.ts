import type { PageParams } from "../../ui/records/workspace/layout";

/** What the page was asked to show. */
export interface FilePreviewParams {
  /** From the root of the vault. */
  readonly path: string;
  /** The viewer of a plug-in to show instead of a built-in one. */
  readonly pluginViewerId: string | null;
  /** "explicit" when the person named it, "default" when it is the one for such files. */
  readonly pluginViewerSelection: string;
  /** What that viewer published when it was last seen. */
  readonly pluginViewerState: unknown;
}

export function readPreviewParams(params: PageParams | undefined): FilePreviewParams {
  const { path, pluginViewerId, pluginViewerSelection, pluginViewerState } = params ?? {};
  return {
    path: normalizePreviewPath(path),
    pluginViewerId: typeof pluginViewerId === "string" && pluginViewerId ? pluginViewerId : null,
    pluginViewerSelection:
      typeof pluginViewerSelection === "string" && pluginViewerSelection ? pluginViewerSelection : "explicit",
    pluginViewerState: pluginViewerState ?? null,
  };
}

/** Links write paths in more than one way. */
export function normalizePreviewPath(path: unknown): string {
  return (typeof path === "string" ? path : "").replace(/^\/+/, "").replaceAll("\\", "/");
}
