/*
 * Mounts the canvas page into a container and gives back the handle by which its host focuses and
 * destroys it. The params live outside the vault callback, so each run of it renders with the
 * latest ones. Every run also makes its own host element, React root and link handling, which its
 * own destroy takes down again.
 */
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { followLinks, type NotePlace } from "../../ui/editor/kit/interactions/follow-links";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountVaultPage } from "../../ui/shell/vault-page";
import { CanvasesPage, canvasParams } from "./canvases-page";
import "./canvases.css";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Canvas");
  let params = ctx.initialParams ?? {};
  // A vault that is opened later shows what was asked for last.
  const stopNavigating = ctx.onNavigate((next) => {
    // A navigation that names neither a canvas nor a path, such as one with node ids alone, leaves
    // the earlier params in place.
    const { canvasId, path } = canvasParams(next);
    if (canvasId || path) params = next;
  });
  // The board stays in view.
  const open = (id: string, place: NotePlace = {}) => ctx.openItemToRight?.({ kind: "meta", id, ...place });
  const mounted = mountVaultPage(container, "Canvas", (data) => {
    const stopFollowing = followLinks(container, {
      vault: data,
      openNote: open,
      openCanvas: (id) => open(id),
      openDrawing: (id) => open(id),
    });
    const host = document.createElement("div");
    host.className = "canvases-page";
    // It holds the keys until the board is there to take them.
    host.tabIndex = -1;
    container.replaceChildren(host);
    const root = createRoot(host);
    const { canvasId, nodeIds, path } = canvasParams(params);
    const initial = { initialCanvasId: canvasId, initialNodeIds: nodeIds, initialPath: path };
    root.render(createElement(CanvasesPage, { ctx, data, ...initial }));
    return {
      focus: () => (host.querySelector<HTMLElement>(".react-flow__node.selected, .canvas-board") ?? host).focus(),
      destroy() {
        stopFollowing();
        root.unmount();
      },
    };
  });
  return {
    ...mounted,
    // Stands after the spread so that it replaces the mounted page's own destroy, which it still
    // calls.
    destroy() {
      stopNavigating();
      mounted.destroy();
    },
  };
}
