import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { mountVaultPage } from "../../ui/shell/vault-page";
import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { CanvasesPage, canvasParams } from "./canvases-page";
import "./canvases.css";

/** Surfaces in cards that leave their links to the page. */
const LINKING_SURFACES = ".ink-surface, .canvas-mindmap-surface";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Canvas");
  let params = ctx.initialParams ?? {};
  // A vault that is opened later shows what was asked for last.
  const stopNavigating = ctx.onNavigate((next) => {
    const { canvasId, path } = canvasParams(next);
    if (canvasId || path) params = next;
  });
  const openLink = (event: Event) => {
    const { noteId, bookmarkId } = (event as CustomEvent<{ noteId?: string; bookmarkId?: string } | null>).detail ?? {};
    if (!noteId || !(event.target instanceof Element) || !event.target.closest(LINKING_SURFACES)) return;
    ctx.openItemToRight?.({ kind: "meta", id: noteId, ...(bookmarkId && { bookmarkId }) });
  };
  container.addEventListener("wikilinkClick", openLink);
  const mounted = mountVaultPage(container, "Canvas", (data) => {
    const host = document.createElement("div");
    host.className = "canvases-page";
    // It holds the keys until the board is there to take them.
    host.tabIndex = -1;
    container.replaceChildren(host);
    const root = createRoot(host);
    const { canvasId, nodeId, path } = canvasParams(params);
    const initial = { initialCanvasId: canvasId, initialCanvasNodeId: nodeId, initialPath: path };
    root.render(createElement(CanvasesPage, { ctx, data, ...initial }));
    return {
      focus: () => (host.querySelector<HTMLElement>(".react-flow__node.selected, .canvas-board") ?? host).focus(),
      destroy: () => root.unmount(),
    };
  });
  return {
    ...mounted,
    destroy() {
      stopNavigating();
      container.removeEventListener("wikilinkClick", openLink);
      mounted.destroy();
    },
  };
}
