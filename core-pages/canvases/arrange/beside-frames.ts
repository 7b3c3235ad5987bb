/*
 * Keeps a fresh layout from landing on a frame that its cards don't belong to. The cards are
 * treated as one block: if any of them covers a standing frame, the block's bounds are slid along
 * one axis to the nearest free place, and every move is shifted by the same amount. If nothing has
 * to change, the very array that came in is returned, and the caller compares the two to learn
 * whether the cards were moved aside.
 */
import { arrowNodeRect } from "../../../ui/records/canvas/arrows";
import { ARROW_NODE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { collapsedPileMemberIds } from "../../../ui/records/canvas/memberships";
import type { CanvasNode, CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";
import { boundsOf, overlaps } from "../editor/node-forms";
import type { NodeMove } from "./layouts";
import { ARRANGE_GAP } from "./limits";
import { framesByChild } from "./selection";

/**
 * Where cards are laid out on a frame that isn't theirs, all of them move on to the nearest place where they cover
 * nothing. Cards in a frame stay there: it grows with them.
 */
export function besideFrames(nodes: readonly CanvasNode[], moves: readonly NodeMove[]): readonly NodeMove[] {
  const frames = framesByChild(nodes);
  if (moves.length === 0 || moves.some(({ id }) => frames.has(id))) return moves;
  const moving = new Map(moves.map((move) => [move.id, move]));
  const hidden = collapsedPileMemberIds(nodes);
  // What the block must not cover: neither arrows nor the members of collapsed piles take up room,
  // and the moving cards leave their old places.
  const standing = nodes.filter(({ id, type }) => type !== ARROW_NODE && !moving.has(id) && !hidden.has(id));
  const cards = nodes.flatMap((node) => {
    const place = moving.get(node.id);
    return place ? [{ ...arrowNodeRect(node), x: place.x, y: place.y }] : [];
  });
  const isCovered = (frame: CanvasNode) => cards.some((card) => overlaps(card, arrowNodeRect(frame)));
  // Only a covered frame sets this off, but the new place then avoids the other standing nodes
  // too.
  if (!standing.some((node) => node.type === FRAME_NODE && isCovered(node))) return moves;
  const bounds = boundsOf(cards);
  const free = nearestFreePlace(bounds, standing.map(arrowNodeRect));
  return moves.map(({ id, x, y }) => ({ id, x: x + free.x - bounds.x, y: y + free.y - bounds.y }));
}

/** Straight beside, below or above, with a gap around it. */
function nearestFreePlace(rect: CanvasRect, taken: readonly CanvasRect[]): CanvasPoint {
  const { x, y, width, height } = rect;
  const spaced = taken.map((other) => ({
    x: other.x - ARRANGE_GAP,
    y: other.y - ARRANGE_GAP,
    width: other.width + 2 * ARRANGE_GAP,
    height: other.height + 2 * ARRANGE_GAP,
  }));
  // Giving the block the other's x and width leaves only the vertical overlap to decide, which
  // finds all it could meet when sliding sideways.
  const inRow = spaced.filter((other) => overlaps({ ...rect, x: other.x, width: other.width }, other));
  const inColumn = spaced.filter((other) => overlaps({ ...rect, y: other.y, height: other.height }, other));
  const columns = inRow.map((other) => ({ from: other.x, to: other.x + other.width }));
  const rows = inColumn.map((other) => ({ from: other.y, to: other.y + other.height }));
  const places = [
    { x: firstFree(x, width, columns), y },
    { x, y: firstFree(y, height, rows) },
    { x: lastFree(x, width, columns), y },
    { x, y: lastFree(y, height, rows) },
  ];
  const distance = (place: CanvasPoint) => Math.hypot(place.x - x, place.y - y);
  // On a tie the earlier entry stays, so right is preferred to below, left and above.
  return places.reduce((nearest, place) => (distance(place) < distance(nearest) ? place : nearest));
}

interface Span {
  readonly from: number;
  readonly to: number;
}

/** The first start from here on where a length meets none of the spans. */
function firstFree(start: number, length: number, spans: readonly Span[]): number {
  const inOrder = spans.toSorted((a, b) => a.from - b.from);
  // One pass is enough because the spans are sorted by their start. From 5 with length 4, a span
  // of 0 to 10 moves the start to 10; merely touching an edge is allowed.
  return inOrder.reduce((at, { from, to }) => (at < to && from < at + length ? to : at), start);
}

/** The same, going back. */
function lastFree(start: number, length: number, spans: readonly Span[]): number {
  // Negating the axis turns going back into going forward: from 5 with length 4, a span of 0 to 10
  // gives -4, so the length ends right at 0.
  const mirrored = spans.map(({ from, to }) => ({ from: -to, to: -from }));
  return -firstFree(-start - length, length, mirrored) - length;
}
