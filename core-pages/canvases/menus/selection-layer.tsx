/*
 * Shows a palette over the board while two or more nodes are selected and nothing is being dragged
 * or marked out. SelectionLayer picks the selected nodes and decides whether to show it; Palette
 * works out where it stands and ties its buttons to the editor. The selected list keeps its
 * identity while the selection is unchanged, and the memos in Palette rest on that.
 */
import { useMemo } from "react";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import { ARRANGE_REASONS, type ArrangeMenuEntry } from "../arrange/arrange-commands";
import { arrangeCanvasSelection } from "../arrange/arrange-selection";
import { useBoardNodes, useBoardView } from "../board/use-board";
import type { CanvasEditorInternals, CanvasLayerProps, CanvasNodeList } from "../contracts/editor";
import { flowNodesBounds } from "../editor/node-forms";
import { selectedNodes } from "../editor/node-index";
import { pileBlockedReason } from "../piles/pile-actions";
import { CanvasSelectionPalette } from "./selection-palette";

/** Stays in sight when the selection reaches beyond the board. */
const MARGIN = 56;

/** The palette above several selected nodes. */
export function SelectionLayer({ editor }: CanvasLayerProps) {
  // One reader for each mounted layer, since it remembers its last answer between calls.
  const readSelected = useMemo(selectionReader, []);
  const selected = useBoardNodes(editor, readSelected);
  const isBusy = useBoardView(
    editor,
    ({ status, draggedId, marquee }) => status !== "ready" || draggedId !== null || marquee !== null,
  );
  if (selected.length < 2 || isBusy || selected.some((node) => node.dragging)) return null;
  return <Palette editor={editor} selected={selected} />;
}

function Palette({ editor, selected }: CanvasLayerProps & { readonly selected: CanvasNodeList }) {
  const viewport = useBoardView(editor, (view) => view.viewport);
  const ids = useMemo(() => selected.map(({ id }) => id), [selected]);
  const pileReason = useMemo(() => pileBlockedReason(editor.canvasNodes(), ids), [editor, ids]);
  const bounds = useMemo(() => flowNodesBounds(selected), [selected]);
  if (!bounds) return null;
  // The middle of the upper edge, in pixels: x 100 and width 300 at zoom 0.5 with an offset of 20
  // give 250 * 0.5 + 20 = 145.
  const { x, y } = withinBoard(editor, {
    x: (bounds.x + bounds.width / 2) * viewport.zoom + viewport.x,
    y: bounds.y * viewport.zoom + viewport.y,
  });
  return (
    <CanvasSelectionPalette
      selection={{ ids, screenX: x, screenY: y }}
      locked={selected.every((node) => isCanvasNodeLocked(node.data))}
      pileBlockedReason={pileReason}
      onFit={() => editor.fitNodes(ids)}
      onFrame={() => editor.frameCanvasSelection()}
      onArrange={(command) => void editor.arrangeCanvasSelection(command)}
      onPile={() => editor.pileCanvasSelection()}
      onToggleLock={(locked) => editor.onToggleLock(locked)}
      onExport={(format) => void editor.exportCanvasCards(ids, format)}
      getBlockedReason={(entry) => blockedReason(editor, entry)}
    />
  );
}

function blockedReason(editor: CanvasEditorInternals, { command }: ArrangeMenuEntry): string | null {
  // Reads the nodes and the selection at the time of asking, not those of the last render.
  const plan = arrangeCanvasSelection(editor.canvasNodes(), editor.selectedIds(), command);
  return plan.status === "blocked" ? ARRANGE_REASONS[plan.reason] : null;
}

function withinBoard(editor: CanvasEditorInternals, { x, y }: CanvasPoint): CanvasPoint {
  const board = editor.element();
  if (!board) return { x, y };
  // The lower bound is applied last and wins on a board too small for both. At width 1000 and
  // margin 112, 40 becomes 112 and 950 becomes 888; at width 200 every value becomes 112.
  const inside = (value: number, length: number, margin: number) =>
    Math.round(Math.max(margin, Math.min(value, length - margin)));
  return { x: inside(x, board.clientWidth, 2 * MARGIN), y: inside(y, board.clientHeight, MARGIN) };
}

/** Gives the last answer again while the same nodes are selected. */
function selectionReader(): (nodes: CanvasNodeList) => CanvasNodeList {
  let last: CanvasNodeList = [];
  return (nodes) => {
    const selected = selectedNodes(nodes);
    // Nodes are compared by identity, so a changed node object gives a new list even if its id is
    // the same. The length is needed as well: a selection that lost its last node would match the
    // old one at each index.
    if (selected.length !== last.length || selected.some((node, index) => node !== last[index])) last = selected;
    return last;
  };
}
