import { cloneJson, isPlainObject } from "../../../../shared/json/values";
import {
  ARROW_NODE,
  CANVAS_LAYOUT_STAMP_FIELD,
  CANVAS_VERSION,
  defaultSizeForType,
  FRAME_NODE,
  ITEM_CARD_NODE,
} from "./constants";
import { emptyCanvas, normalizeCanvas } from "./normalize";
import type { CanvasDocument, CanvasNode, CanvasPoint, CanvasProps, CanvasViewport } from "./types";

/** A node as the canvas component holds it. The page adds members of its own to `data`. */
export interface CanvasFlowNode {
  readonly id: string;
  readonly type?: string;
  readonly position?: CanvasPoint;
  readonly width?: number;
  readonly height?: number;
  readonly measured?: { readonly width?: number; readonly height?: number };
  readonly style?: Readonly<Record<string, unknown>>;
  readonly zIndex?: number;
  readonly ariaLabel?: string;
  readonly data: { readonly props?: CanvasProps; readonly [member: string]: unknown };
}

/** Frames lie under arrows, and arrows under everything else. */
const FRAME_LAYER = 0;
const ARROW_LAYER = 10;
const CARD_LAYER = 20;

/** The nodes of the canvas component for a stored canvas. */
export function canvasToFlow(canvas: unknown): CanvasFlowNode[] {
  return normalizeCanvas(canvas).nodes.map((node) => {
    const isArrow = node.type === ARROW_NODE;
    return {
      id: node.id,
      type: node.type,
      position: { x: node.x, y: node.y },
      data: { props: node.props },
      style: {
        width: node.width,
        height: node.height,
        // The drawn line takes the pointer, not its box, and its heads reach over the edge.
        ...(isArrow && { pointerEvents: "none", overflow: "visible" }),
      },
      zIndex: node.type === FRAME_NODE ? FRAME_LAYER : isArrow ? ARROW_LAYER : CARD_LAYER,
      ...(isArrow && { ariaLabel: "Arrow" }),
    };
  });
}

/** The canvas that the component's nodes make. The base supplies what a node lacks, and the layout stamps. */
export function flowToCanvas(
  flowNodes: readonly CanvasFlowNode[],
  base: CanvasDocument = emptyCanvas(),
  viewport: CanvasViewport = base.viewport,
): CanvasDocument {
  const stored = new Map(base.nodes.map((node) => [node.id, node]));
  const nodes = flowNodes.map((node): CanvasNode => {
    const before = stored.get(node.id);
    const type = node.type ?? before?.type ?? ITEM_CARD_NODE;
    const sizeOf = (field: "width" | "height") =>
      Math.round(
        [node[field], node.measured?.[field], node.style?.[field], before?.[field]].find(isFiniteNumber) ??
          defaultSizeForType(type)[field],
      );
    const stamp = before?.[CANVAS_LAYOUT_STAMP_FIELD];
    return {
      id: node.id,
      type,
      x: Math.round(node.position?.x ?? before?.x ?? 0),
      y: Math.round(node.position?.y ?? before?.y ?? 0),
      width: sizeOf("width"),
      height: sizeOf("height"),
      props: cloneJson(isPlainObject(node.data?.props) ? node.data.props : (before?.props ?? {})),
      ...(stamp && { [CANVAS_LAYOUT_STAMP_FIELD]: stamp }),
    };
  });
  return normalizeCanvas({ version: CANVAS_VERSION, nodes, edges: [], viewport });
}

/** The next canvas with the nodes that someone else added to the stored one since `base` was read. */
export function preserveUnseenCanvasNodes(base: unknown, stored: unknown, next: unknown): CanvasDocument {
  const result = normalizeCanvas(next);
  const seen = new Set([...normalizeCanvas(base).nodes, ...result.nodes].map((node) => node.id));
  const unseen = normalizeCanvas(stored).nodes.filter((node) => !seen.has(node.id));
  return normalizeCanvas({ ...result, version: CANVAS_VERSION, nodes: [...result.nodes, ...unseen] });
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
