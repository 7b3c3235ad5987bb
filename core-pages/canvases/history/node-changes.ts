import { asPlainObject, cloneJson, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ARROW_NODE, CANVAS_LAYOUT_STAMP_FIELD } from "../../../ui/records/canvas/constants";
import { contentOf } from "../../../ui/records/canvas/node-layout";
import { normalizeNode } from "../../../ui/records/canvas/normalize";
import type { CanvasDocument, CanvasNode } from "../../../ui/records/canvas/types";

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

/**
 * The changes by the names that the files of their cards have in the canvas. A card follows its file by itself, which is no
 * step of its own.
 */
export function withRenamedFiles(
  changes: readonly CanvasNodeChange[],
  canvas: CanvasDocument,
  expected: ChangeSide,
): readonly CanvasNodeChange[] {
  const places = placesOf(canvas);
  const names = new Map(
    changes.flatMap((change) => {
      const [before, now] = [filePathOf(change[expected]), filePathOf(canvas.nodes[places.get(change.id) ?? -1])];
      return before && now && before !== now ? [[before, now] as const] : [];
    }),
  );
  return names.size === 0 ? changes : withFilePaths(changes, (path) => names.get(path) ?? path);
}

/** The changes by other names of the files of their cards. */
export function withFilePaths(
  changes: readonly CanvasNodeChange[],
  pathOf: (path: string) => string,
): readonly CanvasNodeChange[] {
  const follow = (node: CanvasNode | null) => {
    const before = filePathOf(node);
    const path = before && pathOf(before);
    return node && path !== before
      ? { ...node, props: { ...node.props, target: { ...asPlainObject(node.props["target"]), path } } }
      : node;
  };
  return changes.map((change) => ({ ...change, before: follow(change.before), after: follow(change.after) }));
}

function filePathOf(node: CanvasNode | null | undefined): string | null {
  const { kind, path } = asPlainObject(node?.props["target"]);
  return kind === "asset" && typeof path === "string" ? path : null;
}

/** The canvas with the changes carried over to one side, or null when a node is no longer what the other side says. */
export function applyCanvasNodeChanges(
  canvas: CanvasDocument,
  changes: readonly CanvasNodeChange[],
  expected: ChangeSide,
  applied: ChangeSide,
): CanvasDocument | null {
  const places = placesOf(canvas);
  const presentOf = (id: string) => canvas.nodes[places.get(id) ?? -1] ?? null;
  const isCurrent = (change: CanvasNodeChange) => {
    const present = presentOf(change.id);
    const record = change[expected];
    return record && present ? isUnchangedSince(record, present) : record === present;
  };
  // Arrows are drawn anew by themselves. One that somebody has changed since doesn't hold up the step.
  const applicable = changes.filter((change) => !isReroute(change) || isCurrent(change));
  if (!applicable.every(isCurrent)) return null;

  const byId = new Map(applicable.map((change) => [change.id, change]));
  const nodes = canvas.nodes.flatMap((node) => {
    const change = byId.get(node.id);
    if (!change) return [node];
    const record = change[applied];
    return record ? [cloneJson(record)] : [];
  });
  const indexOf = (change: CanvasNodeChange) => (applied === "before" ? change.beforeIndex : change.afterIndex);
  const returning = applicable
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
    name === CANVAS_LAYOUT_STAMP_FIELD || jsonEqual(left[name], right[name], isSameValue);
  return Object.keys(left).every(sameMember) && Object.keys(right).every((name) => name in left || sameMember(name));
}

/** Where an arrow runs is worked out anew whenever its cards move, and comes out by a hair elsewhere. */
function isSameValue(a: unknown, b: unknown): boolean {
  return Object.is(a, b) || (typeof a === "number" && typeof b === "number" && Math.abs(a - b) < ROUNDING);
}

const ROUNDING = 1e-6;

/** Whether a node is still what a step of the history left behind, in whatever words it is stored by now. */
function isUnchangedSince(record: CanvasNode, node: CanvasNode): boolean {
  if (isSameNode(record, node)) return true;
  const [left, right] = [normalizeNode(record), normalizeNode(node)];
  return left !== null && right !== null && (isSameNode(left, right) || isSameCourseApart(left, right));
}

/** Nothing about the arrow changed but its course, which follows the cards that it holds on to. */
export function isReroute({ before, after }: CanvasNodeChange): boolean {
  if (before?.type !== ARROW_NODE || !after) return false;
  const [left, right] = [normalizeNode(before), normalizeNode(after)];
  return left !== null && right !== null && isSameCourseApart(left, right);
}

function isSameCourseApart(a: CanvasNode, b: CanvasNode): boolean {
  return isBoundArrow(a) && isBoundArrow(b) && jsonEqual(contentOf(a), contentOf(b), isSameValue);
}

function isBoundArrow({ type, props }: CanvasNode): boolean {
  const { start, end } = asPlainObject(props["bindings"]);
  return type === ARROW_NODE && Boolean(start || end);
}

function placesOf(canvas: CanvasDocument): Map<string, number> {
  return new Map(canvas.nodes.map(({ id }, index) => [id, index]));
}
