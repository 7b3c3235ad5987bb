import { asPlainObject } from "../../../shared/json/values";
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked, nextCanvasNodeId } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint, CanvasProps } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import { boundsOf } from "../editor/node-forms";

/** What goes along with some nodes: what lies in their frames and piles, and the arrows between them. */
export function nodesToCopy(nodes: readonly CanvasNode[], ids: Iterable<string>): readonly CanvasNode[] {
  const taken = new Set(ids);
  // Frames hold piles, and never the other way round.
  for (const field of ["childIds", "memberIds"]) {
    for (const { id, props } of nodes) if (taken.has(id)) for (const inner of textIds(props[field])) taken.add(inner);
  }
  const joins = ({ type, props }: CanvasNode) => type === ARROW_NODE && endsOf(props).every((id) => taken.has(id));
  return nodes.filter((node) => taken.has(node.id) || joins(node));
}

/**
 * What leaves the board when some nodes are cut: all that was copied, or it would be there twice after the paste. A
 * locked frame stays, and keeps its content.
 */
export function nodesToCut(nodes: readonly CanvasNode[], ids: readonly string[]): readonly string[] {
  const locked = new Set(nodes.filter(isCanvasNodeLocked).map(({ id }) => id));
  const leaving = nodesToCopy(
    nodes,
    ids.filter((id) => !locked.has(id)),
  );
  return [...new Set([...ids, ...leaving.map(({ id }) => id)])];
}

/** The nodes with other paths on the cards of files. */
export function withFilesAt(nodes: readonly CanvasNode[], pathOf: (path: string) => string): readonly CanvasNode[] {
  return nodes.map((node) => {
    const target = normalizeItemCardTarget(node.props["target"]);
    const path = target?.kind === "asset" ? pathOf(target.path) : null;
    if (target?.kind !== "asset" || path === target.path) return node;
    return { ...node, props: { ...node.props, target: { ...asPlainObject(node.props["target"]), path } } };
  });
}

/** Copied nodes as new ones, with their top-left corner at a place. What they knew of others, they forget. */
export function makeCopies(copied: readonly CanvasNode[], place: CanvasPoint): readonly CanvasNode[] {
  const ids = new Map(copied.map(({ id, type }) => [id, nextCanvasNodeId(type)]));
  const corner = boundsOf(copied);
  const by = { x: place.x - corner.x, y: place.y - corner.y };
  return copied.map(({ id, type, x, y, width, height, props }) => {
    const moved = { x: x + by.x, y: y + by.y, width, height };
    return { id: ids.get(id)!, type, ...moved, props: copyProps(props, ids, by) };
  });
}

function copyProps(props: CanvasProps, ids: ReadonlyMap<string, string>, by: CanvasPoint): CanvasProps {
  // A copy has yet to be put where it belongs.
  const { locked: _, ...copy } = props as Record<string, unknown>;
  for (const field of ["childIds", "memberIds"]) {
    if (field in copy) copy[field] = textIds(copy[field]).flatMap((id) => ids.get(id) ?? []);
  }
  if ("region" in copy) copy["region"] = moveRect(copy["region"], by);
  if ("homes" in copy) {
    const homes = Object.entries(asPlainObject(copy["homes"]));
    copy["homes"] = Object.fromEntries(
      homes.flatMap(([id, home]) => (ids.has(id) ? [[ids.get(id)!, moveRect(home, by)]] : [])),
    );
  }
  if ("bindings" in copy) {
    const { start, end } = asPlainObject(copy["bindings"]);
    const rebind = (anchor: unknown) => {
      const nodeId = ids.get(nodeIdOf(anchor));
      return nodeId ? { ...asPlainObject(anchor), nodeId } : null;
    };
    copy["bindings"] = { start: rebind(start), end: rebind(end) };
  }
  return copy;
}

/** An end that holds on to nothing has no id among the taken ones. */
function endsOf(props: CanvasProps): readonly string[] {
  const { start, end } = asPlainObject(props["bindings"]);
  return [nodeIdOf(start), nodeIdOf(end)];
}

function nodeIdOf(anchor: unknown): string {
  return String(asPlainObject(anchor)["nodeId"] ?? "");
}

function moveRect(rect: unknown, by: CanvasPoint): unknown {
  const { x, y, ...rest } = asPlainObject(rect);
  return typeof x === "number" && typeof y === "number" ? { ...rest, x: x + by.x, y: y + by.y } : rect;
}
