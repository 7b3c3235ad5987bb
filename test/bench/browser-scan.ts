import { readFile } from "node:fs/promises";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { serveInterface } from "../../dev/browser-build/serve";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { findBrowser } from "../../host/platform/find-browser";
import type { StartupSnapshot } from "../../ui/kit/startup/startup-tracker";
import type { Bench } from "./bench";

const NOTES = 3_000;
const ROUNDS = 3;
const MARK = "first scan over";

/** The first start on a folder of a plain browser, where the window itself reads all notes: does it answer meanwhile? */
export default async function measure(bench: Bench): Promise<void> {
  const scans: number[] = [];
  const starts: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await withBrowserVault(bench, NOTES, async (page, address) => {
      const { start, scan } = await traceFirstStart(page, address);
      scans.push(scan);
      starts.push(start);
    });
  }
  bench.row(`longest task: first scan of ${NOTES} in a plain browser`, Math.min(...scans), 50);
  bench.row("  before it, while the interface loads", Math.min(...starts), 50);
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** In microseconds, as are the two below. */
  readonly ts: number;
  readonly dur?: number;
  /** What it computed: what it waited for a busy machine doesn't count. */
  readonly tdur?: number;
}

/** The longest tasks of the page's main thread before and after its vault was opened. */
async function traceFirstStart(page: Page, address: string) {
  const events: TraceEvent[] = [];
  const session = await page.context().newCDPSession(page);
  session.on("Tracing.dataCollected", ({ value }) => {
    for (const event of value) events.push(event as unknown as TraceEvent);
  });
  const includedCategories = ["disabled-by-default-devtools.timeline", "blink.user_timing"];
  await session.send("Tracing.start", { transferMode: "ReportEvents", traceConfig: { includedCategories } });
  await page.goto(`${address}?storage=opfs`);
  const sinceOpening = await page.evaluate(watchFirstStart, MARK);
  await page.getByRole("treeitem", { name: "Journal", exact: true }).waitFor();
  const traced = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  await session.send("Tracing.end");
  await traced;
  const mark = events.find(({ name }) => name === MARK)!;
  const opened = mark.ts - sinceOpening * 1000;
  const tasks = events.filter(({ name, pid, tid }) => name === "RunTask" && pid === mark.pid && tid === mark.tid);
  const longest = (some: readonly TraceEvent[]) =>
    Math.max(0, ...some.map(({ dur = 0, tdur = dur }) => Math.min(dur, tdur) / 1000));
  return {
    start: longest(tasks.filter(({ ts }) => ts < opened)),
    scan: longest(tasks.filter(({ ts }) => ts >= opened)),
  };
}

/** Gives the work a browser that has the notes in its own storage, and the address of the interface. */
export async function withBrowserVault(
  bench: Bench,
  notes: number,
  work: (page: Page, address: string) => Promise<void>,
): Promise<void> {
  const folder = await bench.folder();
  const written = await writeSampleVault(folder, { notes });
  const server = await serveInterface(path.resolve("build/app"));
  const args = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const executablePath = findBrowser()!;
  const browser = await chromium.launchPersistentContext(await bench.folder(), { executablePath, args });
  try {
    const page = browser.pages()[0]!;
    // Any address of the interface has its storage.
    await page.goto(`${server.address}no-such-page`);
    for (let from = 0; from < written.length; from += 200) {
      const files = written
        .slice(from, from + 200)
        .map(async (note) => [note.path, await readFile(path.join(folder, note.path), "utf8")] as const);
      await page.evaluate(writeFiles, await Promise.all(files));
    }
    await work(page, server.address);
  } finally {
    await browser.close();
    server.close();
  }
}

/** Runs in the page. */
async function writeFiles(files: readonly (readonly [string, string])[]): Promise<void> {
  const root = await (await navigator.storage.getDirectory()).getDirectoryHandle("quimbel-vault", { create: true });
  await Promise.all(
    files.map(async ([place, text]) => {
      const steps = place.split("/");
      const name = steps.pop()!;
      let folder = root;
      for (const step of steps) folder = await folder.getDirectoryHandle(step, { create: true });
      const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
      await stream.write(text);
      await stream.close();
    }),
  );
}

/** Runs in the page. Marks when the start is over, and gives the milliseconds since the vault was opened. */
async function watchFirstStart(mark: string): Promise<number> {
  const look = (): StartupSnapshot | undefined => globalThis.__quimbelStartupDiagnostics?.();
  while ((look()?.status ?? "loading") === "loading") await new Promise((resolve) => setTimeout(resolve, 100));
  await new Promise((resolve) => setTimeout(resolve, 2000));
  const opened = look()!.stages.find(({ stage }) => stage === "storage")!.startedAtMs;
  return performance.mark(mark).startTime - opened;
}
