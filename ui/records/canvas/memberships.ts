import { asPlainObject, isPlainObject, type PlainObject, readNumber } from "../../../shared/json/values";
import { FRAME_NODE, PILE_NODE, PILEABLE_TYPES } from "./constants";
import type { CanvasNode, CanvasProps, CanvasRect } from "./types";

// Who belongs to whom: cards to piles, and everything but frames to frames. A node has one pile and one frame
// at most; where a file says otherwise, the later owner in the order of the nodes keeps it.

/** Whether cards of this type may join a pile. */
export function isPileableType(type: string): boolean {
  return PILEABLE_TYPES.includes(type);
}

/** Piles reduced to the cards they really hold. An empty pile goes. */
export function normalizePileMemberships(nodes: readonly CanvasNode[]): readonly CanvasNode[] {
  if (!Array.isArray(nodes) || nodes.length === 0) return [];
  if (!nodes.some((node) => node.type === PILE_NODE)) return nodes;
  const cards = new Set(nodes.filter((node) => isPileableType(node.type)).map((node) => node.id));
  const owners = ownersOf(nodes, PILE_NODE, "memberIds", cards);
  return nodes.flatMap((node, index) => {
    if (node.type !== PILE_NODE) return [node];
    const memberIds = ownedIds(node, "memberIds", index, owners);
    if (memberIds.length === 0) return [];
    const stored = asPlainObject(node.props["homes"]);
    const homes = Object.fromEntries(
      memberIds.flatMap((id) => (Object.hasOwn(stored, id) ? [[id, stored[id]] as const] : [])),
    );
    return [{ ...node, props: { ...node.props, memberIds, homes } }];
  });
}

/** Frames reduced to the nodes they really hold. An empty frame stays. */
export function normalizeFrameMemberships(nodes: readonly CanvasNode[]): readonly CanvasNode[] {
  if (!Array.isArray(nodes) || nodes.length === 0) return [];
  const candidates = new Set(nodes.filter((node) => node.type !== FRAME_NODE).map((node) => node.id));
  const owners = ownersOf(nodes, FRAME_NODE, "childIds", candidates);
  return nodes.map((node, index) => {
    if (node.type !== FRAME_NODE) return node;
    const childIds = ownedIds(node, "childIds", index, owners);
    const before = node.props["childIds"];
    const isSame =
      Array.isArray(before) && before.length === childIds.length && childIds.every((id, at) => id === before[at]);
    return isSame ? node : { ...node, props: { ...node.props, childIds } };
  });
}

/** The cards hidden in collapsed piles. Takes stored nodes and nodes of the canvas component. */
export function collapsedPileMemberIds(
  nodes: readonly { readonly type?: string; readonly props?: CanvasProps; readonly data?: object }[],
): Set<string> {
  const hidden = new Set<string>();
  for (const node of nodes) {
    if (node.type !== PILE_NODE) continue;
    const props = asPlainObject(node.props ?? asPlainObject(node.data)["props"]);
    if (props["collapsed"] !== false) for (const id of textIds(props["memberIds"])) hidden.add(id);
  }
  return hidden;
}

/** The id of the frame that holds a node. */
export function frameIdForChild(nodes: readonly CanvasNode[], id: string): string | null {
  return nodes.find((node) => node.type === FRAME_NODE && textIds(node.props["childIds"]).includes(id))?.id ?? null;
}

/** The pile that holds a card. */
export function pileForMember(nodes: readonly CanvasNode[], id: string): CanvasNode | null {
  return nodes.find((node) => node.type === PILE_NODE && textIds(node.props["memberIds"]).includes(id)) ?? null;
}

/** The props that a stored pile means, before its members are compared with the other nodes. */
export function normalizePileProps(props: CanvasProps): CanvasProps {
  const { title, collapsed, homes, faceSize, region } = props;
  const memberIds = [...new Set(textIds(props["memberIds"]))];
  const stored = asPlainObject(homes);
  const rects = memberIds.flatMap((id) => {
    const rect = Object.hasOwn(stored, id) ? rectOf(stored[id]) : null;
    return rect ? [[id, rect] as const] : [];
  });
  const face = isPlainObject(faceSize) ? rectOf({ x: 0, y: 0, ...faceSize }) : null;
  const area = rectOf(region);
  const pile: PlainObject = {
    ...props,
    title: typeof title === "string" ? title : "",
    memberIds,
    collapsed: collapsed !== false,
    homes: Object.fromEntries(rects),
    faceSize: face && { width: face.width, height: face.height },
    region: area,
  };
  if (!face) delete pile["faceSize"];
  if (!area) delete pile["region"];
  return pile;
}

/** The non-blank texts of a stored list of ids. */
export function textIds(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((id) => typeof id === "string" && id.trim() !== "") : [];
}

function rectOf(value: unknown): CanvasRect | null {
  if (!isPlainObject(value)) return null;
  const [x, y, width, height] = ["x", "y", "width", "height"].map((field) => {
    const member = value[field];
    return member === null || member === "" ? Number.NaN : readNumber(member);
  }) as [number, number, number, number];
  if (![x, y, width, height].every(Number.isFinite)) return null;
  return { x, y, width: Math.max(0, width), height: Math.max(0, height) };
}

/** For each candidate the place of its last owner in the node list. Ids may repeat, places don't. */
function ownersOf(
  nodes: readonly CanvasNode[],
  type: string,
  field: string,
  candidates: ReadonlySet<string>,
): Map<string, number> {
  const owners = new Map<string, number>();
  for (const [index, node] of nodes.entries()) {
    if (node.type !== type) continue;
    for (const id of textIds(node.props[field])) if (candidates.has(id)) owners.set(id, index);
  }
  return owners;
}

function ownedIds(node: CanvasNode, field: string, index: number, owners: ReadonlyMap<string, number>): string[] {
  return [...new Set(textIds(node.props[field]))].filter((id) => owners.get(id) === index);
}
