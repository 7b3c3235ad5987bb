import { BEND_PENALTY } from "./constants.ts";
import { crosses, type Point, type Rect } from "./geometry.ts";

/** +x, -x, +y, -y. The reverse of a heading differs in its lowest bit. */
export type Heading = 0 | 1 | 2 | 3;

const STEPS = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
] as const;

/**
 * The cheapest way between two points along the edges of the obstacles, or null when there is none. Length and turns
 * cost; of ways that cost the same, the one found first wins.
 */
export function searchGridRoute(
  from: Point,
  to: Point,
  heading: Heading,
  obstacles: readonly Rect[],
): readonly Point[] | null {
  const columns = distinct([from.x, to.x, ...obstacles.flatMap((rect) => [rect.left, rect.right])]);
  const rows = distinct([from.y, to.y, ...obstacles.flatMap((rect) => [rect.top, rect.bottom])]);
  const width = columns.length;
  const height = rows.length;
  const state = (column: number, row: number, direction: number) => (row * width + column) * 4 + direction;

  const passable = new StepTests(columns, rows, obstacles);
  const costs = new Float64Array(width * height * 4).fill(Number.POSITIVE_INFINITY);
  const before = new Int32Array(width * height * 4).fill(-1);
  const entered = new Int32Array(width * height * 4).fill(-1);
  const open = new OpenStates();
  const start = state(columns.indexOf(from.x), rows.indexOf(from.y), heading);
  const goal = (rows.indexOf(to.y) * width + columns.indexOf(to.x)) * 4;
  costs[start] = 0;
  entered[start] = 0;
  let entries = 1;
  open.push(0, 0, start);

  for (let next = open.pop(); next; next = open.pop()) {
    const current = next.state;
    if (next.cost > (costs[current] ?? 0)) continue; // A cheaper way here was found since.
    if (current >> 2 === goal >> 2) return trace(current, before, columns, rows);
    const direction = current & 3;
    const column = (current >> 2) % width;
    const row = Math.floor((current >> 2) / width);
    for (let turn = 0; turn < 4; turn++) {
      if (turn === (direction ^ 1)) continue;
      const [stepX, stepY] = STEPS[turn as Heading];
      const toColumn = column + stepX;
      const toRow = row + stepY;
      if (toColumn < 0 || toRow < 0 || toColumn >= width || toRow >= height) continue;
      if (!passable.test(column, row, toColumn, toRow)) continue;
      const length =
        Math.abs((columns[toColumn] ?? 0) - (columns[column] ?? 0)) + Math.abs((rows[toRow] ?? 0) - (rows[row] ?? 0));
      const cost = next.cost + length + (turn === direction ? 0 : BEND_PENALTY);
      const reached = state(toColumn, toRow, turn);
      if (cost >= (costs[reached] ?? 0)) continue;
      costs[reached] = cost;
      before[reached] = current;
      if (entered[reached] === -1) entered[reached] = entries++;
      open.push(cost, entered[reached] ?? 0, reached);
    }
  }
  return null;
}

function trace(end: number, before: Int32Array, columns: readonly number[], rows: readonly number[]): readonly Point[] {
  const points: Point[] = [];
  for (let state = end; state !== -1; state = before[state] ?? -1) {
    const cell = state >> 2;
    points.push({ x: columns[cell % columns.length] ?? 0, y: rows[Math.floor(cell / columns.length)] ?? 0 });
  }
  return points.reverse();
}

function distinct(values: readonly number[]): readonly number[] {
  return [...new Set(values)].sort((a, b) => a - b);
}

/** Tells, and remembers, whether the step between two neighbouring grid points is free. */
class StepTests {
  private readonly known: Uint8Array;
  private readonly columns: readonly number[];
  private readonly rows: readonly number[];
  private readonly obstacles: readonly Rect[];

  constructor(columns: readonly number[], rows: readonly number[], obstacles: readonly Rect[]) {
    this.columns = columns;
    this.rows = rows;
    this.obstacles = obstacles;
    this.known = new Uint8Array(columns.length * rows.length * 2);
  }

  test(column: number, row: number, toColumn: number, toRow: number): boolean {
    const left = Math.min(column, toColumn);
    const top = Math.min(row, toRow);
    const key = (top * this.columns.length + left) * 2 + (row === toRow ? 0 : 1);
    if (this.known[key] === 0) this.known[key] = this.measure(left, top, row === toRow) ? 1 : 2;
    return this.known[key] === 1;
  }

  private measure(column: number, row: number, across: boolean): boolean {
    const x = this.columns[column] ?? 0;
    const y = this.rows[row] ?? 0;
    const toX = across ? (this.columns[column + 1] ?? 0) : x;
    const toY = across ? y : (this.rows[row + 1] ?? 0);
    return !this.obstacles.some((rect) => crosses(x, y, toX, toY, rect.left, rect.top, rect.right, rect.bottom));
  }
}

interface OpenState {
  readonly cost: number;
  readonly entry: number;
  readonly state: number;
}

/** A heap of states: the cheapest first, and of equal ones the one that came first. */
class OpenStates {
  private readonly heap: OpenState[] = [];

  push(cost: number, entry: number, state: number): void {
    const added = { cost, entry, state };
    let at = this.heap.push(added) - 1;
    while (at > 0) {
      const above = (at - 1) >> 1;
      const parent = this.heap[above];
      if (!parent || !precedes(added, parent)) break;
      this.heap[at] = parent;
      at = above;
    }
    this.heap[at] = added;
  }

  pop(): OpenState | undefined {
    const first = this.heap[0];
    const last = this.heap.pop();
    if (!first || !last || this.heap.length === 0) return first;
    let at = 0;
    for (;;) {
      let below = at * 2 + 1;
      let child = this.heap[below];
      const other = this.heap[below + 1];
      if (child && other && precedes(other, child)) {
        below += 1;
        child = other;
      }
      if (!child || !precedes(child, last)) break;
      this.heap[at] = child;
      at = below;
    }
    this.heap[at] = last;
    return first;
  }
}

function precedes(a: OpenState, b: OpenState): boolean {
  return a.cost < b.cost || (a.cost === b.cost && a.entry < b.entry);
}
