import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import { FRAME_CONTENT_PADDING } from "../../../ui/records/canvas/constants";
import { expandFrameBoundsToInclude } from "../../../ui/records/canvas/frames";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasRect } from "../../../ui/records/canvas/types";
import { sameRect } from "../editor/node-forms";
import type { NodeMove } from "./layouts";
import { MAX_PUSHES, PUSH_DOWN_GAP } from "./limits";
import { framesByChild, isArrangeable } from "./selection";

// What gives way when cards move: frames grow around them, and cards below a dropped one make room.

/** The new bounds of a frame. */
export interface FrameBounds extends CanvasRect {
  readonly id: string;
}

/** The frames that must grow so that their moved nodes stay inside. */
export function growFramesForMoves(
  nodes: readonly CanvasNode[],
  moves: readonly NodeMove[],
  padding: number = FRAME_CONTENT_PADDING,
): FrameBounds[] {
  if (moves.length === 0) return [];
  const places = new Map(moves.map((move) => [move.id, move]));
  const frames = framesByChild(nodes);
  const grown = new Map<string, CanvasNode>();
  for (const node of nodes) {
    const place = places.get(node.id);
    const frame = place && frames.get(node.id);
    if (!frame) continue;
    const current = grown.get(frame.id) ?? { ...frame, ...arrowNodeRect(frame) };
    const moved = { ...node, ...arrowNodeRect(node), x: place.x, y: place.y };
    grown.set(frame.id, { ...current, ...expandFrameBoundsToInclude(current, moved, padding) });
  }
  const stored = new Map([...frames.values()].map((frame) => [frame.id, arrowNodeRect(frame)]));
  return [...grown.values()].flatMap(({ id, x, y, width, height }) =>
    sameRect({ x, y, width, height }, stored.get(id)!) ? [] : [{ id, x, y, width, height }],
  );
}

/** Moves what a dropped card covers below it, and so on down. Locked cards stay. */
export function pushDownOverlaps(
  nodes: readonly CanvasNode[],
  movedId: string,
  gap: number = PUSH_DOWN_GAP,
): NodeMove[] {
  const cards = nodes
    .filter(isArrangeable)
    .map((node) => ({ id: node.id, isLocked: isCanvasNodeLocked(node), ...arrowNodeRect(node) }));
  const dropped = cards.find(({ id }) => id === movedId);
  if (!dropped) return [];
  const pushed = new Set<(typeof cards)[number]>();
  const queue = [dropped];
  let pushes = 0;
  for (let next = 0; next < queue.length && pushes < MAX_PUSHES; next++) {
    const upper = queue[next]!;
    const below = upper.y + upper.height + gap;
    for (const card of cards) {
      if (card === upper || card === dropped || card.isLocked || !isCovered(card, upper, below)) continue;
      card.y = below;
      pushes++;
      pushed.add(card);
      queue.push(card);
    }
  }
  return [...pushed].map(({ id, x, y }) => ({ id, x, y }));
}

/** Cards side by side don't disturb each other, however near; one below another keeps its distance. */
function isCovered(card: CanvasRect, upper: CanvasRect, below: number): boolean {
  const isAside = card.x >= upper.x + upper.width || card.x + card.width <= upper.x;
  return !isAside && card.y < below && card.y + card.height > upper.y;
}
