import { asPlainObject, cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import {
  ARROW_NODE,
  CANVAS_LAYOUT_FIELDS,
  CANVAS_LAYOUT_STAMP_FIELD,
  CANVAS_VERSION,
  defaultSizeForType,
  FRAME_NODE,
  ITEM_CARD_NODE,
} from "./constants";
import { emptyCanvas, normalizeCanvas, normalizeNode } from "./normalize";
import type { CanvasDocument, CanvasNode, CanvasPoint, CanvasProps, CanvasRect, CanvasViewport } from "./types";

/** A stored node and what was read from it. What nobody changed since is written as it was stored. */
export interface CanvasNodeSource {
  readonly stored: Readonly<PlainObject>;
  readonly read: CanvasNode;
}

export interface CanvasFlowStyle {
  readonly width: number;
  readonly height: number;
  readonly pointerEvents?: "none";
  readonly overflow?: "visible";
}

/** A node as the canvas component holds it. The page adds members of its own to `data`. */
export interface CanvasFlowNode {
  readonly id: string;
  readonly type?: string;
  readonly position?: CanvasPoint;
  readonly width?: number;
  readonly height?: number;
  readonly measured?: { readonly width?: number; readonly height?: number };
  readonly style?: { readonly width?: unknown; readonly height?: unknown };
  readonly zIndex?: number;
  readonly ariaLabel?: string;
  readonly data: { readonly props?: CanvasProps; readonly source?: CanvasNodeSource };
}

export interface CanvasFlowNodeOfFile extends CanvasFlowNode {
  readonly type: string;
  readonly position: CanvasPoint;
  readonly style: CanvasFlowStyle;
  readonly data: { readonly props: CanvasProps; readonly source: CanvasNodeSource };
}

/** Frames lie under arrows, and arrows under everything else. */
export const FRAME_LAYER = 0;
export const ARROW_LAYER = 10;
export const CARD_LAYER = 20;

/** The nodes of the canvas component for a stored canvas. */
export function canvasToFlow(canvas: unknown): CanvasFlowNodeOfFile[] {
  const { nodes } = asPlainObject(canvas);
  const stored = new Map((Array.isArray(nodes) ? nodes : []).map((node: unknown) => [asPlainObject(node)["id"], node]));
  return normalizeCanvas(canvas).nodes.map((node) => flowNodeOf(node, asPlainObject(stored.get(node.id))));
}

/** The same for a few nodes of a canvas, whose frames and piles may name others. */
export function canvasNodesToFlow(nodes: readonly unknown[]): CanvasFlowNodeOfFile[] {
  return nodes.flatMap((stored) => {
    const node = normalizeNode(stored);
    return node ? [flowNodeOf(node, asPlainObject(stored))] : [];
  });
}

function flowNodeOf(node: CanvasNode, stored: Readonly<PlainObject>): CanvasFlowNodeOfFile {
  const isArrow = node.type === ARROW_NODE;
  return {
    id: node.id,
    type: node.type,
    position: { x: node.x, y: node.y },
    data: { props: node.props, source: { stored, read: node } },
    style: {
      width: node.width,
      height: node.height,
      // The drawn line takes the pointer, not its box, and its heads reach over the edge.
      ...(isArrow && { pointerEvents: "none", overflow: "visible" }),
    },
    zIndex: node.type === FRAME_NODE ? FRAME_LAYER : isArrow ? ARROW_LAYER : CARD_LAYER,
    ...(isArrow && { ariaLabel: "Arrow" }),
  };
}

/**
 * The canvas that the component's nodes make. The base supplies what a node lacks, the layout stamps and everything
 * beside the nodes. A node that nobody changed comes out as it was stored, to the last member.
 */
export function flowToCanvas(
  flowNodes: readonly CanvasFlowNode[],
  base: CanvasDocument = emptyCanvas(),
  viewport: CanvasViewport = base.viewport,
): CanvasDocument {
  const before = new Map(base.nodes.map((node) => [node.id, node]));
  const nodes = flowNodes.flatMap((node) => {
    const written = writeNode(node, before.get(node.id));
    return written ? [written] : [];
  });
  const { version = CANVAS_VERSION, nodes: _, edges = [], viewport: __, ...others } = base;
  return { version, nodes, edges, ...(viewport && { viewport }), ...others } as CanvasDocument;
}

function writeNode(node: CanvasFlowNode, before: CanvasNode | undefined): CanvasNode | null {
  const type = node.type ?? before?.type ?? ITEM_CARD_NODE;
  const rect = roundedRect(node, type, before);
  const stamp = before?.[CANVAS_LAYOUT_STAMP_FIELD];
  const { source } = node.data;
  const props = isPlainObject(node.data.props) ? node.data.props : undefined;
  if (source && props) return withStamp(changeStored(source, type, rect, props), stamp);
  // A new node, or one of a caller that knows no more than the place.
  return normalizeNode({
    ...before,
    id: node.id,
    type,
    ...rect,
    props: cloneJson(props ?? before?.props ?? {}),
    ...(stamp && { [CANVAS_LAYOUT_STAMP_FIELD]: stamp }),
  });
}

function changeStored(
  { stored, read }: CanvasNodeSource,
  type: string,
  rect: CanvasRect,
  props: CanvasProps,
): Readonly<PlainObject> {
  const moved = CANVAS_LAYOUT_FIELDS.filter((field) => rect[field] !== Math.round(read[field]));
  const hasNewProps = props !== read.props && !jsonEqual(props, read.props);
  if (moved.length === 0 && !hasNewProps) return stored;
  // The course of an arrow counts from its corner: both are written, or neither.
  const fields = type === ARROW_NODE ? CANVAS_LAYOUT_FIELDS : moved;
  const place = Object.fromEntries(fields.map((field) => [field, rect[field]]));
  if (type === ARROW_NODE || (hasNewProps && type !== stored["type"])) {
    return { ...stored, type, ...place, props: cloneJson(props) };
  }
  return {
    ...stored,
    ...place,
    ...(hasNewProps && { props: changeProps(asPlainObject(stored["props"]), read.props, props) }),
  };
}

/** What stands in the file stays where the person changed nothing, also where this version reads it otherwise. */
function changeProps(stored: Readonly<PlainObject>, read: CanvasProps, now: CanvasProps): CanvasProps {
  const next: PlainObject = { ...stored };
  for (const [name, value] of Object.entries(now)) {
    const isUntouched = Boolean(stored[name]) && jsonEqual(value, read[name]);
    if (!isUntouched && value !== undefined) next[name] = cloneJson(value);
  }
  for (const name of Object.keys(read)) if (now[name] === undefined) delete next[name];
  return next;
}

function withStamp(node: Readonly<PlainObject>, stamp: unknown): CanvasNode {
  const isSame = stamp === undefined || stamp === node[CANVAS_LAYOUT_STAMP_FIELD];
  return (isSame ? node : { ...node, [CANVAS_LAYOUT_STAMP_FIELD]: stamp }) as unknown as CanvasNode;
}

function roundedRect(node: CanvasFlowNode, type: string, before: CanvasNode | undefined): CanvasRect {
  const sizeOf = (field: "width" | "height") =>
    Math.round(
      [node[field], node.measured?.[field], node.style?.[field], before?.[field]].find(isFiniteNumber) ??
        defaultSizeForType(type)[field],
    );
  return {
    x: Math.round(node.position?.x ?? before?.x ?? 0),
    y: Math.round(node.position?.y ?? before?.y ?? 0),
    width: sizeOf("width"),
    height: sizeOf("height"),
  };
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
