import type { CanvasPoint, CanvasRect } from "../../../ui/records/canvas/types";

/** So many places are tried in each direction, from edge to edge. */
const TRIES = 12;
/** Leaves room for the name of a frame. */
const LARGE_GAP = 48;

/**
 * The place nearest to the middle of an area at which a card covers nothing. Where none shows all of it, a quarter may
 * lie beyond an edge. Null when there is no such place either.
 */
export function findFreePlace(area: CanvasRect, size: CardSize, taken: readonly CanvasRect[]): CanvasPoint | null {
  return findPlace(area, size, taken, 0) ?? findPlace(area, size, taken, 1 / 4);
}

/** The same for a group or a large card, with nothing beyond an edge. Where there is no room, it goes below what stands there. */
export function findLargePlace(area: CanvasRect, size: CardSize, taken: readonly CanvasRect[]): CanvasPoint {
  const free = findPlace(area, size, taken, 0);
  if (free) return free;
  const x = Math.round(area.x + (area.width - size.width) / 2);
  const above = taken.filter((other) => other.x < x + size.width && x < other.x + other.width);
  return { x, y: Math.round(Math.max(area.y, ...above.map(({ y, height }) => y + height + LARGE_GAP))) };
}

type CardSize = Pick<CanvasRect, "width" | "height">;

function findPlace(area: CanvasRect, { width, height }: CardSize, taken: readonly CanvasRect[], share: number) {
  const beyond = { x: width * share, y: height * share };
  const room = { x: area.width - width + 2 * beyond.x, y: area.height - height + 2 * beyond.y };
  if (room.x < 0 || room.y < 0) return null;
  const middle = { x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2 };
  const places: CanvasPoint[] = [];
  for (let row = 0; row <= TRIES; row += 1) {
    for (let column = 0; column <= TRIES; column += 1) {
      places.push({
        x: Math.round(area.x - beyond.x + (room.x * column) / TRIES),
        y: Math.round(area.y - beyond.y + (room.y * row) / TRIES),
      });
    }
  }
  const distance = ({ x, y }: CanvasPoint) => Math.hypot(x - middle.x, y - middle.y);
  const isFree = ({ x, y }: CanvasPoint) =>
    taken.every(
      (other) =>
        x + width <= other.x || other.x + other.width <= x || y + height <= other.y || other.y + other.height <= y,
    );
  return places.sort((a, b) => distance(a) - distance(b)).find(isFree) ?? null;
}
