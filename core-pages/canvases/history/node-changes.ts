import { asPlainObject, cloneJson, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ARROW_NODE, CANVAS_LAYOUT_STAMP_FIELD } from "../../../ui/vault/canvas/records/constants";
import { contentOf } from "../../../ui/vault/canvas/records/node-layout";
import type { CanvasDocument, CanvasNode } from "../../../ui/vault/canvas/records/types";

/** What became of one node. It was added when there is no `before`, and removed when there is no `after`. */
export interface CanvasNodeChange {
  readonly id: string;
  readonly before: CanvasNode | null;
  /** Its place among the nodes, or -1. */
  readonly beforeIndex: number;
  readonly after: CanvasNode | null;
  readonly afterIndex: number;
}

export type ChangeSide = "before" | "after";

/** The nodes that differ between two canvases. One that only lies elsewhere in the list doesn't. */
export function diffCanvasNodes(previous: CanvasDocument, next: CanvasDocument): CanvasNodeChange[] {
  const nextPlaces = placesOf(next);
  const previousIds = new Set<string>();
  const changes: CanvasNodeChange[] = [];
  for (const [beforeIndex, before] of previous.nodes.entries()) {
    const { id } = before;
    previousIds.add(id);
    const afterIndex = nextPlaces.get(id) ?? -1;
    const after = next.nodes[afterIndex] ?? null;
    if (after && isSameNode(before, after)) continue;
    changes.push({ id, before: cloneJson(before), beforeIndex, after: cloneJson(after), afterIndex });
  }
  for (const [afterIndex, after] of next.nodes.entries()) {
    if (previousIds.has(after.id)) continue;
    changes.push({ id: after.id, before: null, beforeIndex: -1, after: cloneJson(after), afterIndex });
  }
  return changes;
}

/** The canvas with the changes carried over to one side, or null when a node is no longer what the other side says. */
export function applyCanvasNodeChanges(
  canvas: CanvasDocument,
  changes: readonly CanvasNodeChange[],
  expected: ChangeSide,
  applied: ChangeSide,
): CanvasDocument | null {
  const places = placesOf(canvas);
  const isCurrent = changes.every((change) => {
    const node = canvas.nodes[places.get(change.id) ?? -1] ?? null;
    const record = change[expected];
    return record && node ? isUnchangedSince(record, node) : record === node;
  });
  if (!isCurrent) return null;

  const byId = new Map(changes.map((change) => [change.id, change]));
  const nodes = canvas.nodes.flatMap((node) => {
    const change = byId.get(node.id);
    if (!change) return [node];
    const record = change[applied];
    return record ? [cloneJson(record)] : [];
  });
  const indexOf = (change: CanvasNodeChange) => (applied === "before" ? change.beforeIndex : change.afterIndex);
  const returning = changes
    .filter((change) => change[applied] && !places.has(change.id))
    .sort((a, b) => indexOf(a) - indexOf(b));
  for (const change of returning) {
    nodes.splice(Math.min(Math.max(0, indexOf(change)), nodes.length), 0, cloneJson(change[applied]!));
  }
  return { ...canvas, nodes };
}

/** Whether two nodes say the same. Every save stamps what it moved anew, so the stamp tells nothing here. */
export function isSameNode(a: CanvasNode, b: CanvasNode): boolean {
  const [left, right] = [a, b] as unknown as readonly [PlainObject, PlainObject];
  const sameMember = (name: string) =>
    name === CANVAS_LAYOUT_STAMP_FIELD || jsonEqual(left[name], right[name], Object.is);
  return Object.keys(left).every(sameMember) && Object.keys(right).every((name) => name in left || sameMember(name));
}

/** Whether a node is still what a step of the history left behind. */
function isUnchangedSince(record: CanvasNode, node: CanvasNode): boolean {
  return isSameNode(record, node) || isReroutedArrow(record, node);
}

/** An arrow that holds on to a card is drawn anew whenever the card moves: nothing that anybody chose has changed. */
export function isReroutedArrow(a: CanvasNode, b: CanvasNode): boolean {
  return isBoundArrow(a) && isBoundArrow(b) && jsonEqual(contentOf(a), contentOf(b), Object.is);
}

function isBoundArrow({ type, props }: CanvasNode): boolean {
  const { start, end } = asPlainObject(props["bindings"]);
  return type === ARROW_NODE && Boolean(start || end);
}

function placesOf(canvas: CanvasDocument): Map<string, number> {
  return new Map(canvas.nodes.map(({ id }, index) => [id, index]));
}
