import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";

/** Longer, and a person notices that the window doesn't answer. */
const LIMIT_MS = 50;

export interface LongTask {
  /** What the person did meanwhile. */
  readonly action: string;
  /** Computing time of the main thread: waiting for a busy machine doesn't count. */
  readonly milliseconds: number;
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly tdur?: number;
}

/** Records what the window's main thread does, for the browser's developer tools, and tells which tasks took long. */
export class LongTasks {
  private page: Page | null = null;

  /** `folder` gets the recordings. */
  constructor(private readonly folder: string) {}

  async start(page: Page): Promise<void> {
    this.page = page;
    await page
      .context()
      .browser()
      ?.startTracing(page, {
        categories: [
          "disabled-by-default-devtools.timeline",
          "devtools.timeline",
          "blink.user_timing",
          "disabled-by-default-v8.cpu_profiler",
          "__metadata",
        ],
      });
  }

  /** What happens from here on happens during this action. */
  async begin(action: string): Promise<void> {
    await this.page?.evaluate((name) => void performance.mark(name), MARK + action);
  }

  /** Ends the recording, and gives the tasks over the limit. */
  async stop(name: string): Promise<LongTask[]> {
    const trace = await this.page?.context().browser()?.stopTracing();
    if (!trace) return [];
    await mkdir(this.folder, { recursive: true });
    await writeFile(path.join(this.folder, `${name}.json`), trace);
    const { traceEvents } = JSON.parse(trace.toString("utf8")) as { traceEvents: TraceEvent[] };
    const marks = traceEvents.filter((event) => event.name.startsWith(MARK)).sort((a, b) => a.ts - b.ts);
    const actionAt = (time: number) => marks.findLast(({ ts }) => ts <= time)?.name.slice(MARK.length);
    return traceEvents
      .filter(({ name, pid, tid }) => name === "RunTask" && pid === marks[0]?.pid && tid === marks[0].tid)
      .flatMap(({ ts, tdur = 0 }) => {
        const action = actionAt(ts);
        return action && tdur > LIMIT_MS * 1000 ? [{ action, milliseconds: Math.round(tdur / 1000) }] : [];
      });
  }
}

const MARK = "action: ";
