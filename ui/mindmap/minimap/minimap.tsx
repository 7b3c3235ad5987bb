import { memo, type PointerEvent, useMemo, useRef } from "react";
import type { MindmapViewport } from "../contracts/view-state";
import {
  MINIMAP_HEIGHT,
  MINIMAP_WIDTH,
  type MinimapNode,
  type MinimapProjection,
  minimapPointToWorld,
  projectMinimap,
} from "./projection";
import { atLeastZero, type FrameSize, normalizeMindmapViewport } from "./viewport";
import "./minimap.css";

/** Frames of this size, in pixels of the screen, get the minimap in full. */
const FULL_SIZE_FRAME = { width: 180, height: 120 };
const SMALLEST_FACTOR = 0.75;
const CORNER_OFFSET = 8;
const SMALLEST_OUTER_ZOOM = 0.001;

export interface MindmapMinimapProps {
  readonly nodes?: readonly MinimapNode[];
  readonly viewport: MindmapViewport;
  readonly frameSize: FrameSize;
  /** How large the host draws the frame itself. */
  readonly outerZoom?: number;
  readonly selected?: boolean;
  readonly focused?: boolean;
  readonly hovered?: boolean;
  readonly truncated?: boolean;
  readonly omittedCount?: number;
  readonly onViewportChange?: (viewport: MindmapViewport) => void;
  /** What the picture is one of, where that isn't a mind map. */
  readonly name?: string;
}

const NO_NODES: readonly MinimapNode[] = [];

type Rectangles = MinimapProjection["rectangles"];

/**
 * Moving the view moves none of them, as long as it stays within the map. All of one kind are one shape: a new heading
 * moves thousands.
 */
const MinimapNodes = memo(
  function MinimapNodes({ rectangles }: { readonly rectangles: Rectangles }) {
    const shapes = new Map<string, string[]>();
    for (const { kind = "node", x, y, width, height } of rectangles) {
      const shape = shapes.get(kind) ?? [];
      shapes.set(kind, shape);
      shape.push(`M${x} ${y}h${width}v${height}h${-width}z`);
    }
    return [...shapes].map(([kind, shape]) => (
      <path key={kind} className={`canvas-mindmap-minimap-node is-${kind}`} d={shape.join("")} />
    ));
  },
  (before, after) => isSameDrawing(before.rectangles, after.rectangles),
);

function isSameDrawing(before: Rectangles, after: Rectangles): boolean {
  if (before.length !== after.length) return false;
  return before.every((rect, i) => {
    const { id, kind, x, y, width, height } = after[i]!;
    const isSameNode = rect.id === id && rect.kind === kind;
    return isSameNode && rect.x === x && rect.y === y && rect.width === width && rect.height === height;
  });
}

/** The whole map in a corner of its frame, with the part in view marked. A press or a drag on it moves the view. */
export function MindmapMinimap(props: MindmapMinimapProps) {
  const { nodes = NO_NODES, viewport, frameSize, truncated = false, omittedCount = 0, onViewportChange } = props;
  const { name = "Mind-map" } = props;
  const { width, height } = frameSize;
  const { x, y, zoom } = viewport;
  const projection = useMemo(
    () => projectMinimap(nodes, { x, y, zoom }, { width, height }, { truncated, omittedCount }),
    [nodes, x, y, zoom, width, height, truncated, omittedCount],
  );
  const press = useRef<{ readonly pointerId: number; readonly projection: MinimapProjection } | null>(null);

  const outer = Math.max(SMALLEST_OUTER_ZOOM, Number.isFinite(props.outerZoom) ? (props.outerZoom ?? 1) : 1);
  const factor = Math.min(
    1,
    atLeastZero(width * outer) / FULL_SIZE_FRAME.width,
    atLeastZero(height * outer) / FULL_SIZE_FRAME.height,
  );
  const wanted = projection.overflow || props.selected || props.focused || props.hovered;
  if (!wanted || factor < SMALLEST_FACTOR) return null;

  const recentre = (event: PointerEvent<SVGSVGElement>) => {
    event.preventDefault();
    event.stopPropagation();
    // The projection of the press holds for the whole drag: the present one moves with the view.
    const point = minimapPointToWorld(event, event.currentTarget, press.current?.projection ?? projection);
    const current = normalizeMindmapViewport(viewport);
    onViewportChange?.({
      x: atLeastZero(width) / 2 - point.x * current.zoom,
      y: atLeastZero(height) / 2 - point.y * current.zoom,
      zoom: current.zoom,
    });
  };
  const release = (event: PointerEvent<SVGSVGElement>) => {
    if (press.current?.pointerId !== event.pointerId) return;
    press.current = null;
    if (event.currentTarget.hasPointerCapture(event.pointerId)) {
      event.currentTarget.releasePointerCapture(event.pointerId);
    }
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look and meaning.
    <div
      className="canvas-mindmap-minimap"
      role="group"
      aria-label={`${name} minimap`}
      style={{
        width: MINIMAP_WIDTH * factor,
        height: MINIMAP_HEIGHT * factor,
        right: CORNER_OFFSET / outer,
        bottom: CORNER_OFFSET / outer,
        transform: `scale(${1 / outer})`,
        transformOrigin: "bottom right",
      }}
    >
      <svg
        className="canvas-mindmap-minimap-svg"
        role="img"
        aria-label={`Visible ${name.toLowerCase()} overview`}
        viewBox={`0 0 ${MINIMAP_WIDTH} ${MINIMAP_HEIGHT}`}
        preserveAspectRatio="none"
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          press.current = { pointerId: event.pointerId, projection };
          recentre(event);
        }}
        onPointerMove={(event) => {
          if (press.current?.pointerId === event.pointerId) recentre(event);
        }}
        onPointerUp={release}
        onPointerCancel={release}
      >
        <MinimapNodes rectangles={projection.rectangles} />
        {projection.indicator && <rect className="canvas-mindmap-minimap-indicator" {...projection.indicator} rx={1} />}
        {projection.truncated && (
          <text className="canvas-mindmap-minimap-omission" x={4} y={12}>
            +{projection.omittedCount || "…"}
          </text>
        )}
      </svg>
    </div>
  );
}
