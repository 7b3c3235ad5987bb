import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import WebSocket from "ws";
import { testEnvironment } from "../../../host/platform/testing";
import type { StartupSnapshot } from "../../../ui/kit/startup/startup-tracker";

/** In milliseconds. */
export interface WindowStart {
  /** Building or loading the vault's index. */
  readonly index: number;
  /** From the start of the page until its workspace is there. */
  readonly total: number;
  /** From the opening of the vault on; 0 when none reached 50 ms, below which the browser doesn't tell. */
  readonly longestTask: number;
}

/** Starts the real application on a vault, watches it for `watchMs` more once it is up, and closes it. */
export async function startInWindow(vault: string, userData: string, watchMs = 0): Promise<WindowStart> {
  const { start, tasks } = await inWindow(vault, userData, watchStart, watchMs);
  const stage = (name: string) => start.stages.find((each) => each.stage === name);
  const [storage, index] = [stage("storage"), stage("data-metadata-index")];
  if (start.status !== "ready" || !storage || !index) throw new Error(`No vault was opened: ${JSON.stringify(start)}`);
  const durations = tasks.filter(({ at }) => at >= storage.startedAtMs).map(({ duration }) => duration);
  return { index: index.durationMs, total: start.totalMs, longestTask: Math.max(0, ...durations) };
}

/** Starts the real application on a vault, runs a function in its page as soon as there is one, and closes it. */
export async function inWindow<Given, Answer>(
  vault: string,
  userData: string,
  run: (given: Given) => Promise<Answer>,
  given: Given,
): Promise<Answer> {
  await writeFile(path.join(userData, "vault-selection.json"), JSON.stringify({ version: 1, root: vault }));
  const env = { ...testEnvironment, QUIMBEL_USER_DATA: userData };
  const host = spawn(process.execPath, ["build/host/main.mjs"], { env, stdio: ["ignore", "pipe", "ignore"] });
  const ended = once(host, "exit");
  try {
    await new Promise((resolve, reject) => {
      host.stdout.on("data", (chunk) => /^ready$/m.test(String(chunk)) && resolve(null));
      ended.then(() => reject(new Error("The host has ended.")));
    });
    return await evaluate(userData, run, given);
  } finally {
    host.kill("SIGTERM");
    await ended;
  }
}

/** Runs in the page. */
async function watchStart(watchMs: number) {
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const tasks: { at: number; duration: number }[] = [];
  new PerformanceObserver((list) => {
    for (const { startTime, duration } of list.getEntries()) tasks.push({ at: startTime, duration });
  }).observe({ type: "longtask", buffered: true });
  const look = (): StartupSnapshot | undefined => globalThis.__quimbelStartupDiagnostics?.();
  while ((look()?.status ?? "loading") === "loading") await sleep(100);
  await sleep(watchMs);
  return { start: look()!, tasks };
}

/** Not through the tests' driver: it has the page copy all that crosses the bridge, which takes longer than a scan. */
async function evaluate<Given, Answer>(
  userData: string,
  run: (given: Given) => Promise<Answer>,
  given: Given,
): Promise<Answer> {
  const [port] = (await readFile(path.join(userData, "browser/DevToolsActivePort"), "utf8")).split("\n");
  const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Record<string, string>[];
  const socket = new WebSocket(targets.find(({ type }) => type === "page")!["webSocketDebuggerUrl"]!);
  await once(socket, "open");
  const params = { expression: `(${run})(${JSON.stringify(given)})`, awaitPromise: true, returnByValue: true };
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
  const answer = String((await once(socket, "message"))[0]);
  socket.close();
  const value = JSON.parse(answer).result?.result?.value as Answer | undefined;
  if (!value) throw new Error(`The page did not answer: ${answer}`);
  return value;
}
