import { isPlainObject } from "../../../shared/json/values";
import { BLOCK_CARD_NODE, ITEM_CARD_NODE, MINDMAP_NODE, NOTE_CARD_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasPoint, CanvasProps, CanvasRect } from "../../../ui/records/canvas/types";
import type { LinkNeighborhoodSubject } from "../../../ui/vault/data-layer/operations/links";

/** What a card stands for in the vault's links. */
export type CanvasLinkSubject = LinkNeighborhoodSubject;

/** A card that can be joined to others, and the middle of it. */
export interface CanvasLinkAnchor {
  readonly id: string;
  readonly subject: CanvasLinkSubject;
  readonly center: CanvasPoint;
}

/** A stored node, or one of the canvas component. */
export interface LinkableNode extends Partial<CanvasRect> {
  readonly id?: string;
  readonly type?: string;
  readonly props?: CanvasProps;
  readonly data?: { readonly props?: CanvasProps };
  readonly position?: CanvasPoint;
  readonly measured?: { readonly width?: number; readonly height?: number };
  readonly style?: object;
}

/** The size of a card that nobody has measured. */
const UNKNOWN_SIZE = { width: 280, height: 160 } as const;

/** The note or the block that a node shows; null for one that takes no part in links. */
export function canvasLinkSubject(node: LinkableNode): CanvasLinkSubject | null {
  const props = node.props ?? node.data?.props ?? {};
  const target = isPlainObject(props["target"]) ? props["target"] : {};
  const noteId = textOf(target["id"]);
  switch (node.type) {
    case BLOCK_CARD_NODE: {
      const blockId = textOf(target["blockId"]);
      if (target["kind"] !== "block" || !noteId || !blockId) return null;
      return { kind: "block", noteId, blockId, mode: props["mode"] === "section" ? "section" : "block" };
    }
    case NOTE_CARD_NODE: {
      const id = textOf(props["noteId"]);
      return id ? { kind: "note", noteId: id } : null;
    }
    case ITEM_CARD_NODE:
    case MINDMAP_NODE:
      return target["kind"] === "meta" && noteId ? { kind: "note", noteId } : null;
    default:
      return null;
  }
}

export function canvasLinkAnchor(node: LinkableNode): CanvasLinkAnchor | null {
  const subject = canvasLinkSubject(node);
  if (!subject || !node.id) return null;
  const rect = linkableNodeRect(node);
  return { id: node.id, subject, center: { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 } };
}

/** Where a node lies, whichever form it has. */
export function linkableNodeRect(node: LinkableNode): CanvasRect {
  const { x = node.x, y = node.y } = node.position ?? {};
  const style = node.style as { readonly width?: unknown; readonly height?: unknown } | undefined;
  const sizeOf = (field: "width" | "height") =>
    [node[field], node.measured?.[field], style?.[field]].find(isFiniteNumber) ?? UNKNOWN_SIZE[field];
  return {
    x: isFiniteNumber(x) ? x : 0,
    y: isFiniteNumber(y) ? y : 0,
    width: sizeOf("width"),
    height: sizeOf("height"),
  };
}

/** The candidate that lies nearest, other than the anchor itself; of equally near ones the first by its id. */
export function nearestCanvasAnchor(
  anchor: CanvasLinkAnchor,
  candidates: readonly CanvasLinkAnchor[],
): CanvasLinkAnchor | null {
  let nearest: CanvasLinkAnchor | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const candidate of candidates) {
    if (candidate.id === anchor.id) continue;
    const distance = (candidate.center.x - anchor.center.x) ** 2 + (candidate.center.y - anchor.center.y) ** 2;
    if (distance < least || (distance === least && nearest && compareIds(candidate.id, nearest.id) < 0)) {
      nearest = candidate;
      least = distance;
    }
  }
  return nearest;
}

const collator = new Intl.Collator();

/** By the person's language. Ids that it takes for equal still have an order. */
export function compareIds(a: string, b: string): number {
  return collator.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : typeof value === "number" ? String(value) : "";
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
