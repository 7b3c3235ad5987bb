import { BEND_PENALTY, SEARCH_LIMIT } from "./constants";
import { crosses, type Point, type Rect } from "./geometry";

/** +x, -x, +y, -y. The reverse of a heading differs in its lowest bit. */
export type Heading = 0 | 1 | 2 | 3;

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
  const grid = new Grid(from, to, obstacles);
  const start = grid.cellAt(from) * 4 + heading;
  const goal = grid.cellAt(to);
  const { costs, before, entered, open } = workspaceFor(grid.size * 4);
  costs[start] = 0;
  entered[start] = 0;
  let entries = 1;
  open.push(0, 0, start);

  while (open.length > 0) {
    const current = open.topState;
    const cost = open.topCost;
    open.pop();
    if (cost > costs[current]!) continue; // A cheaper way here was found since.
    const cell = current >> 2;
    if (cell === goal) return grid.trace(current, before);
    const direction = current & 3;
    for (let turn = 0; turn < 4; turn++) {
      if (turn === (direction ^ 1)) continue;
      const length = grid.step(cell, turn as Heading);
      if (length < 0) continue;
      const reached = grid.neighbour(cell, turn as Heading) * 4 + turn;
      const total = cost + length + (turn === direction ? 0 : BEND_PENALTY);
      if (total >= costs[reached]!) continue;
      costs[reached] = total;
      before[reached] = current;
      if (entered[reached] === -1) entered[reached] = entries++;
      open.push(total, entered[reached]!, reached);
    }
  }
  return null;
}

/** The lines through all edges and both ends, and the free steps between their crossings. */
class Grid {
  readonly size: number;
  private readonly columns: readonly number[];
  private readonly rows: readonly number[];
  /** For each crossing, whether the steps to its right and downwards are free: 0 unknown, 1 free, 2 not. */
  private readonly known: Uint8Array;

  constructor(
    from: Point,
    to: Point,
    private readonly obstacles: readonly Rect[],
  ) {
    this.columns = distinct([from.x, to.x, ...obstacles.flatMap((rect) => [rect.left, rect.right])]);
    this.rows = distinct([from.y, to.y, ...obstacles.flatMap((rect) => [rect.top, rect.bottom])]);
    this.size = this.columns.length * this.rows.length;
    this.known = new Uint8Array(this.size * 2);
  }

  cellAt(point: Point): number {
    return this.rows.indexOf(point.y) * this.columns.length + this.columns.indexOf(point.x);
  }

  neighbour(cell: number, heading: Heading): number {
    const across = heading < 2 ? 1 : this.columns.length;
    return heading % 2 === 0 ? cell + across : cell - across;
  }

  /** The length of the step to the next crossing; -1 when it can't be taken. */
  step(cell: number, heading: Heading): number {
    const width = this.columns.length;
    const column = cell % width;
    const row = (cell - column) / width;
    const across = heading < 2;
    const lines = across ? this.columns : this.rows;
    const line = across ? column : row;
    const next = heading % 2 === 0 ? line + 1 : line - 1;
    if (next < 0 || next >= lines.length) return -1;
    const first = heading % 2 === 0 ? cell : this.neighbour(cell, heading);
    const key = first * 2 + (across ? 0 : 1);
    if (this.known[key] === 0) this.known[key] = this.isFree(first, across) ? 1 : 2;
    return this.known[key] === 1 ? Math.abs(lines[next]! - lines[line]!) : -1;
  }

  trace(end: number, before: Int32Array): readonly Point[] {
    const points: Point[] = [];
    for (let state = end; state !== -1; state = before[state]!) {
      const cell = state >> 2;
      const column = cell % this.columns.length;
      points.push({ x: this.columns[column]!, y: this.rows[(cell - column) / this.columns.length]! });
    }
    return points.reverse();
  }

  private isFree(cell: number, across: boolean): boolean {
    const column = cell % this.columns.length;
    const row = (cell - column) / this.columns.length;
    const x = this.columns[column]!;
    const y = this.rows[row]!;
    const toX = across ? this.columns[column + 1]! : x;
    const toY = across ? y : this.rows[row + 1]!;
    return !this.obstacles.some((rect) => crosses(x, y, toX, toY, rect.left, rect.top, rect.right, rect.bottom));
  }
}

function distinct(values: readonly number[]): readonly number[] {
  return [...new Set(values)].sort((a, b) => a - b);
}

/** A heap of states: the cheapest first, and of equal ones the one that came first. */
class OpenStates {
  length = 0;
  private readonly costs: number[] = [];
  private readonly entries: number[] = [];
  private readonly states: number[] = [];

  get topCost(): number {
    return this.costs[0]!;
  }

  get topState(): number {
    return this.states[0]!;
  }

  push(cost: number, entry: number, state: number): void {
    let at = this.length++;
    while (at > 0) {
      const above = (at - 1) >> 1;
      if (!this.follows(above, cost, entry)) break;
      this.copy(above, at);
      at = above;
    }
    this.set(at, cost, entry, state);
  }

  pop(): void {
    const last = --this.length;
    const cost = this.costs[last]!;
    const entry = this.entries[last]!;
    const state = this.states[last]!;
    let at = 0;
    for (;;) {
      let child = at * 2 + 1;
      if (child >= last) break;
      if (child + 1 < last && this.follows(child, this.costs[child + 1]!, this.entries[child + 1]!)) child += 1;
      if (this.follows(child, cost, entry)) break;
      this.copy(child, at);
      at = child;
    }
    this.set(at, cost, entry, state);
  }

  /** Whether the state at a place comes after one with this cost and entry. */
  private follows(at: number, cost: number, entry: number): boolean {
    const own = this.costs[at]!;
    return own > cost || (own === cost && this.entries[at]! > entry);
  }

  private copy(from: number, to: number): void {
    this.set(to, this.costs[from]!, this.entries[from]!, this.states[from]!);
  }

  private set(at: number, cost: number, entry: number, state: number): void {
    this.costs[at] = cost;
    this.entries[at] = entry;
    this.states[at] = state;
  }
}

/** Hundreds of searches run in a row: they share their memory. */
const MOST_STATES = (2 * SEARCH_LIMIT + 2) ** 2 * 4;
const workspace = {
  costs: new Float64Array(MOST_STATES),
  before: new Int32Array(MOST_STATES),
  entered: new Int32Array(MOST_STATES),
  open: new OpenStates(),
};

function workspaceFor(states: number): typeof workspace {
  const { costs, before, entered, open } = workspace;
  open.length = 0;
  if (states > MOST_STATES) {
    return {
      costs: new Float64Array(states).fill(Number.POSITIVE_INFINITY),
      before: new Int32Array(states).fill(-1),
      entered: new Int32Array(states).fill(-1),
      open,
    };
  }
  costs.fill(Number.POSITIVE_INFINITY, 0, states);
  before.fill(-1, 0, states);
  entered.fill(-1, 0, states);
  return workspace;
}
