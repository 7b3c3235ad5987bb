import { asPlainObject } from "../../../shared/json/values";
import type { AssistantData } from "../../../ui/ai/assistant/contracts";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  ITEM_CARD_NODE,
  NOTE_CARD_NODE,
  SEARCH_WIDGET_NODE,
} from "../../../ui/records/canvas/constants";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasProps } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";

/** What the model can write of a canvas. */
export const AI_CANVAS_NODE_TYPES: readonly string[] = [
  NOTE_CARD_NODE,
  SEARCH_WIDGET_NODE,
  AGGREGATE_WIDGET_NODE,
  BLOCK_CARD_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
];

type NoteLookup = Pick<AssistantData, "getMetaById">;

/**
 * A node in the words of the model, or null for one that the tools have no words for: frames, piles, cards of files, and
 * cards of notes that aren't there for the assistant. Those stay as they are whatever the model writes.
 */
export function asModelNode(node: CanvasNode, data: NoteLookup): { type: string; props: CanvasProps } | null {
  const { type, props } = node;
  const target = normalizeItemCardTarget(props["target"]);
  const isThere = (id: string) => data.getMetaById(id) !== null;
  if (type === ITEM_CARD_NODE) {
    return target?.kind === "meta" && isThere(target.id)
      ? { type: NOTE_CARD_NODE, props: { noteId: target.id } }
      : null;
  }
  if (type === BLOCK_CARD_NODE) return target?.kind === "block" && isThere(target.id) ? { type, props } : null;
  return AI_CANVAS_NODE_TYPES.includes(type) ? { type, props } : null;
}

/** A stored canvas as the model reads it. */
export function readableCanvas(
  canvas: unknown,
  data: NoteLookup,
): { readonly nodes: readonly object[]; readonly edges: readonly [] } {
  const nodes = normalizeCanvas(canvas).nodes.map((node) => {
    const { id, type, x, y, width, height } = node;
    const known = asModelNode(node, data);
    return { id, type, x, y, width, height, ...(known ?? { kept: true }) };
  });
  return { nodes, edges: [] };
}

/** The notes a paragraph of which stands on the canvas, in its cards. */
export function notesQuotedBy(nodes: unknown): readonly string[] {
  return (Array.isArray(nodes) ? nodes : []).flatMap((node) => {
    const target = normalizeItemCardTarget(asPlainObject(asPlainObject(node)["props"])["target"]);
    return target?.kind === "block" ? target.id : [];
  });
}
