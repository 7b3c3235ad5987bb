import type { ComponentType } from "react";
import { ArrowPreviewLayer } from "../arrows/arrow-preview-line";
import { ReconnectLayer } from "../card-editors/reconnect-layer";
import { ConnectionsDialogLayer } from "../connections/connections-dialog";
import { DerivedConnectionsLayer } from "../connections/derived-connections-overlay";
import type { CanvasLayerProps } from "../contracts/editor";
import { BlockDropLayer } from "../drops/block-drop-layer";
import { CanvasFinder } from "../finder/canvas-finder";
import { FinderHighlights } from "../finder/finder-highlights";
import { CanvasMinimap } from "../menus/canvas-minimap";
import { CanvasMenus, CanvasPalettes } from "../menus/canvas-palettes";
import { PlacementLayer } from "../menus/placement-layer";
import { SelectionLayer } from "../menus/selection-layer";
import { FannedPileLayer } from "../piles/fanned-pile";
import { EmptyBoard } from "./empty-board";

/** What is drawn over the board: palettes, panels, menus, previews. */
export const BOARD_LAYERS: readonly ComponentType<CanvasLayerProps>[] = [
  EmptyBoard,
  DerivedConnectionsLayer,
  ArrowPreviewLayer,
  FinderHighlights,
  FannedPileLayer,
  PlacementLayer,
  CanvasMinimap,
  CanvasPalettes,
  SelectionLayer,
  CanvasMenus,
  CanvasFinder,
  ConnectionsDialogLayer,
  ReconnectLayer,
  BlockDropLayer,
];
