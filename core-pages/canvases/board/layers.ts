import type { ComponentType } from "react";
import type { CanvasLayerProps } from "../contracts/editor";

/** What is drawn over the board: palettes, panels, menus, previews. */
export const BOARD_LAYERS: readonly ComponentType<CanvasLayerProps>[] = [];
