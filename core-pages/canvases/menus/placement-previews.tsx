import { ANNOTATION_NODE, BLOCK_CARD_NODE, defaultSizeForType } from "../../../ui/records/canvas/constants";
import type { CanvasPoint, CanvasViewport } from "../../../ui/records/canvas/types";
import type { CanvasBoardView } from "../contracts/view";

/** Where a text would go that is about to be placed. */
export function AnnotationPlacementPreview(props: {
  readonly anchor: CanvasPoint | null;
  readonly viewport: CanvasViewport;
}) {
  const { anchor, viewport } = props;
  if (!anchor) return null;
  return (
    <div
      className="canvas-annotation-placement-preview"
      aria-hidden="true"
      style={placeOf(ANNOTATION_NODE, anchor, viewport)}
    >
      T
    </div>
  );
}

/** Where the card of a dragged block would go. */
export function BlockCardPlacementPreview(props: {
  readonly preview: CanvasBoardView["blockDropPreview"];
  readonly viewport: CanvasViewport;
}) {
  const { preview, viewport } = props;
  if (!preview?.position) return null;
  const mode = preview.mode === "section" ? "section" : "paragraph";
  return (
    <div
      className="canvas-block-card-placement-preview"
      aria-hidden="true"
      data-canvas-block-card-preview={mode}
      style={placeOf(BLOCK_CARD_NODE, preview.position, viewport)}
    >
      <span className="canvas-placement-label">{`Create ${mode} card`}</span>
      <span>{preview.text || (mode === "section" ? "Section" : "Paragraph")}</span>
    </div>
  );
}

/** In pixels of the board, for a node of this type at its first size. */
export function placeOf(type: string, { x, y }: CanvasPoint, viewport: CanvasViewport) {
  const zoom = viewport.zoom || 1;
  const { width, height } = defaultSizeForType(type);
  return {
    left: x * zoom + (viewport.x || 0),
    top: y * zoom + (viewport.y || 0),
    width: width * zoom,
    height: height * zoom,
  };
}
