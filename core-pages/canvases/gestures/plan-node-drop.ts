import { ARROW_NODE, FRAME_CONTENT_PADDING, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { expandFrameBoundsToInclude, findContainingFrame } from "../../../ui/records/canvas/frames";
import { collapsedPileMemberIds, pileForMember, textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasRect } from "../../../ui/records/canvas/types";
import { growFramesForMoves, pushDownOverlaps } from "../arrange/make-room";
import type { CanvasNodeChange, CanvasPatch } from "../contracts/patch";
import { pileDropTarget } from "../editor/node-operations";
import { addToPile, removeFromPile } from "../piles/pile-operations";
import { PILE_REGION_MARGIN } from "./constants";

/** What was dragged, as it was when the drag began. */
export interface NodeDrag {
  /** The node under the pointer. */
  readonly nodeId: string;
  /** Every node that moved with the pointer, that one included, and where it lay. Frames and what they carry aren't here. */
  readonly origins: ReadonlyMap<string, CanvasRect>;
  readonly startFrameIds: ReadonlyMap<string, string | null>;
  readonly frames: readonly CanvasNode[];
}

export interface NodeDropOptions {
  /** Frames keep what they hold, and nothing makes room. */
  readonly suppressed: boolean;
  /** Cards that the dropped ones cover move down. */
  readonly makesRoom: boolean;
}

/** What a drop changes besides the places of the dragged nodes: who belongs to which pile and frame, and who makes room. */
export function planNodeDrop(
  nodes: readonly CanvasNode[],
  { nodeId, origins, startFrameIds, frames }: NodeDrag,
  { suppressed, makesRoom }: NodeDropOptions,
): CanvasPatch {
  const dragged = nodes.filter(({ id }) => origins.has(id));
  const touched = dragged.find(({ id }) => id === nodeId);
  if (!touched) return { add: [], set: {}, remove: [] };
  const pile = pileDropTarget(nodes, touched);
  if (pile) {
    const joined = addToPile(nodes, pile.id, [...origins.keys()], Object.fromEntries(origins));
    if (joined.status === "ok") return joined.patch;
  }

  const patch = new GrowingPatch(nodes);
  for (const node of dragged) {
    const owner = pileForMember(nodes, node.id);
    if (owner && isOutsidePile(owner, node, nodes)) {
      const left = removeFromPile(patch.applied(), owner.id, [node.id]);
      if (left.status === "ok") patch.add(left.patch);
    }
  }
  for (const node of dragged) {
    const frameId = suppressed ? (startFrameIds.get(node.id) ?? null) : (findContainingFrame(node, frames)?.id ?? null);
    patch.moveToFrame(node.id, frameId);
    const frame = !suppressed && node.type !== ARROW_NODE && patch.get(frameId);
    if (frame) patch.set(frame.id, expandFrameBoundsToInclude(frame, node, FRAME_CONTENT_PADDING));
  }
  if (makesRoom && !suppressed && touched.type !== ARROW_NODE) patch.makeRoomFor(nodeId);
  return patch.result();
}

/** Puts nodes into the frames that they lie in. The frames stay as large as they are. */
export function planFrameMembership(nodes: readonly CanvasNode[], ids: ReadonlySet<string>): CanvasPatch {
  const patch = new GrowingPatch(nodes);
  const frames = nodes.filter(({ type }) => type === FRAME_NODE);
  for (const node of nodes)
    if (ids.has(node.id)) patch.moveToFrame(node.id, findContainingFrame(node, frames)?.id ?? null);
  return patch.result();
}

/** A card leaves an open pile when its middle is dropped outside of the pile's area. */
function isOutsidePile(pile: CanvasNode, node: CanvasNode, nodes: readonly CanvasNode[]): boolean {
  if (pile.props["collapsed"] !== false || isCanvasNodeLocked(pile)) return false;
  const area = (pile.props["region"] as CanvasRect | undefined) ?? areaAround(pile, node, nodes);
  const x = node.x + node.width / 2;
  const y = node.y + node.height / 2;
  return x < area.x || x > area.x + area.width || y < area.y || y > area.y + area.height;
}

function areaAround(pile: CanvasNode, node: CanvasNode, nodes: readonly CanvasNode[]): CanvasRect {
  const members = new Set(textIds(pile.props["memberIds"]));
  const around = [pile, ...nodes.filter(({ id }) => members.has(id) && id !== node.id)];
  const x = Math.min(...around.map((rect) => rect.x)) - PILE_REGION_MARGIN;
  const y = Math.min(...around.map((rect) => rect.y)) - PILE_REGION_MARGIN;
  const right = Math.max(...around.map((rect) => rect.x + rect.width)) + PILE_REGION_MARGIN;
  const bottom = Math.max(...around.map((rect) => rect.y + rect.height)) + PILE_REGION_MARGIN;
  return { x, y, width: right - x, height: bottom - y };
}

/** A patch that is made in steps, each of which sees what those before it changed. */
class GrowingPatch {
  private readonly changes = new Map<string, CanvasNodeChange>();
  private readonly removed = new Set<string>();
  private readonly added: CanvasNode[] = [];
  private readonly byId: Map<string, CanvasNode>;

  constructor(nodes: readonly CanvasNode[]) {
    this.byId = new Map(nodes.map((node) => [node.id, node]));
  }

  get(id: string | null): CanvasNode | undefined {
    return id === null ? undefined : this.byId.get(id);
  }

  applied(): readonly CanvasNode[] {
    return [...this.byId.values()];
  }

  set(id: string, change: CanvasNodeChange | null): void {
    const node = this.byId.get(id);
    if (!node || !change) return;
    const members = Object.entries(change) as [keyof CanvasNodeChange, unknown][];
    if (members.every(([member, value]) => node[member] === value)) return;
    this.byId.set(id, { ...node, ...change });
    this.changes.set(id, { ...this.changes.get(id), ...change });
  }

  add({ add, set, remove }: CanvasPatch): void {
    for (const [id, change] of Object.entries(set)) this.set(id, change);
    for (const id of remove) {
      this.byId.delete(id);
      this.changes.delete(id);
      this.removed.add(id);
    }
    for (const node of add) {
      this.byId.set(node.id, node);
      this.added.push(node);
    }
  }

  /** Puts a node into one frame and takes it out of all others. */
  moveToFrame(nodeId: string, frameId: string | null): void {
    for (const { id, type, props } of this.byId.values()) {
      if (type !== FRAME_NODE) continue;
      const childIds = textIds(props["childIds"]);
      const isChild = childIds.includes(nodeId);
      if (isChild === (id === frameId)) continue;
      const next = isChild ? childIds.filter((child) => child !== nodeId) : [...childIds, nodeId];
      this.set(id, { props: { ...props, childIds: next } });
    }
  }

  makeRoomFor(nodeId: string): void {
    const nodes = this.applied();
    const hidden = collapsedPileMemberIds(nodes);
    const shown = nodes.filter(({ id }) => !hidden.has(id));
    const moves = pushDownOverlaps(shown, nodeId);
    for (const { id, ...bounds } of growFramesForMoves(shown, moves)) this.set(id, bounds);
    for (const { id, x, y } of moves) this.set(id, { x, y });
  }

  result(): CanvasPatch {
    return { add: this.added, set: Object.fromEntries(this.changes), remove: [...this.removed] };
  }
}
