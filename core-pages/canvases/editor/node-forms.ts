import { defaultSizeForType, ITEM_CARD_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasNode, CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";

const forms = new WeakMap<CanvasBoardNode, CanvasNode>();

/** A node of the list in the form that the canvas's geometry takes. The same object for the same node. */
export function flowNodeToCanvasNode(node: CanvasBoardNode): CanvasNode {
  const known = forms.get(node);
  if (known) return known;
  const form: CanvasNode = {
    id: node.id,
    type: node.type ?? ITEM_CARD_NODE,
    x: finiteOr(node.position?.x, 0),
    y: finiteOr(node.position?.y, 0),
    width: canvasNodeWidth(node),
    height: canvasNodeHeight(node),
    props: node.data.props ?? {},
  };
  forms.set(node, form);
  return form;
}

export function canvasNodeWidth(node: CanvasBoardNode): number {
  return sizeOf(node, "width");
}

export function canvasNodeHeight(node: CanvasBoardNode): number {
  return sizeOf(node, "height");
}

/** The node at another place or in another size; itself when both are the same. */
export function placeFlowNode(node: CanvasBoardNode, rect: Partial<CanvasRect>): CanvasBoardNode {
  const now = flowNodeToCanvasNode(node);
  const { x, y, width, height } = { ...now, ...rect };
  const position = x === now.x && y === now.y ? node.position : { x, y };
  if (position === node.position && width === now.width && height === now.height) return node;
  if (width === now.width && height === now.height) return { ...node, position };
  // The component draws by the first, finds nodes in view by the second and writes the third on the element.
  const size = { width, height };
  return { ...node, position, ...size, measured: measuredSize(size), style: { ...node.style, ...size } };
}

/**
 * What the component will measure: whole pixels. An arrow that follows a card seldom has a whole size, and the component
 * would report each of its steps as a change of its own, for which the board is drawn twice.
 */
export function measuredSize({ width, height }: Pick<CanvasRect, "width" | "height">) {
  return { width: Math.round(width), height: Math.round(height) };
}

export function flowNodesBounds(nodes: CanvasNodeList): CanvasRect | null {
  if (nodes.length === 0) return null;
  let [left, top] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  let [right, bottom] = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { x, y, width, height } of nodes.map(flowNodeToCanvasNode)) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

export function sameFlowNodeBounds(node: CanvasBoardNode, rect: CanvasRect): boolean {
  return sameRect(flowNodeToCanvasNode(node), rect);
}

/** The smallest rectangle around all of them. */
export function boundsOf(rects: readonly CanvasRect[]): CanvasRect {
  const x = Math.min(...rects.map((rect) => rect.x));
  const y = Math.min(...rects.map((rect) => rect.y));
  const right = Math.max(...rects.map((rect) => rect.x + rect.width));
  const bottom = Math.max(...rects.map((rect) => rect.y + rect.height));
  return { x, y, width: right - x, height: bottom - y };
}

export function sameRect(a: CanvasRect, b: CanvasRect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}

/** Edges that touch cover nothing. */
export function overlaps(a: CanvasRect, b: CanvasRect): boolean {
  return a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;
}

/** The rectangle between two corners, whichever comes first. */
export function rectBetween(a: CanvasPoint, b: CanvasPoint): CanvasRect {
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) };
}

function sizeOf(node: CanvasBoardNode, field: "width" | "height"): number {
  const size = [node[field], node.measured?.[field], node.style?.[field]].find(Number.isFinite);
  return (size as number | undefined) ?? defaultSizeForType(node.type ?? ITEM_CARD_NODE)[field];
}

function finiteOr(value: unknown, fallback: number): number {
  return Number.isFinite(value) ? (value as number) : fallback;
}
