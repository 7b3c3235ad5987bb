import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";

/** Longer, and a person notices that the window doesn't answer. */
const LIMIT_MS = 50;
const MARK = "action: ";
const NOBODY_ACTS = "(nobody acts here)";

/** What the window's main thread did while a person did something. */
export interface ActionWork {
  readonly action: string;
  /** Computing time in milliseconds: waiting for a busy machine doesn't count. */
  readonly longestTask: number;
  /** The tasks over the limit, each with what took most of it. */
  readonly tooLong: readonly string[];
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** When it began, and how long it computed, in microseconds. */
  readonly ts: number;
  readonly tdur?: number;
  /** How long it took, waiting included. */
  readonly dur?: number;
}

/** Records the window's work, and tells which tasks held it up. */
export class LongTasks {
  private page: Page | null = null;

  /** `folder` gets the recordings, which the browser's developer tools open. */
  constructor(private readonly folder: string) {}

  async start(page: Page): Promise<void> {
    const categories = ["devtools.timeline", "disabled-by-default-devtools.timeline", "blink.user_timing"];
    // Tells which functions a task ran, and makes all of them slower.
    if (process.env["QUIMBEL_PROFILE"]) categories.push("disabled-by-default-v8.cpu_profiler");
    await page.context().browser()?.startTracing(page, { categories });
    this.page = page;
  }

  /** What happens from here on happens during this action. What comes before the first is nobody's. */
  async begin(action: string): Promise<void> {
    await this.page?.evaluate((name) => void performance.mark(name), MARK + action);
  }

  /** Nobody is at this window until the next action. That is when the browser clears its memory, all at once. */
  async rest(): Promise<void> {
    await this.begin(NOBODY_ACTS);
  }

  async stop(name: string): Promise<ActionWork[]> {
    const trace = await this.page?.context().browser()?.stopTracing();
    this.page = null;
    if (!trace) return [];
    await mkdir(this.folder, { recursive: true });
    await writeFile(path.join(this.folder, `${name}.json`), trace);
    const { traceEvents } = JSON.parse(trace.toString("utf8")) as { traceEvents: TraceEvent[] };
    const marks = traceEvents.filter((event) => event.name.startsWith(MARK)).sort((a, b) => a.ts - b.ts);
    const own = traceEvents.filter(({ pid, tid }) => pid === marks[0]?.pid && tid === marks[0].tid);
    const tasks = own.filter((event) => event.name === "RunTask");
    const causeOf = (task: TraceEvent) =>
      own
        .filter((event) => event !== task && event.ts >= task.ts && event.ts < task.ts + (task.dur ?? 0))
        .reduce<TraceEvent | null>(
          (longest, event) => ((event.dur ?? 0) > (longest?.dur ?? 0) ? event : longest),
          null,
        );
    return marks.map(({ name, ts }, index) => {
      const end = marks[index + 1]?.ts ?? Number.POSITIVE_INFINITY;
      const during = tasks.filter((task) => task.ts >= ts && task.ts < end);
      const action = name.slice(MARK.length);
      return {
        action,
        longestTask: during.reduce((longest, task) => Math.max(longest, millisecondsOf(task)), 0),
        tooLong: (action === NOBODY_ACTS ? [] : during)
          .filter((task) => millisecondsOf(task) > LIMIT_MS)
          .map((task) => `${millisecondsOf(task)} ms, ${causeOf(task)?.name ?? "unknown"}`),
      };
    });
  }
}

/** Some machines count more computing time than has passed. */
function millisecondsOf({ tdur = 0, dur = tdur }: TraceEvent): number {
  return Math.round(Math.min(tdur, dur) / 1000);
}

/** How often everything is visited in the first hour, and how often from then on. */
const ROUNDS = { early: 3, late: 12 };

/** Nothing held the window up, and whoever goes everywhere again and again doesn't fill its memory. */
export async function expectLastingEase(
  page: Page,
  work: readonly ActionWork[],
  goEverywhere: () => Promise<void>,
): Promise<void> {
  // Meanwhile the browser compiles whatever is used often, and keeps that.
  for (let round = 0; round < ROUNDS.early; round += 1) await goEverywhere();
  const early = await whatStays(page);
  for (let round = 0; round < ROUNDS.late; round += 1) await goEverywhere();
  const late = await whatStays(page);
  console.table(work);
  console.table({ early, late });
  expect(work.filter(({ tooLong }) => tooLong.length > 0)).toEqual([]);
  // A page that was left and stays can be seen here long before it weighs anything.
  for (const what of ["megabytes", "nodes", "listeners"] as const) {
    expect(late[what] / early[what], what).toBeLessThan(1.2);
  }
}

/** What the page's scripts and documents hold. */
async function whatStays(page: Page) {
  const devices = await page.context().newCDPSession(page);
  await devices.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devices.send("Runtime.getHeapUsage");
  const { nodes, jsEventListeners: listeners } = await devices.send("Memory.getDOMCounters");
  await devices.detach();
  return { megabytes: Math.round(usedSize / 2 ** 20), nodes, listeners };
}
