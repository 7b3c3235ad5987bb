/*
 * Draws the buttons for zooming, with the present zoom between them as a percentage. The zoom is
 * read from a store that the component subscribes to, and changes are handed to the parent, which
 * has to bring them into that store.
 */
import { useSyncExternalStore } from "react";
import type { MindmapViewport } from "../contracts/view-state";
import { keepToItself } from "./events";
import { MindmapToolbarIcon } from "./icons";
import "./toolbars.css";

export interface ZoomControlsProps {
  /**
   * `subscribe` is handed to React by itself, so it must work without its object as `this`.
   */
  readonly viewport: { readonly get: () => MindmapViewport; readonly subscribe: (listener: () => void) => () => void };
  /**
   * Takes a factor for the present zoom, not the zoom to reach: at 80% the middle button sends 100
   * / 80 = 1.25, which leads to 100%.
   */
  readonly onZoom: (factor: number) => void;
  readonly onFit: () => void;
}

/**
 * Zooming out uses the inverse, 0.8, so one step in and one step out cancel each other.
 */
const STEP = 1.25;

/** How large the map is drawn. */
export function ZoomControls({ viewport, onZoom, onFit }: ZoomControlsProps) {
  // The snapshot is the rounded number and not the viewport, so moving the map, or a change too
  // small to show, doesn't render the controls again.
  const percent = useSyncExternalStore(viewport.subscribe, () => Math.round(viewport.get().zoom * 100));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look.
    <div
      className="canvas-mindmap-view-toolbar canvas-mindmap-zoom nodrag"
      role="group"
      aria-label="Zoom"
      onPointerDown={keepToItself}
      onDoubleClick={keepToItself}
    >
      <button
        type="button"
        aria-label="Zoom out"
        data-tooltip="Zoom out"
        data-tooltip-keys="-"
        onClick={() => onZoom(1 / STEP)}
      >
        <MindmapToolbarIcon name="zoomOut" />
      </button>
      <button
        type="button"
        className="canvas-mindmap-zoom-level"
        aria-label={`Zoom ${percent}%. Show at full size`}
        data-tooltip="Full size"
        onClick={() => onZoom(100 / percent)}
      >
        {percent}%
      </button>
      <button
        type="button"
        aria-label="Zoom in"
        data-tooltip="Zoom in"
        data-tooltip-keys="+"
        onClick={() => onZoom(STEP)}
      >
        <MindmapToolbarIcon name="zoomIn" />
      </button>
      <button
        type="button"
        aria-label="Show the whole map"
        data-tooltip="Show the whole map"
        data-tooltip-keys="Shift+1"
        onClick={onFit}
      >
        <MindmapToolbarIcon name="fit" />
      </button>
    </div>
  );
}
