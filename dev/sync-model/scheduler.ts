import { createRandom } from "../sample-vault/sample-vault";

/** A process. What it still waits for when it ends never comes. */
export class Life {
  isOver = false;
}

interface Task {
  readonly life: Life;
  run(): void;
}

interface Timer extends Task {
  readonly due: number;
}

const START = Date.parse("2026-01-01T00:00:00Z");
/** What one thing takes at most, in milliseconds. */
const LONGEST_TURN_MS = 3;
/** How much a fast storage does at most while one other thing happens. */
const QUICK_STEPS = 100;
/** How often everything rests until the next timer, although there is more to do. */
const REST_CHANCE = 0.02;

/**
 * Lets everything happen one after the other, in an order that the seed decides: each step of a storage, each frame,
 * each event of a watcher and each timer.
 */
export class Scheduler {
  /** Between 0 and 1, drawn from the seed of what happens now. */
  random: () => number = createRandom(0);
  private time = START;
  private tasks: Task[] = [];
  private timers: Timer[] = [];
  private quick: Task[] = [];

  readonly now = (): number => this.time;

  seed(seed: number): void {
    this.random = createRandom(seed);
  }

  /** Runs the work at some moment from now on. */
  add(life: Life, run: () => void): void {
    this.tasks.push({ life, run });
  }

  /** Resolves at some moment from now on. */
  turnOf(life: Life): Promise<void> {
    return new Promise((resolve) => this.add(life, resolve));
  }

  /** The same before anything else goes on, as with a disk that is much faster than any line. */
  addQuick(life: Life, run: () => void): void {
    this.quick.push({ life, run });
  }

  quickTurnOf(life: Life): Promise<void> {
    return new Promise((resolve) => this.addQuick(life, resolve));
  }

  setTimer(life: Life, run: () => void, ms: number): unknown {
    const timer = { life, run, due: this.time + ms };
    this.timers.push(timer);
    return timer;
  }

  clearTimer(timer: unknown): void {
    this.timers = this.timers.filter((other) => other !== timer);
  }

  /** Lets one thing happen. False when nothing waits but timers. */
  async next(): Promise<boolean> {
    await quiet();
    for (let steps = 0; steps < QUICK_STEPS && this.quick.length > 0; steps += 1) {
      const { life, run } = this.quick.shift()!;
      if (!life.isOver) run();
      await quiet();
    }
    this.time += this.random() * LONGEST_TURN_MS;
    this.tasks = this.tasks.filter(({ life }) => !life.isOver);
    if (this.random() < REST_CHANCE) this.skipTo(this.time + 1000);
    const due = this.timers.filter((timer) => timer.due <= this.time);
    const candidates: readonly Task[] = due.length > 0 ? [...this.tasks, ...due] : this.tasks;
    const task = candidates[Math.floor(this.random() * candidates.length)];
    if (!task) return this.quick.length > 0;
    this.tasks = this.tasks.filter((other) => other !== task);
    this.clearTimer(task);
    if (!task.life.isOver) task.run();
    return true;
  }

  /** Time passes until the next timer, or to the given moment. False when there is no timer before it. */
  skipTo(moment: number): boolean {
    this.timers = this.timers.filter(({ life }) => !life.isOver);
    const next = Math.min(...this.timers.map(({ due }) => due));
    const isDue = Number.isFinite(next) && next <= moment;
    if (isDue || Number.isFinite(moment)) this.time = Math.max(this.time, isDue ? next : moment);
    return isDue;
  }
}

/** Once everything has gone on that waits for nothing but itself. */
export function quiet(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}
