import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { browserArguments } from "../../host/platform/browser-arguments";
import { findBrowser } from "../../host/platform/find-browser";
import { attachToWindow } from "../../host/platform/testing";
import type { Bench } from "./bench";
import { leaveNoteOpen } from "./vault/leave-note-open";

const SIZE = { width: 1280, height: 800 };
const ROUNDS = 7;

/**
 * From the start of the program to the first painted window, and to the first words in it: those of the note that was
 * open last, or those of the start itself, which it holds back for a moment on purpose. The references show one word:
 * the browser opened by the shortest program of the same runtime, as our host opens it, and the browser alone.
 */
export default async function measureStart(bench: Bench): Promise<void> {
  const env = {
    ...process.env,
    QUIMBEL_TEST_PORT: "1",
    ...(process.env["DISPLAY"] ? {} : { QUIMBEL_HEADLESS: "1" }),
  };
  const browser = findBrowser(env);
  if (!browser) throw new Error("There is no browser to measure.");
  const server = createServer((_request, response) => {
    response.writeHead(200, { "Content-Type": "text/html" }).end("<title>Empty</title>Empty");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  const page = { bounds: null, defaultSize: SIZE, minimumSize: SIZE, isVisible: () => true };
  const bare = (folder: string) => [browser, ...browserArguments(port, path.join(folder, "browser"), page, env)];
  const opener = "const [file, ...args] = process.argv.slice(1); require('child_process').spawn(file, args)";

  const ours = (_folder: string) => [process.execPath, "build/host/main.mjs"];
  const [vault, withNote] = [await bench.folder(), await bench.folder()];
  await writeSampleVault(vault, { notes: 100 });
  await leaveNoteOpen(vault, withNote);

  const ways = [ours, ours, (folder: string) => [process.execPath, "-e", opener, "--", ...bare(folder)], bare].map(
    (command, way) => ({
      command,
      folder: way === 1 ? withNote : bench.folder(),
      painted: [] as number[],
      words: [] as number[],
    }),
  );
  // The first round fills the profiles and doesn't count. Taking turns lets all meet the same machine.
  for (let round = 0; round <= ROUNDS; round++) {
    for (const { command, folder, painted, words } of ways) {
      const place = await folder;
      const times = await measure(command(place), place, env);
      if (round === 0) continue;
      painted.push(times.painted);
      words.push(times.words);
    }
  }
  server.close();
  const middle = (times: number[]) => times.sort((a, b) => a - b)[ROUNDS >> 1];
  const [painted = 0, _withNote, opened = 0, alone = 0] = ways.map((way) => middle(way.painted));
  bench.row("start to painted window (at most 1.5)", painted, opened);
  bench.row("  beside the browser alone", painted, alone);
  const [words = 0, note = 0, oneWord = 0] = ways.map((way) => middle(way.words));
  bench.row("start to the words of the last note", note, oneWord);
  bench.row("  to the first words without a vault", words, oneWord);
}

interface Times {
  readonly painted: number;
  readonly words: number;
}

async function measure(command: readonly string[], userData: string, env: NodeJS.ProcessEnv): Promise<Times> {
  const address = path.join(userData, "browser/DevToolsActivePort");
  rmSync(address, { force: true });
  const started = Date.now();
  const [file = "", ...args] = command;
  const program = spawn(file, args, { env: { ...env, QUIMBEL_USER_DATA: userData }, stdio: "ignore" });
  const ended = once(program, "exit");
  while (!existsSync(address)) await sleep(50);
  await sleep(500); // Asking earlier would slow down what is measured.
  const { browser, page } = await attachToWindow(userData);
  const { painted, words } = await page.evaluate(firstPaints);
  if (file === process.execPath && args.length === 1) {
    // As a person does who has seen the window. It gets the next start ready.
    await page.waitForFunction(() => globalThis.__quimbelStartupDiagnostics?.().status === "ready");
    program.kill("SIGTERM");
  } else {
    const session = await browser.newBrowserCDPSession();
    session.send("Browser.close").catch(() => {});
  }
  await ended;
  return { painted: painted - started, words: words - started };
}

/** When the page was painted for the first time, and when its first words were, by the page's own clock. */
function firstPaints(): Promise<Times> {
  return new Promise((resolve) => {
    new PerformanceObserver(() => {
      const [painted, words] = ["first-paint", "first-contentful-paint"].map(
        (name) => performance.getEntriesByName(name)[0]?.startTime,
      );
      if (painted === undefined || words === undefined) return;
      resolve({ painted: performance.timeOrigin + painted, words: performance.timeOrigin + words });
    }).observe({ type: "paint", buffered: true });
  });
}
