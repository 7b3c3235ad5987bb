import { asPlainObject, cloneJson, compareText, isPlainObject, jsonEqual } from "../../../shared/json/values";
import { CANVAS_LAYOUT_STAMP_FIELD, CANVAS_NODE_TYPES, MAX_CANVAS_LAYOUT_ACTOR_LENGTH } from "./constants";
import { layoutOf } from "./node-layout";
import type { CanvasDocument, CanvasLayoutStamp, CanvasNode } from "./types";

// Devices move cards at the same time. Each move stamps the cards it touched with a counter above every one its
// device had seen, so that any two devices agree which move came last.

/** What the stamp member of a node holds. */
export type CanvasStampClassification =
  | { readonly classification: "stamped"; readonly stamp: CanvasLayoutStamp }
  | { readonly classification: "unstamped" }
  | { readonly classification: "malformed" };

export function classifyCanvasLayoutStamp(value: unknown): CanvasStampClassification {
  if (value === undefined) return { classification: "unstamped" };
  if (!isPlainObject(value) || Object.keys(value).length !== 2) return { classification: "malformed" };
  const { counter, actor } = value;
  if (!isCounter(counter) || !isActor(actor)) return { classification: "malformed" };
  return { classification: "stamped", stamp: { counter, actor } };
}

/** A well-formed stamp, or undefined. A damaged one goes when its canvas is next saved. */
export function normalizeCanvasLayoutStamp(value: unknown): CanvasLayoutStamp | undefined {
  const found = classifyCanvasLayoutStamp(value);
  return found.classification === "stamped" ? found.stamp : undefined;
}

export function compareCanvasLayoutStamps(a: unknown, b: unknown): -1 | 0 | 1 {
  const left = normalizeCanvasLayoutStamp(a);
  const right = normalizeCanvasLayoutStamp(b);
  if (!left || !right) throw new TypeError("Canvas layout stamp comparison requires two valid stamps.");
  const order = left.counter - right.counter || compareText(left.actor, right.actor);
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

/** The next stamp of an actor: one above every counter in a canvas, or in a list of nodes or stamps. */
export function advanceCanvasLayoutStamp(source: unknown, actor: string): CanvasLayoutStamp {
  if (!isActor(actor)) {
    throw new TypeError(`Canvas layout actor must be a text of 1 to ${MAX_CANVAS_LAYOUT_ACTOR_LENGTH} characters.`);
  }
  let highest = 0;
  for (const candidate of stampCandidates(source)) {
    // The counter of a damaged stamp still counts: other devices may have read it while it was whole.
    const { counter } = asPlainObject(candidate);
    if (isCounter(counter)) highest = Math.max(highest, counter);
  }
  if (highest === Number.MAX_SAFE_INTEGER) {
    throw new RangeError("Canvas layout stamp counter cannot be advanced safely.");
  }
  return { counter: highest + 1, actor };
}

/** A copy of a canvas in which the listed nodes carry the stamp. */
export function stampCanvasLayouts(
  canvas: CanvasDocument,
  nodeIds: readonly string[] | null | undefined,
  stamp: CanvasLayoutStamp,
): CanvasDocument {
  if (!isPlainObject(canvas) || !Array.isArray(canvas.nodes)) {
    throw new TypeError("Canvas layout stamping requires a Canvas with nodes.");
  }
  const listed = new Set(nodeIds ?? []);
  for (const id of listed) {
    if (typeof id !== "string" || !id.trim()) {
      throw new TypeError("Canvas layout stamping requires stable string node IDs.");
    }
  }
  const seen = new Set<string>();
  for (const node of canvas.nodes as readonly unknown[]) {
    const { id, type } = asPlainObject(node);
    if (typeof id !== "string" || !id.trim() || seen.has(id)) {
      throw new TypeError("Canvas layout stamping requires unique stable node IDs.");
    }
    seen.add(id);
    if (listed.has(id) && !CANVAS_NODE_TYPES.includes(type as string)) {
      throw new TypeError("Canvas layout stamping does not support an unknown node type.");
    }
  }
  for (const id of listed) {
    if (!seen.has(id)) throw new TypeError("Canvas layout stamping cannot target a missing node ID.");
  }
  const copy = cloneJson(canvas);
  const nodes = copy.nodes.map((node) =>
    listed.has(node.id) ? { ...node, [CANVAS_LAYOUT_STAMP_FIELD]: { ...stamp } } : node,
  );
  return { ...copy, nodes };
}

/**
 * The next canvas with a fresh stamp on every node that lies elsewhere than in the base. `sources` are all
 * nodes that the writer has seen, those on disk included.
 */
export function stampChangedCanvasLayouts(
  base: CanvasDocument,
  next: CanvasDocument,
  actor: string,
  sources: readonly CanvasNode[],
): CanvasDocument {
  const before = new Map(base.nodes.map((node) => [node.id, node]));
  const moved = next.nodes.filter((node) => {
    const old = before.get(node.id);
    return old !== undefined && CANVAS_NODE_TYPES.includes(node.type) && !jsonEqual(layoutOf(old), layoutOf(node));
  });
  if (moved.length === 0) return next;
  const stamp = advanceCanvasLayoutStamp([...sources, ...base.nodes, ...next.nodes], actor);
  return stampCanvasLayouts(
    next,
    moved.map((node) => node.id),
    stamp,
  );
}

function stampCandidates(source: unknown): readonly unknown[] {
  if (source === null || source === undefined) return [];
  if (Array.isArray(source)) {
    return source.map((entry) => {
      const isNode =
        isPlainObject(entry) &&
        ["id", "type", CANVAS_LAYOUT_STAMP_FIELD].some((member) => Object.hasOwn(entry, member));
      return isNode ? entry[CANVAS_LAYOUT_STAMP_FIELD] : entry;
    });
  }
  const { nodes } = asPlainObject(source);
  if (!Array.isArray(nodes)) {
    throw new TypeError("Canvas layout stamp advancement requires a Canvas or an array.");
  }
  return nodes.map((node) => asPlainObject(node)[CANVAS_LAYOUT_STAMP_FIELD]);
}

function isCounter(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function isActor(value: unknown): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= MAX_CANVAS_LAYOUT_ACTOR_LENGTH;
}
