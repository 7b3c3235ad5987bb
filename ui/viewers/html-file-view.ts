import { renderHtmlView } from "../editor/surfaces/html-view";
import type { PreviewRenderer } from "./preview-renderer";

/** An HTML file of the vault, run in a frame of its own. */
export const renderHtmlFileView: PreviewRenderer = (element, { path, page, readBytes }) =>
  renderHtmlView(element, {
    path,
    workspaceKind: page.workspaceKind,
    workspaceKey: page.workspaceKey,
    readBytes: () => readBytes(),
    folderAccess: page.folderAccess,
    onReload: page.reload,
  });
