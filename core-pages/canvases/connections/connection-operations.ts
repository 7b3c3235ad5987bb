/*
 * Adds cards for chosen notes in a grid beside the card whose connections are open. Targets are
 * compared by key, so those already on the board and repeated ones are left out before the number
 * is capped. The grid's start and its number of columns come from the view at that moment, and the
 * new cards are added together, selected and fitted into view.
 */
import { defaultSizeForType, ITEM_CARD_NODE } from "../../../ui/records/canvas/constants";
import { makeItemCardNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import { canvasTargetKey, type ItemTarget } from "../../../ui/records/item-card/targets";
import type { CanvasEditorInternals, ConnectionOperations } from "../contracts/editor";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { MAX_ADDED_CONNECTED_NOTES } from "./constants";

const GAP_TO_SUBJECT = 32;
const GAP = 24;
const MAX_COLUMNS = 3;
const UNKNOWN_BOARD_WIDTH = 840;

export function connectionOperations(editor: CanvasEditorInternals): ConnectionOperations {
  return {
    addConnectedNotes(targets) {
      const present = new Set(editor.nodes().map(({ data }) => canvasTargetKey(targetOf(data.props["target"]))));
      const wanted = new Map(targets.map((target) => [canvasTargetKey(target), target]));
      // The filter runs before the cap, so notes that are already present use up none of the
      // places. An empty key stands for no target.
      const added = [...wanted]
        .filter(([key]) => key !== "" && !present.has(key))
        .slice(0, MAX_ADDED_CONNECTED_NOTES)
        .map(([, target]) => target);
      if (added.length === 0) return;
      const places = gridPlaces(added.length, anchorOf(editor), columnsOf(editor));
      editor.addNodes(
        added.map((target, index) => makeItemCardNode(target, places[index])),
        { select: true, fit: true },
      );
    },
  };
}

/** Beside the card whose connections are shown. */
function anchorOf(editor: CanvasEditorInternals): CanvasPoint {
  // Without such a card on the board, the grid starts at the editor's insertion point.
  const subject = editor.node(editor.view.get().connectionsOf ?? "");
  if (!subject) return editor.insertionPoint();
  const { x, y, width } = flowNodeToCanvasNode(subject);
  return { x: x + width + GAP_TO_SUBJECT, y };
}

/** As many as are in view side by side. */
function columnsOf(editor: CanvasEditorInternals): number {
  const { width } = defaultSizeForType(ITEM_CARD_NODE);
  const zoom = editor.view.get().viewport.zoom || 1;
  // Turns screen pixels into board units: 840 pixels at zoom 0.5 show 1680 units.
  const available = (editor.element()?.clientWidth || UNKNOWN_BOARD_WIDTH) / Math.max(0.001, zoom);
  // One gap is added because the last column needs none after it. For 1680 units and cards 300
  // wide, 1704 / 324 gives 5, which the maximum cuts to 3.
  return Math.min(MAX_COLUMNS, Math.max(1, Math.floor((available + GAP) / (width + GAP))));
}

/**
 * Fills row by row: with 3 columns, index 4 lands in the second column of the second row.
 */
function gridPlaces(count: number, anchor: CanvasPoint, columns: number): CanvasPoint[] {
  const { width, height } = defaultSizeForType(ITEM_CARD_NODE);
  return Array.from({ length: count }, (_, index) => ({
    x: anchor.x + (index % columns) * (width + GAP),
    y: anchor.y + Math.floor(index / columns) * (height + GAP),
  }));
}

function targetOf(value: unknown): ItemTarget | null {
  return (value as ItemTarget | undefined) ?? null;
}
