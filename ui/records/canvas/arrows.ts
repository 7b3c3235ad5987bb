import { clamp } from "../../../shared/clamp";
import { asPlainObject, cloneJson, isPlainObject, readNumber } from "../../../shared/json/values";
import { hexColorOr } from "../item-card/colors";
import {
  ARROW_HEAD_STYLES,
  ARROW_PATH_STYLES,
  ARROW_STROKE_STYLES,
  ARROW_STROKE_WIDTHS,
  DEFAULT_ARROW_LABEL_FONT_SIZE,
  DEFAULT_ARROW_SIZE,
  FARTHEST_PLACE,
  MAX_ARROW_LABEL_FONT_SIZE,
  MIN_ARROW_LABEL_FONT_SIZE,
} from "./constants";
import type {
  ArrowAnchor,
  ArrowEnd,
  ArrowProps,
  ArrowSide,
  ArrowStyle,
  CanvasNode,
  CanvasPoint,
  CanvasRect,
} from "./types";

export const DEFAULT_ARROW_STYLE: ArrowStyle = {
  strokeColor: "#4a7ce0",
  strokeWidth: 4,
  strokeStyle: "solid",
  pathStyle: "curved",
  startArrowhead: "none",
  endArrowhead: "arrow",
};

/** The nodes that an arrow may be bound to, by id or as a list. */
export type ArrowTargets = ReadonlyMap<string, CanvasNode> | readonly CanvasNode[];

const SIDES: readonly ArrowSide[] = ["top", "right", "bottom", "left"];

/** The props that a stored arrow means. Members that aren't an arrow's own stay. */
export function normalizeArrowProps(value: unknown): ArrowProps {
  const props = cloneJson(asPlainObject(value));
  const bindings = asPlainObject(props["bindings"]);
  const strokeWidth = props["strokeWidth"] === 1 ? 2 : props["strokeWidth"];
  const labelFontSize = readNumber(props["labelFontSize"]);
  return {
    ...props,
    points: normalizePoints(props["points"]),
    bindings: { ...bindings, start: normalizeAnchor(bindings["start"]), end: normalizeAnchor(bindings["end"]) },
    strokeColor: hexColorOr(props["strokeColor"], DEFAULT_ARROW_STYLE.strokeColor),
    strokeWidth: oneOf(ARROW_STROKE_WIDTHS, strokeWidth) ?? DEFAULT_ARROW_STYLE.strokeWidth,
    strokeStyle: oneOf(ARROW_STROKE_STYLES, props["strokeStyle"]) ?? DEFAULT_ARROW_STYLE.strokeStyle,
    pathStyle: oneOf(ARROW_PATH_STYLES, props["pathStyle"]) ?? DEFAULT_ARROW_STYLE.pathStyle,
    startArrowhead: oneOf(ARROW_HEAD_STYLES, props["startArrowhead"]) ?? DEFAULT_ARROW_STYLE.startArrowhead,
    endArrowhead: oneOf(ARROW_HEAD_STYLES, props["endArrowhead"]) ?? DEFAULT_ARROW_STYLE.endArrowhead,
    label: typeof props["label"] === "string" ? props["label"] : "",
    labelFontSize: Number.isFinite(labelFontSize)
      ? clamp(labelFontSize, MIN_ARROW_LABEL_FONT_SIZE, MAX_ARROW_LABEL_FONT_SIZE)
      : DEFAULT_ARROW_LABEL_FONT_SIZE,
    labelTextColor: hexColorOr(props["labelTextColor"], ""),
    labelBackgroundColor: hexColorOr(props["labelBackgroundColor"], ""),
  };
}

/** The props of a new arrow. */
export const DEFAULT_ARROW_PROPS: ArrowProps = normalizeArrowProps({});

/** The place on a node's edge nearest to a canvas point, as when an end is dropped on the node. */
export function nearestSideAnchor(node: CanvasNode, point: CanvasPoint | null | undefined): ArrowAnchor {
  const rect = arrowNodeRect(node);
  const { x, y } = point ?? { x: 0, y: 0 };
  const across = ratioAlong(x - rect.x, rect.width);
  const down = ratioAlong(y - rect.y, rect.height);
  const candidates: readonly [ArrowSide, number, number][] = [
    ["top", across, Math.abs(y - rect.y)],
    ["right", down, Math.abs(x - rect.x - rect.width)],
    ["bottom", across, Math.abs(y - rect.y - rect.height)],
    ["left", down, Math.abs(x - rect.x)],
  ];
  const [side, ratio] = candidates.reduce((best, next) => (next[2] < best[2] ? next : best));
  return { nodeId: anchorNodeId(node), side, ratio };
}

