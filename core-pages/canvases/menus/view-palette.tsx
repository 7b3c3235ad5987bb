/*
 * Draws the toolbar for undo and redo, steps through earlier viewports, zoom, and the switches for
 * links and grid. It holds no state of its own: values come in through the props, presses go out
 * through the callbacks, and the owner has to pass new values for the buttons to change. Buttons
 * that can't act are disabled through PaletteButton, which swallows their presses but leaves them
 * focusable.
 */
import { Grid2x2, Redo2, Scan, Waypoints } from "lucide";
import type { MouseEvent, Ref } from "react";
import { MAX_ZOOM, MIN_ZOOM } from "../board/board-keys";
import { useToolbarKeys } from "../palettes/toolbar-keys";
import { PaletteButton } from "./palette-button";

export interface CanvasViewPaletteProps {
  /**
   * A factor, with 1 for 100%.
   */
  readonly zoom: number;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly onUndo: () => void;
  readonly onRedo: () => void;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly onGoBack: () => void;
  readonly onGoForward: () => void;
  readonly onZoomOut: () => void;
  readonly onResetZoom: () => void;
  readonly onZoomIn: () => void;
  readonly onFit: () => void;
  readonly showConnections: boolean;
  /**
   * Marks the button as busy for screen readers; it can still be pressed.
   */
  readonly connectionsLoading: boolean;
  /**
   * Changes the tooltip alone, so the spoken label stays the same.
   */
  readonly connectionsTruncated: boolean;
  readonly onToggleConnections: () => void;
  readonly snapToGrid: boolean;
  readonly onToggleSnapToGrid: () => void;
  /**
   * Gets the click event, so the owner can reach the pressed button through it.
   */
  readonly onOpenFileMenu: (event: MouseEvent<HTMLButtonElement>) => void;
  /**
   * Passed through useToolbarKeys, because the row takes a single ref and the hook needs the
   * element too.
   */
  readonly paletteRef?: Ref<HTMLDivElement>;
}

/** Undo, the way back through the view, zoom, and what the board shows. */
export function CanvasViewPalette(props: CanvasViewPaletteProps) {
  const { zoom, showConnections, snapToGrid } = props;
  const toolbar = useToolbarKeys(props.paletteRef);
  // Rounded for display: 0.6667 reads 67%. The zoom buttons compare the exact factor with the
  // limits, so the shown number doesn't decide when they are disabled.
  const percent = `${Math.round(zoom * 100)}%`;
  // Names what a press would do, so it reads "Hide" while the links are shown.
  const connections = `${showConnections ? "Hide" : "Show"} links between notes`;
  // Redo has two shortcuts, separated by a space: both are announced to screen readers, and the
  // tooltip shows the first. The zoom limits are compared with <= and >=, so a zoom beyond a limit
  // disables its button as well. The three zoom buttons carry the current percentage in their
  // labels, since a screen reader reads the label in place of the text inside.
  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="Canvas view controls"
      className="kit-raised canvas-floating-palette canvas-view-palette nodrag nowheel"
    >
      <PaletteButton
        label="Undo Canvas change"
        shortcut="Mod+Z"
        icon="undo"
        disabled={!props.canUndo}
        onClick={props.onUndo}
      />
      <PaletteButton
        label="Redo Canvas change"
        shortcut="Mod+Shift+Z Mod+Y"
        icon={Redo2}
        className="canvas-view-redo"
        disabled={!props.canRedo}
        onClick={props.onRedo}
      />
      <PaletteButton
        label="Previous viewport"
        shortcut="Mod+["
        icon="arrow-left"
        disabled={!props.canGoBack}
        onClick={props.onGoBack}
      />
      <PaletteButton
        label="Next viewport"
        shortcut="Mod+]"
        icon="arrow-right"
        disabled={!props.canGoForward}
        onClick={props.onGoForward}
      />
      <span className="canvas-palette-divider" aria-hidden="true" />
      <PaletteButton
        label={`Zoom out (currently ${percent})`}
        tooltip="Zoom out"
        disabled={zoom <= MIN_ZOOM}
        onClick={props.onZoomOut}
      >
        −
      </PaletteButton>
      <PaletteButton
        label={`Reset zoom to 100% (currently ${percent})`}
        tooltip="Reset zoom to 100%"
        className="canvas-view-zoom"
        onClick={props.onResetZoom}
      >
        {percent}
      </PaletteButton>
      <PaletteButton
        label={`Zoom in (currently ${percent})`}
        tooltip="Zoom in"
        disabled={zoom >= MAX_ZOOM}
        onClick={props.onZoomIn}
      >
        +
      </PaletteButton>
      <PaletteButton label="Fit canvas" icon={Scan} className="canvas-view-fit" onClick={props.onFit} />
      <span className="canvas-palette-divider" aria-hidden="true" />
      <PaletteButton
        label={connections}
        tooltip={props.connectionsTruncated ? `${connections} (display limit reached)` : connections}
        icon={Waypoints}
        className="canvas-view-connections"
        pressed={showConnections}
        busy={props.connectionsLoading}
        onClick={props.onToggleConnections}
      />
      <PaletteButton
        label="Snap to grid"
        tooltip={`Turn ${snapToGrid ? "off" : "on"} snap to grid`}
        icon={Grid2x2}
        className="canvas-view-snap"
        pressed={snapToGrid}
        onClick={props.onToggleSnapToGrid}
      />
      <PaletteButton label="More actions" icon="more" className="canvas-view-more" onClick={props.onOpenFileMenu} />
    </div>
  );
}
