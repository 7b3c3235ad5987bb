import type { ComponentType } from "react";
import type { CanvasLayerProps } from "../contracts/editor";
import { CanvasFinder } from "../finder/canvas-finder";
import { FinderHighlights } from "../finder/finder-highlights";
import { CanvasMenus, CanvasPalettes } from "../menus/canvas-palettes";
import { PlacementLayer } from "../menus/placement-layer";
import { SelectionLayer } from "../menus/selection-layer";

/** What is drawn over the board: palettes, panels, menus, previews. */
export const BOARD_LAYERS: readonly ComponentType<CanvasLayerProps>[] = [
  FinderHighlights,
  PlacementLayer,
  CanvasPalettes,
  SelectionLayer,
  CanvasMenus,
  CanvasFinder,
];
