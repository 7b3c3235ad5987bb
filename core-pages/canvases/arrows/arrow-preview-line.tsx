/*
 * Shows the arrow while it is being drawn. `ArrowPreviewLayer` takes the preview from the board's
 * view and puts the line into the viewport portal, so it pans and zooms with the nodes.
 * `ArrowPreviewLine` passes its two points on to `ArrowPath`.
 */
import { ViewportPortal } from "@xyflow/react";
import { DEFAULT_ARROW_PROPS } from "../../../ui/records/canvas/arrows";
import type { ArrowAnchor, ArrowStyle, CanvasPoint } from "../../../ui/records/canvas/types";
import { getSettings } from "../../../ui/vault/settings/settings";
import { useBoardView } from "../board/use-board";
import type { CanvasLayerProps } from "../contracts/editor";
import { ArrowPath } from "./arrow-path";

/**
 * Everything is optional because the layer spreads a preview that may be null, which gives no
 * props at all.
 */
export interface ArrowPreviewLineProps {
  readonly start?: CanvasPoint | null;
  readonly end?: CanvasPoint | null;
  readonly pathStyle?: ArrowStyle["pathStyle"];
  readonly startBinding?: ArrowAnchor | null;
}

/** The arrow that is being drawn, in canvas coordinates. */
export function ArrowPreviewLine({ start, end, pathStyle = "straight", startBinding = null }: ArrowPreviewLineProps) {
  if (!start || !end) return null;
  // Not interactive, so the draft has no hit line of its own. Its end stays unbound even over a
  // card, as the binding is made only on release.
  return (
    <svg className="canvas-arrow-draft" width="1" height="1" aria-hidden="true">
      <ArrowPath
        interactive={false}
        props={{
          ...DEFAULT_ARROW_PROPS,
          points: [start, end],
          pathStyle,
          bindings: { start: startBinding, end: null },
        }}
      />
    </svg>
  );
}

/** Shows the arrow in progress on the board. */
export function ArrowPreviewLayer({ editor }: CanvasLayerProps) {
  const preview = useBoardView(editor, (view) => view.arrowPreview);
  return (
    <ViewportPortal>
      <ArrowPreviewLine {...preview} pathStyle={getSettings().general.canvasArrowPathStyle} />
    </ViewportPortal>
  );
}
