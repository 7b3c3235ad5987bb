/*
 * Builds the two palette buttons that node types share; a press hands the node's id to a callback
 * from its data.
 */
import type { CanvasNodeData } from "../contracts/node-data";
import type { PaletteButton } from "../contracts/palette";
import { Icon } from "../palettes/icon";

/** Begins the palette of most nodes. */
export function fitAction({ canvasNodeId, onFitNode }: CanvasNodeData): PaletteButton {
  return {
    key: "fit",
    title: "Centre and fit",
    icon: <Icon name="maximize" />,
    onClick: () => onFitNode(canvasNodeId),
  };
}

/** Ends it. */
export function removeAction({ canvasNodeId, onRemoveFromCanvas }: CanvasNodeData): PaletteButton {
  return {
    key: "remove",
    title: "Remove from canvas",
    icon: <Icon name="close" />,
    // Nothing is removed here: the owner of the callback decides what follows.
    onClick: () => onRemoveFromCanvas(canvasNodeId),
  };
}
