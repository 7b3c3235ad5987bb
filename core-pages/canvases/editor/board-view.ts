/*
 * Holds the state of a board's view outside of any component: `set` lays a patch over the current
 * view and then tells the subscribers, who fetch the new one by `get`.
 */
import { DEFAULT_VIEWPORT } from "../../../ui/records/canvas/constants";
import type { CanvasBoardView, CanvasBoardViewStore } from "../contracts/view";

const AT_FIRST: CanvasBoardView = {
  status: "loading",
  problem: "",
  tool: "select",
  selectionMode: false,
  viewport: DEFAULT_VIEWPORT,
  canUndo: false,
  canRedo: false,
  showLinkConnections: false,
  linkConnections: "ready",
  snapToGrid: false,
  draggedId: null,
  frameDrop: null,
  hoverTargetId: null,
  arrowPreview: null,
  activeEndpoint: null,
  marquee: null,
  editingId: null,
  fannedPileId: null,
  connectionsOf: null,
  isFinderOpen: false,
  menu: null,
  highlightedIds: [],
  blockDropPreview: null,
};

export function createBoardView(): CanvasBoardViewStore {
  let view = AT_FIRST;
  const listeners = new Set<() => void>();
  return {
    get: () => view,
    set(patch) {
      const names = Object.keys(patch) as (keyof CanvasBoardView)[];
      // Compares by identity, so a new array with the same contents still counts as a change.
      if (names.every((name) => Object.is(view[name], patch[name]))) return;
      view = { ...view, ...patch };
      // Goes through a copy, since a listener may subscribe or leave while it is being told.
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
