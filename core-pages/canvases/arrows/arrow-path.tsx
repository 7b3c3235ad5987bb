/*
 * Draws an arrow as SVG: its line, a head at either end and, if wanted, a wide transparent line
 * that takes the pointer. `ArrowPath` takes all coordinates from one geometry, so the line, its
 * heads and the part that can be grasped agree. `Arrowhead` turns a tip and the point next to it
 * into a polygon, or draws nothing.
 */
import type { MouseEvent } from "react";
import { arrowDashArray, arrowGeometry, arrowheadPoints } from "../../../ui/records/canvas/arrow-geometry";
import type { ArrowEnd, ArrowGeometry, ArrowProps, ArrowStyle, CanvasPoint } from "../../../ui/records/canvas/types";
import { ARROW_DRAG_SURFACE, ARROW_HIT_MARGIN, MIN_ARROW_HIT_WIDTH } from "./constants";

export interface ArrowPathProps {
  readonly props: ArrowProps;
  /**
   * Worked out from `props` when missing. When given, the points in `props` aren't looked at, and
   * only the style is taken from there.
   */
  readonly geometry?: ArrowGeometry;
  /** Adds the wide invisible line that takes the pointer. */
  readonly interactive?: boolean;
  /** Of the board: seen from afar, an arrow can still be grasped. */
  readonly zoom?: number;
  /**
   * Sits on the invisible line, so it isn't called when `interactive` is false.
   */
  readonly onDoubleClick?: (event: MouseEvent) => void;
}

/** The line of an arrow with its heads. Stands inside an `svg`. */
export function ArrowPath({
  props,
  geometry = arrowGeometry(props),
  interactive = true,
  zoom = 1,
  onDoubleClick,
}: ArrowPathProps) {
  const { strokeColor, strokeWidth, strokeStyle } = props;
  const heads = { strokeColor, strokeWidth };
  return (
    <>
      {interactive && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the arrow's menu edits the label by keyboard
        <path
          className={`canvas-arrow-hit-area ${ARROW_DRAG_SURFACE}`}
          d={geometry.path}
          fill="none"
          stroke="transparent"
          strokeLinecap="round"
          strokeWidth={Math.max(MIN_ARROW_HIT_WIDTH / Math.min(1, zoom), strokeWidth + ARROW_HIT_MARGIN)}
          onDoubleClick={onDoubleClick}
        />
      )}
      <path
        className="canvas-arrow-path"
        d={geometry.path}
        fill="none"
        stroke={strokeColor}
        strokeDasharray={arrowDashArray(strokeStyle, strokeWidth)}
        strokeLinecap={strokeStyle === "dotted" ? "round" : "butt"}
        strokeLinejoin="round"
        strokeWidth={strokeWidth}
      />
      <Arrowhead
        {...heads}
        type={props.startArrowhead}
        endpoint="start"
        tip={geometry.start}
        adjacent={geometry.startAdjacent}
      />
      <Arrowhead
        {...heads}
        type={props.endArrowhead}
        endpoint="end"
        tip={geometry.end}
        adjacent={geometry.endAdjacent}
      />
    </>
  );
}

export interface ArrowheadProps {
  readonly type: ArrowStyle["endArrowhead"];
  readonly endpoint: ArrowEnd;
  readonly tip: CanvasPoint;
  readonly adjacent: CanvasPoint;
  readonly strokeColor: string;
  readonly strokeWidth: number;
}

export function Arrowhead({ type, endpoint, tip, adjacent, strokeColor, strokeWidth }: ArrowheadProps) {
  // Any other type means an end without a head.
  if (type !== "arrow") return null;
  // The outline is half as wide as the line but never below 1: a line of 4 gives 2, a line of 1
  // gives 1.
  return (
    <polygon
      className="canvas-arrow-arrowhead"
      data-arrowhead={endpoint}
      points={arrowheadPoints(tip, adjacent, strokeWidth)
        .map(({ x, y }) => `${x},${y}`)
        .join(" ")}
      fill={strokeColor}
      stroke={strokeColor}
      strokeLinejoin="round"
      strokeWidth={Math.max(1, strokeWidth / 2)}
    />
  );
}
