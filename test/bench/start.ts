import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import path from "node:path";
import { browserArguments } from "../../host/platform/browser-arguments";
import { BrowserPipe } from "../../host/platform/browser-pipe";
import { findBrowser } from "../../host/platform/find-browser";
import { attachToWindow } from "../../host/platform/testing";
import type { Bench } from "./bench";

const SIZE = { width: 1280, height: 800 };
const ROUNDS = 5;

/** From the start of the program to the first painted window, beside a bare browser that shows one word. */
export default async function measureStart(bench: Bench): Promise<void> {
  const [ours, bare] = [await bench.folder(), await bench.folder()];
  const env = {
    ...process.env,
    QUIMBEL_TEST_PORT: "1",
    ...(process.env["DISPLAY"] ? {} : { QUIMBEL_HEADLESS: "1" }),
  };
  const times = { ours: [] as number[], bare: [] as number[] };
  // The first round fills both profiles and doesn't count. The others alternate, so that both meet the same machine.
  for (let round = 0; round <= ROUNDS; round++) {
    const [own, reference] = [await startApplication(ours, env), await startBareBrowser(bare, env)];
    if (round === 0) continue;
    times.ours.push(own);
    times.bare.push(reference);
  }
  bench.row("start to painted window", middle(times.ours), middle(times.bare));
}

async function startApplication(userData: string, env: NodeJS.ProcessEnv): Promise<number> {
  const started = Date.now();
  const host = spawn(process.execPath, ["build/host/main.mjs"], {
    env: { ...env, QUIMBEL_USER_DATA: userData },
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(host.stdout, "data");
  const time = await paintedAfter(started, userData);
  host.kill("SIGTERM");
  await once(host, "exit");
  return time;
}

async function startBareBrowser(folder: string, env: NodeJS.ProcessEnv): Promise<number> {
  const server = createServer((_request, response) => {
    response.writeHead(200, { "Content-Type": "text/html" }).end("<title>Empty</title>Empty");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  const executable = findBrowser(env);
  if (!executable) throw new Error("There is no browser to measure.");
  const window = { bounds: null, defaultSize: SIZE, minimumSize: SIZE, isVisible: () => true };
  const started = Date.now();
  const browser = new BrowserPipe(executable, browserArguments(port, path.join(folder, "browser"), window, env), env);
  await browser.send("Target.getTargets");
  const time = await paintedAfter(started, folder);
  await browser.send("Browser.close").catch(() => {});
  await browser.exited;
  server.close();
  return time;
}

/** How long after `started` the page in the window was painted for the first time, by its own clock. */
async function paintedAfter(started: number, userData: string): Promise<number> {
  const { browser, page } = await attachToWindow(userData);
  const painted = await page.evaluate(firstPaint);
  await browser.close();
  return painted - started;
}

function firstPaint(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      for (const entry of list.getEntriesByName("first-contentful-paint")) {
        resolve(performance.timeOrigin + entry.startTime);
      }
    }).observe({ type: "paint", buffered: true });
  });
}

function middle(times: readonly number[]): number {
  return [...times].sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0;
}