/** Where the line from a node's centre towards a canvas point leaves the node. */
export function anchorTowardPoint(
  node: CanvasNode,
  point: CanvasPoint | null | undefined,
  fallback?: ArrowAnchor | null,
): ArrowAnchor {
  const rect = arrowNodeRect(node);
  const centre = { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
  const target = isPoint(point) ? point : centre;
  const dx = target.x - centre.x;
  const dy = target.y - centre.y;
  if (dx === 0 && dy === 0) return normalizeAnchor(fallback) ?? nearestSideAnchor(node, target);
  const acrossTime = dx === 0 ? Number.POSITIVE_INFINITY : rect.width / 2 / Math.abs(dx);
  const downTime = dy === 0 ? Number.POSITIVE_INFINITY : rect.height / 2 / Math.abs(dy);
  // An exact corner belongs to the vertical side.
  if (acrossTime <= downTime) {
    const ratio = ratioAlong(centre.y + dy * acrossTime - rect.y, rect.height);
    return { nodeId: anchorNodeId(node), side: dx >= 0 ? "right" : "left", ratio };
  }
  const ratio = ratioAlong(centre.x + dx * downTime - rect.x, rect.width);
  return { nodeId: anchorNodeId(node), side: dy >= 0 ? "bottom" : "top", ratio };
}

/** The canvas point of an anchor, or null when its node is not among the targets. */
export function anchorPoint(value: ArrowAnchor | null, nodes: ArrowTargets): CanvasPoint | null {
  const anchor = normalizeAnchor(value);
  const node = anchor && findTarget(nodes, anchor.nodeId);
  if (!anchor || !node) return null;
  const { x, y, width, height } = arrowNodeRect(node);
  switch (anchor.side) {
    case "top":
      return { x: x + width * anchor.ratio, y };
    case "bottom":
      return { x: x + width * anchor.ratio, y: y + height };
    case "left":
      return { x, y: y + height * anchor.ratio };
    case "right":
      return { x: x + width, y: y + height * anchor.ratio };
  }
}

export function arrowPointsAbsolute(points: readonly CanvasPoint[], node: CanvasPoint): CanvasPoint[] {
  return points.map((point) => ({ x: node.x + point.x, y: node.y + point.y }));
}

/** The box around canvas points, and the points from its corner. */
export function fitArrowToPoints(points: readonly CanvasPoint[]): CanvasRect & { readonly points: CanvasPoint[] } {
  const first = points[0] ?? { x: 0, y: 0 };
  let [x, y, right, bottom] = [first.x, first.y, first.x, first.y];
  for (const point of points) {
    x = Math.min(x, point.x);
    y = Math.min(y, point.y);
    right = Math.max(right, point.x);
    bottom = Math.max(bottom, point.y);
  }
  return {
    x,
    y,
    // A box without width or height counts as unmeasured in the canvas component.
    width: Math.max(1, right - x),
    height: Math.max(1, bottom - y),
    points: points.map((point) => ({ x: point.x - x, y: point.y - y })),
  };
}

/** An arrow whose box is the one around its points. */
export function refitArrowNode(node: CanvasNode): CanvasNode {
  const props = normalizeArrowProps(node.props);
  // Fitted in the node's own coordinates, so that a fitted arrow comes out the same to the last bit.
  const box = fitArrowToPoints(props.points);
  return {
    ...node,
    x: node.x + box.x,
    y: node.y + box.y,
    width: box.width,
    height: box.height,
    props: { ...props, points: box.points },
  };
}

/** An arrow whose bound ends sit on their anchors. An end whose node is missing stays where it was. */
export function routeArrowToBindings(arrow: CanvasNode, nodes: ArrowTargets): CanvasNode {
  const props = normalizeArrowProps(arrow.props);
  const points = arrowPointsAbsolute(props.points, arrow);
  const start = anchorPoint(props.bindings.start, nodes);
  const end = anchorPoint(props.bindings.end, nodes);
  if (start) points[0] = start;
  if (end) points[points.length - 1] = end;
  return withPoints(arrow, props, points);
}

/** An arrow whose bound ends moved to the sides that face the other end. */
export function reanchorArrowBindings(arrow: CanvasNode, nodes: ArrowTargets): CanvasNode {
  const props = normalizeArrowProps(arrow.props);
  const points = arrowPointsAbsolute(props.points, arrow);
  const { bindings } = props;
  const reanchor = (own: ArrowAnchor | null, other: ArrowAnchor | null, otherPoint: CanvasPoint | undefined) => {
    const node = own && findTarget(nodes, own.nodeId);
    if (!node) return null;
    const otherNode = other && findTarget(nodes, other.nodeId);
    return anchorTowardPoint(node, otherNode ? centreOf(otherNode) : otherPoint, own);
  };
  const start = reanchor(bindings.start, bindings.end, points.at(-1));
  const end = reanchor(bindings.end, bindings.start, points[0]);
  return routeArrowToBindings({ ...arrow, props: { ...props, bindings: { ...bindings, start, end } } }, nodes);
}

/** An arrow whose chosen ends let go of their nodes and stay where they are. */
export function detachArrowEnds(
  arrow: CanvasNode,
  nodes: ArrowTargets,
  ends: ArrowEnd | readonly ArrowEnd[] = ["start", "end"],
): CanvasNode {
  const routed = routeArrowToBindings(arrow, nodes);
  const bindings = { ...normalizeArrowProps(routed.props).bindings };
  for (const end of typeof ends === "string" ? [ends] : ends) bindings[end] = null;
  return { ...routed, props: { ...routed.props, bindings } };
}

/** An arrow with one end moved to a canvas point and let go of its node. */
export function moveArrowEndpoint(arrow: CanvasNode, end: ArrowEnd, point: CanvasPoint): CanvasNode {
  if (!isPoint(point)) return refitArrowNode(arrow);
  const props = normalizeArrowProps(arrow.props);
  const points = arrowPointsAbsolute(props.points, arrow);
  const isStart = end === "start";
  points[isStart ? 0 : points.length - 1] = { x: point.x, y: point.y };
  const bindings = { ...props.bindings, [isStart ? "start" : "end"]: null };
  return withPoints(arrow, { ...props, bindings }, points);
}

/** A node's box as arrows see it, whatever its members hold. */
export function arrowNodeRect(node: Partial<CanvasRect>): CanvasRect {
  return {
    x: finiteOr(node.x, 0),
    y: finiteOr(node.y, 0),
    width: Math.max(0, finiteOr(node.width, 0)),
    height: Math.max(0, finiteOr(node.height, 0)),
  };
}

function withPoints(arrow: CanvasNode, props: ArrowProps, absolute: readonly CanvasPoint[]): CanvasNode {
  const { points, ...box } = fitArrowToPoints(absolute);
  return { ...arrow, ...box, props: { ...props, points } };
}

function normalizePoints(value: unknown): CanvasPoint[] {
  const points = Array.isArray(value) ? value.filter(isPoint).map(({ x, y }) => ({ x, y })) : [];
  const first = points[0] ?? { x: 0, y: 0 };
  return points.length >= 2 ? points : [first, { x: first.x + DEFAULT_ARROW_SIZE.width, y: first.y }];
}

function normalizeAnchor(value: unknown): ArrowAnchor | null {
  if (!isPlainObject(value)) return null;
  const { nodeId, ratio } = value;
  const side = oneOf(SIDES, value["side"]);
  if (typeof nodeId !== "string" || !nodeId.trim() || !side) return null;
  if (typeof ratio !== "number" || !Number.isFinite(ratio)) return null;
  return { nodeId, side, ratio: clamp(ratio, 0, 1) };
}

function findTarget(nodes: ArrowTargets, id: string): CanvasNode | undefined {
  return "get" in nodes ? nodes.get(id) : nodes.find((node) => node.id === id);
}

function anchorNodeId(node: CanvasNode): string {
  return typeof node.id === "string" ? node.id : "";
}

export function centreOf(node: CanvasNode): CanvasPoint {
  const rect = arrowNodeRect(node);
  return { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
}

function isPoint(value: unknown): value is CanvasPoint {
  const isPlace = (length: unknown) => typeof length === "number" && Math.abs(length) <= FARTHEST_PLACE;
  return isPlainObject(value) && isPlace(value["x"]) && isPlace(value["y"]);
}

function ratioAlong(offset: number, length: number): number {
  return length === 0 ? 0.5 : clamp(offset / length, 0, 1);
}

function oneOf<T>(allowed: readonly T[], value: unknown): T | undefined {
  return allowed.find((entry) => entry === value);
}

function finiteOr(value: unknown, fallback: number): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? number : fallback;
}
