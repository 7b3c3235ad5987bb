/*
 * Works out what an edit does to a board's list of nodes, and what a drag would do if it ended
 * now. The edits build on mapChanged, withProps and placeFlowNode, which hand back the object they
 * got when there is nothing to change, so identity tells whether a node is new. Nodes are turned
 * into plain geometry for questions of place and size. Membership is stored by id in the props of
 * frames and piles, so taking a node away also means taking its id out of those lists.
 */
import { asPlainObject } from "../../../shared/json/values";
import { ARROW_NODE, FRAME_CONTENT_PADDING, FRAME_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { expandFrameBoundsToInclude, findContainingFrame } from "../../../ui/records/canvas/frames";
import { collapsedPileMemberIds, isPileableType, textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint, CanvasProps, CanvasRect } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import type { CanvasPatch } from "../contracts/patch";
import type { FrameDropFeedback } from "../contracts/view";
import { flowNodeToCanvasNode, placeFlowNode, sameRect } from "./node-forms";

// Changes of the node list. Each gives a new list, or the same one where nothing changed, and leaves the nodes that
// it doesn't touch the same objects: the component draws only what is new.

/** A node with other props. */
export function withProps(node: CanvasBoardNode, props: CanvasProps): CanvasBoardNode {
  // Props are compared by identity, so an equal copy still makes a new node.
  return props === node.data.props ? node : { ...node, data: { ...node.data, props } };
}

export interface FrameDrop {
  readonly frames: readonly CanvasNode[];
  readonly node: CanvasNode | null | undefined;
  /** The frame that held the node when the drag began. */
  readonly originalFrameId: string | null;
  /** The person asks that the node stays in its frame, or out of all. */
  readonly suppressed: boolean;
}

/** What a frame says while a node is dragged. */
export function frameDropFeedback(drop: FrameDrop): FrameDropFeedback | null {
  const { frames, node, originalFrameId, suppressed } = drop;
  if (!node || node.type === FRAME_NODE) return null;
  const container = findContainingFrame(node, frames);
  const start = frames.find((frame) => frame.id === originalFrameId) ?? null;
  // While suppressed, the frame of origin speaks even if the node already lies over another one.
  // Otherwise the frame under the node comes first, and the origin speaks only once the node has
  // left all frames.
  const shown = suppressed ? (start ?? container) : (container ?? start);
  if (!shown) return null;
  const say = (mode: FrameDropFeedback["mode"], label: string, targetFrameId: string | null): FrameDropFeedback => ({
    frameId: shown.id,
    mode,
    label,
    targetFrameId,
    suppressed,
  });
  if (suppressed) return say("suppressed", start ? "Membership unchanged" : "Keep outside frame", originalFrameId);
  if (!container) return say("remove", "Release to remove from frame", null);
  // Without a starting frame `start?.id` is undefined, which differs from the container's id, so
  // that case comes in here too and is told as "add".
  if (container.id !== start?.id) {
    return start
      ? say("transfer", "Release to move to this frame", container.id)
      : say("add", "Release to add to frame", container.id);
  }
  // Arrows don't make a frame grow, neither here nor in addNodesWithFrameMembership.
  if (node.type === ARROW_NODE) return null;
  const grown = expandFrameBoundsToInclude(container, node, FRAME_CONTENT_PADDING);
  if (!grown || sameRect(grown, container)) return null;
  return say("grow", "Frame will grow to contain this item", container.id);
}

/** The list with new nodes at its end, each in the frame it lies in. */
export function addNodesWithFrameMembership(nodes: CanvasNodeList, added: CanvasNodeList): CanvasNodeList {
  // Only frames already on the board are searched. A frame that is itself being added brings its
  // children along in its `childIds`.
  const frames = nodes.filter((node) => node.type === FRAME_NODE).map(flowNodeToCanvasNode);
  // One owner for each id, so that a node doesn't end up in two frames. When two entries of
  // `added` claim the same id, the later one wins.
  const owners = new Map<string, string>();
  const grown = new Map<string, CanvasNode>();
  for (const node of added) {
    if (node.type === FRAME_NODE) {
      for (const id of textIds(node.data.props["childIds"])) owners.set(id, node.id);
      continue;
    }
    const form = flowNodeToCanvasNode(node);
    const frame = findContainingFrame(form, frames);
    if (!frame) continue;
    owners.set(node.id, frame.id);
    if (node.type === ARROW_NODE) continue;
    // Growth adds up: the second node in a frame starts from the bounds that the first one left,
    // not from the frame's old ones.
    const before = grown.get(frame.id) ?? frame;
    grown.set(frame.id, { ...before, ...expandFrameBoundsToInclude(before, form, FRAME_CONTENT_PADDING) });
  }
  const all = [...nodes, ...added];
  if (owners.size === 0) return all;
  return all.map((node) => {
    if (node.type !== FRAME_NODE) return node;
    const before = textIds(node.data.props["childIds"]);
    // An id without a new owner stays where it is. With owners c → f2, a frame f1 holding [a, c]
    // keeps [a], and f2 gets c through `own`.
    const kept = before.filter((id) => (owners.get(id) ?? node.id) === node.id);
    const own = [...owners].flatMap(([id, owner]) => (owner === node.id && !kept.includes(id) ? [id] : []));
    const isSame = own.length === 0 && kept.length === before.length;
    const next = isSame ? node : withProps(node, { ...node.data.props, childIds: [...kept, ...own] });
    const bounds = grown.get(node.id);
    return bounds ? placeFlowNode(next, rectOf(bounds)) : next;
  });
}

/** Frames forget these nodes. */
export function removeFrameChildren(nodes: CanvasNodeList, ids: ReadonlySet<string>): CanvasNodeList {
  return mapChanged(nodes, (node) => {
    const children = node.data.props["childIds"];
    // Looks at the list itself and not at the node's type. Returning the node when none of its ids
    // match keeps untouched frames the same objects.
    if (!Array.isArray(children) || !children.some((id) => ids.has(id))) return node;
    return withProps(node, { ...node.data.props, childIds: children.filter((id) => !ids.has(id)) });
  });
}

/** Piles forget these cards. One that has none left goes. */
export function removePileMembers(nodes: CanvasNodeList, ids: ReadonlySet<string>): CanvasNodeList {
  // Filled while mapChanged runs, so it can be read only after that call.
  const emptied = new Set<string>();
  const next = mapChanged(nodes, (node) => {
    if (node.type !== PILE_NODE) return node;
    const before = textIds(node.data.props["memberIds"]);
    const memberIds = before.filter((id) => !ids.has(id));
    // A pile that loses nothing returns here, so one that was empty before is not counted as
    // emptied and stays on the board.
    if (memberIds.length === before.length) return node;
    if (memberIds.length === 0) emptied.add(node.id);
    const homes = Object.entries(asPlainObject(node.data.props["homes"])).filter(([id]) => !ids.has(id));
    return withProps(node, { ...node.data.props, memberIds, homes: Object.fromEntries(homes) });
  });
  if (emptied.size === 0) return next;
  // A pile that goes may itself be the child of a frame, so its id has to leave `childIds` as
  // well.
  return removeFrameChildren(
    next.filter((node) => !emptied.has(node.id)),
    emptied,
  );
}

/** Makes a patch's change. `make` turns its new nodes into nodes of the board. */
export function applyNodePatch(
  nodes: CanvasNodeList,
  patch: CanvasPatch,
  make: (added: readonly CanvasNode[]) => CanvasNodeList,
): CanvasNodeList {
  // Removal comes first, so a change to a removed node has no effect. Frames are cleared last,
  // over the added nodes too, so a new frame doesn't keep the id of a removed node.
  const removed = new Set(patch.remove);
  const kept = removed.size === 0 ? nodes : nodes.filter((node) => !removed.has(node.id));
  const changed = mapChanged(kept, (node) => {
    // Ids are free text: without the check for an own key, one like "constructor" would find an
    // inherited member.
    const change = Object.hasOwn(patch.set, node.id) ? patch.set[node.id] : undefined;
    if (!change) return node;
    const { props, ...rect } = change;
    // placeFlowNode spreads the change over the present bounds, where a key set to undefined would
    // wipe out the number it should leave alone.
    const placed = placeFlowNode(node, withoutUndefined(rect));
    return props ? withProps(placed, props) : placed;
  });
  const all = patch.add.length === 0 ? changed : [...changed, ...make(patch.add)];
  return removed.size === 0 ? all : removeFrameChildren(all, removed);
}

/** The pile that takes a card which is let go here. */
export function pileDropTarget(nodes: readonly CanvasNode[], node: CanvasNode | null | undefined): CanvasNode | null {
  if (!node || !isPileableType(node.type) || isCanvasNodeLocked(node)) return null;
  // The centre of the card decides, not its edges: a card at x 100 with width 200 counts as lying
  // at 200. A pile without a `collapsed` value takes cards like a collapsed one, and where piles
  // overlap the last in the list gets the card.
  const hidden = collapsedPileMemberIds(nodes);
  const centre = { x: node.x + node.width / 2, y: node.y + node.height / 2 };
  const takes = (pile: CanvasNode) =>
    pile.type === PILE_NODE &&
    pile.id !== node.id &&
    !hidden.has(pile.id) &&
    pile.props["collapsed"] !== false &&
    !isCanvasNodeLocked(pile) &&
    containsPoint(pile, centre);
  return nodes.findLast(takes) ?? null;
}

/** The node under the end of an arrow. */
export function topNodeAtPoint(nodes: CanvasNodeList, point: CanvasPoint, exceptId?: string): CanvasBoardNode | null {
  let top: CanvasBoardNode | null = null;
  for (const node of nodes) {
    if (node.type === ARROW_NODE || node.id === exceptId || node.hidden) continue;
    if (!containsPoint(flowNodeToCanvasNode(node), point)) continue;
    // On equal layers the later node wins. A card at 2 beats a frame at 0 wherever the two stand
    // in the list.
    if (!top || layerOf(node) >= layerOf(top)) top = node;
  }
  return top;
}

export function mapChanged(nodes: CanvasNodeList, change: (node: CanvasBoardNode) => CanvasBoardNode): CanvasNodeList {
  let hasChanged = false;
  const next = nodes.map((node) => {
    const changed = change(node);
    if (changed !== node) hasChanged = true;
    return changed;
  });
  return hasChanged ? next : nodes;
}

function layerOf(node: CanvasBoardNode): number {
  // The fallback for nodes without a finite zIndex puts frames below the rest.
  return Number.isFinite(node.zIndex) ? node.zIndex! : node.type === FRAME_NODE ? 0 : 2;
}

function containsPoint(rect: CanvasRect, { x, y }: CanvasPoint): boolean {
  // The border belongs to the rectangle, so a point on an edge shared by two nodes lies in both.
  return x >= rect.x && x <= rect.x + rect.width && y >= rect.y && y <= rect.y + rect.height;
}

function rectOf({ x, y, width, height }: CanvasRect): CanvasRect {
  return { x, y, width, height };
}

function withoutUndefined(rect: Partial<CanvasRect>): Partial<CanvasRect> {
  return Object.fromEntries(Object.entries(rect).filter(([, value]) => value !== undefined));
}
