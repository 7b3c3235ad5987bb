/*
 * Runs the dragging of nodes to another place in the outline, from the first press to the move
 * itself. The drag lives in the session's state: the start puts it there, each pointer move or
 * edge scroll replaces it with a new point and drop candidate, and the end clears it before an
 * allowed candidate is carried out. The candidate comes from a search by geometry for the node
 * under the pointer, followed by the controller's verdict on that place.
 */
import type { MindmapPlacement } from "../contracts/controller";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapLayoutNode } from "../contracts/layout";
import type { Point } from "../routing/geometry";
import { normalizeRect, type ScreenRect } from "./place-palette";
import type { SurfaceSession } from "./surface-session";
import type { DropCandidate, HierarchyDrag } from "./surface-state";

/** The upper and lower part of a node that mean "before" and "after" it, and how near the centre the root takes. */
const EDGE_SHARE = 0.34;

/**
 * The width in pixels of the strip along each side of the frame in which a held pointer scrolls
 * the map.
 */
const EDGE = 36;
/** Pixels a frame for each pixel nearer the edge. */
const EDGE_SPEED = 0.3;

type DropPlace = Pick<DropCandidate, "target" | "placement" | "rect">;

/** Starts to drag a node, with the others selected, to another place in the outline. */
export function startHierarchyDrag(session: SurfaceSession, event: PointerEvent, id: string): void {
  const source = session.node(id);
  const isMovable = source && source.kind !== "root" && source.capabilities.hierarchyDrag;
  if (!isMovable || !session.isWritable || session.state.drag) return;
  const { selectionIds, source: text } = session.snapshot;
  // The whole selection moves only if the grabbed node is part of it; otherwise that node goes
  // alone and group stays null.
  const group = selectionIds.length > 1 && selectionIds.includes(id) ? selectionIds : null;
  session.root?.setPointerCapture(event.pointerId);
  const point = { x: event.clientX, y: event.clientY };
  // The revision is kept from the start, so that later steps can tell whether the text has changed
  // during the drag.
  const drag = { pointerId: event.pointerId, source, group, revision: text.revision, point, candidate: null };
  session.store.set({ drag });
  session.select(id);
  scrollAtEdges(session);
}

export function moveHierarchyDrag(session: SurfaceSession, event: PointerEvent): void {
  const { drag } = session.state;
  if (drag?.pointerId !== event.pointerId) return;
  // What was to be moved may be another text by now.
  if (!session.isWritable || session.snapshot.source.revision !== drag.revision) {
    endHierarchyDrag(session, event, true);
    return;
  }
  aim(session, drag, { x: event.clientX, y: event.clientY });
}

/**
 * Stores the new point and its candidate in one update, so the two always belong together. A point
 * over no usable node sets the candidate to null.
 */
function aim(session: SurfaceSession, drag: HierarchyDrag, point: Point): void {
  const place = findDropPlace(session.snapshot.model.nodes, drag, point, (id) => session.meter.elementOf(id));
  session.store.set({ drag: { ...drag, point, candidate: place && checkPlace(session, drag, place) } });
}

/** Moves the map while something is held at the frame's edge: its place may lie out of view. */
function scrollAtEdges(session: SurfaceSession): void {
  // Asks for a new frame each time round and stops at the first frame that finds no drag, so
  // clearing the state is enough to end it.
  requestAnimationFrame(() => {
    const { drag, frame } = session.state;
    if (!drag) return;
    const { x, y } = session.framePoint({ clientX: drag.point.x, clientY: drag.point.y });
    const dx = edgeSpeed(x, frame.width);
    const dy = edgeSpeed(y, frame.height);
    if (dx !== 0 || dy !== 0) {
      const view = session.viewport.get();
      session.viewport.move({ ...view, x: view.x + dx, y: view.y + dy });
      // The map has slid under a pointer that may be resting, so the place beneath it is worked
      // out again without waiting for a move event.
      aim(session, drag, drag.point);
    }
    scrollAtEdges(session);
  });
}

/** Faster the nearer the edge; beyond it as fast as at it. */
function edgeSpeed(at: number, length: number): number {
  // Positive near the start, which shifts the map so that what lies before it comes into view, and
  // negative near the end. At 10 the speed is (36 - 10) * 0.3 = 7.8 pixels a frame; at -50 it is
  // capped at 36 * 0.3 = 10.8. With a length of 800, 790 gives -7.8.
  if (at < EDGE) return Math.min(EDGE, EDGE - at) * EDGE_SPEED;
  return -Math.max(0, Math.min(EDGE, at - length + EDGE)) * EDGE_SPEED;
}

