import { crosses, type Obstacle, type Point, type Rect } from "./geometry";

const CELL = 200;
/** Rectangles larger than this many cells are kept apart and tested every time. */
const MANY_CELLS = 400;

/** Finds the rectangles near a place without looking at all of them. */
export class ObstacleIndex {
  readonly all: readonly Obstacle[];
  private readonly cells = new Map<number, number[]>();
  private readonly large: number[] = [];
  /** When a rectangle was last looked at, so that one that lies in several cells is reported once. */
  private readonly seen: Uint32Array;
  private round = 0;
  private turned: ObstacleIndex | null = null;

  constructor(all: readonly Obstacle[]) {
    this.all = all;
    this.seen = new Uint32Array(all.length);
    all.forEach((rect, index) => {
      const columns = cellOf(rect.right) - cellOf(rect.left) + 1;
      const rows = cellOf(rect.bottom) - cellOf(rect.top) + 1;
      if (!(columns * rows <= MANY_CELLS)) {
        this.large.push(index);
        return;
      }
      for (let column = cellOf(rect.left); column <= cellOf(rect.right); column++) {
        for (let row = cellOf(rect.top); row <= cellOf(rect.bottom); row++) {
          const key = cellKey(column, row);
          const cell = this.cells.get(key);
          if (cell) cell.push(index);
          else this.cells.set(key, [index]);
        }
      }
    });
  }

  /** The same rectangles with x and y swapped, for connectors that run up or down. */
  transposed(): ObstacleIndex {
    this.turned ??= new ObstacleIndex(this.all.map((rect) => ({ id: rect.id, ...transposeRect(rect) })));
    return this.turned;
  }

  /** The rectangles that touch an area, in their own order. */
  near({ left, top, right, bottom }: Rect): readonly Obstacle[] {
    const found: number[] = [];
    this.visit(left, top, right, bottom, (rect, index) => {
      if (rect.left <= right && rect.right >= left && rect.top <= bottom && rect.bottom >= top) found.push(index);
      return false;
    });
    return found.sort((a, b) => a - b).map((index) => this.all[index]!);
  }

  /** Whether a rectangle lies in an area, except those named. Touching its edge doesn't count. */
  touches(area: Rect, except: readonly string[]): boolean {
    const { left, top, right, bottom } = area;
    return this.visit(
      left,
      top,
      right,
      bottom,
      (rect) =>
        rect.left < right && rect.right > left && rect.top < bottom && rect.bottom > top && !except.includes(rect.id),
    );
  }

  /** Whether a straight way runs through one of the rectangles, except those of the two nodes it joins. */
  crossedBy(p: Point, q: Point, except: readonly string[]): boolean {
    return this.visit(
      Math.min(p.x, q.x),
      Math.min(p.y, q.y),
      Math.max(p.x, q.x),
      Math.max(p.y, q.y),
      (rect) => crosses(p.x, p.y, q.x, q.y, rect.left, rect.top, rect.right, rect.bottom) && !except.includes(rect.id),
    );
  }

  /** Calls `test` for each rectangle near an area until it answers true. */
  private visit(
    left: number,
    top: number,
    right: number,
    bottom: number,
    test: (rect: Obstacle, index: number) => boolean,
  ): boolean {
    this.round += 1;
    const look = (index: number) => {
      if (this.seen[index] === this.round) return false;
      this.seen[index] = this.round;
      const rect = this.all[index];
      return rect !== undefined && test(rect, index);
    };
    const columns = cellOf(right) - cellOf(left) + 1;
    const rows = cellOf(bottom) - cellOf(top) + 1;
    // An area of more cells than there are rectangles is searched faster one by one.
    if (!(columns * rows <= Math.max(16, this.all.length))) return this.all.some((_, index) => look(index));
    if (this.large.some(look)) return true;
    for (let column = cellOf(left); column <= cellOf(right); column++) {
      for (let row = cellOf(top); row <= cellOf(bottom); row++) {
        const cell = this.cells.get(cellKey(column, row));
        if (!cell) continue;
        for (const index of cell) if (look(index)) return true;
      }
    }
    return false;
  }
}

export function transposeRect(rect: Rect): Rect {
  return { left: rect.top, top: rect.left, right: rect.bottom, bottom: rect.right };
}

function cellOf(value: number): number {
  return Math.floor(value / CELL);
}

/** One number for a cell: maps reach nowhere near a million cells to a side. */
function cellKey(column: number, row: number): number {
  return column * 2_097_152 + row;
}