export function endHierarchyDrag(session: SurfaceSession, event: PointerEvent, isCancelled = false): void {
  const { drag } = session.state;
  if (drag?.pointerId !== event.pointerId) return;
  if (session.root?.hasPointerCapture(event.pointerId)) session.root.releasePointerCapture(event.pointerId);
  // Clearing the state also stops the edge scrolling. The local drag still holds what the drop
  // needs.
  session.store.set({ drag: null });
  if (!isCancelled && drag.candidate?.allowed) void drop(session, drag, drag.candidate);
}

async function drop(session: SurfaceSession, drag: HierarchyDrag, { target, placement }: DropCandidate) {
  const { source, group, revision } = drag;
  const { controller, props } = session;
  if (group) {
    await session.report(controller.bulkMove({ destination: target.id, placement }));
  } else if (source.kind === "heading" && props.onHierarchyMove) {
    await session.report(props.onHierarchyMove(source, target, placement, revision), "Heading moved.");
  } else {
    const moved = controller.move({ source, destination: target, placement, expectedRevision: revision });
    await session.report(moved, source.kind === "heading" ? "Heading moved." : "Text moved.");
  }
  session.focusSoon();
}

function checkPlace(session: SurfaceSession, drag: HierarchyDrag, place: DropPlace): DropCandidate {
  const { target, placement } = place;
  const key = `${target.id}:${placement}`;
  // While the pointer stays on the same target and placement, the earlier verdict is reused and
  // the controller isn't asked again. Only the rectangle is renewed, since scrolling moves it.
  if (drag.candidate?.key === key) return { ...drag.candidate, rect: place.rect };
  const { controller } = session;
  const answer = drag.group
    ? controller.canBulkMove({ destination: target, placement })
    : controller.canMove({ source: drag.source, destination: target, placement });
  return { ...place, key, allowed: answer.ok, reason: answer.ok ? null : (answer.reason ?? "invalid-target") };
}

/** The place in the outline under the pointer. The first node there that can take what is dragged decides. */
export function findDropPlace(
  nodes: readonly MindmapLayoutNode[],
  drag: Pick<HierarchyDrag, "source" | "group">,
  point: Point,
  elementOf: (id: string) => HTMLElement | undefined,
): DropPlace | null {
  const dragged = new Set(drag.group ?? [drag.source.id]);
  // A single dragged heading among the nodes makes this a heading drag, with other targets and
  // placements than a drag of text alone.
  const isTextDrag = nodes.every((node) => !dragged.has(node.id) || isText(node));
  for (const target of nodes) {
    if (dragged.has(target.id)) continue;
    const isCandidate = isTextDrag
      ? target.kind === "heading" || (isText(target) && target.capabilities.hierarchyDrag)
      : target.kind === "heading" || target.kind === "root";
    const rect = isCandidate ? normalizeRect(elementOf(target.id)?.getBoundingClientRect()) : null;
    if (!rect || !isInside(point, rect)) continue;
    // The root has no before or after. Away from its centre the search ends with null instead of
    // trying the nodes that follow.
    if (target.id === MINDMAP_ROOT_ID) return isNearCentre(point, rect) ? { target, placement: "root", rect } : null;
    // Text dropped on a heading goes in as its last child wherever the pointer is; other pairs
    // depend on the height of the pointer within the target.
    const placement = isTextDrag && target.kind === "heading" ? "child-last" : placementAt(point, rect);
    return { target, placement, rect };
  }
  return null;
}

function placementAt({ y }: Point, { top, height }: ScreenRect): MindmapPlacement {
  // For a node 50 high with its top at 100, y = 110 gives 0.2 and means before, 125 gives 0.5 and
  // means child-last, and 140 gives 0.8 and means after. The minimum of 1 avoids a division by
  // zero for a flat node.
  const share = (y - top) / Math.max(1, height);
  if (share < EDGE_SHARE) return "before";
  return share > 1 - EDGE_SHARE ? "after" : "child-last";
}

function isNearCentre({ x, y }: Point, { left, top, width, height }: ScreenRect): boolean {
  // The share counts to either side of the centre, so a root 200 wide takes drops up to 68 pixels
  // left or right of its middle.
  const across = Math.abs(x - left - width / 2);
  const down = Math.abs(y - top - height / 2);
  return across <= EDGE_SHARE * width && down <= EDGE_SHARE * height;
}

function isInside({ x, y }: Point, { left, top, right, bottom }: ScreenRect): boolean {
  return x >= left && x <= right && y >= top && y <= bottom;
}

function isText(node: MindmapLayoutNode): boolean {
  return node.kind === "block" || node.kind === "more";
}
