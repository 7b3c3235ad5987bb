/*
 * Spawns the built host as a real process and judges it by its exit code, its standard output and
 * what its page leaves in localStorage. One build serves all tests, but each test has a user data
 * folder of its own, since they run concurrently and the folder is what ties a process, its saved
 * state and the attached page together. A test awaits `start` before it signals or attaches,
 * because that settles only once the page has answered or the process has ended. Folders and
 * processes go into one shared list of cleanups as soon as they exist, so a failed test is tidied
 * up too.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import {
  attachToWindow,
  type BuiltHost,
  buildHost,
  pageTitles,
  temporaryFolder,
  testEnvironment,
} from "./platform/testing";

/** Saves when the host asks for it, and takes a moment to do so. Its title tells how far it has come. */
const INTERFACE = `quimbelNative.updates.onPrepareToQuit(async () => {
  if (localStorage.getItem("disk") === "full") throw new Error("The disk is full.");
  await new Promise((resolve) => setTimeout(resolve, Number(localStorage.getItem("takes") ?? 50)));
  await quimbelNative.vault.status().catch(() => {});
  localStorage.setItem("saved", "yes");
});
quimbelNative.appInfo.get().then(() => {
  document.title = "Connected";
  new Worker("/worker.js").onmessage = ({ data }) => (document.title += ". " + data);
});`;

let host: BuiltHost;
const cleanups: (() => unknown)[] = [];

beforeAll(async () => {
  host = await buildHost({
    "index.html": "<script src='/main.js'></script>",
    "main.js": INTERFACE,
    "worker.js": "postMessage('A worker ran')",
  });
  cleanups.push(host.remove);
});
afterAll(async () => {
  // Last in, first out: a process is killed before the folder it writes to is removed, and the
  // built host, which was pushed first, goes last.
  for (const cleanup of cleanups.reverse()) await cleanup();
});

interface Running {
  /**
   * `ended` has no way to reject. Its code is null when a signal killed the process instead of the
   * process ending by itself.
   */
  readonly process: ChildProcess;
  readonly ended: Promise<{ code: number | null; output: string }>;
}

/**
 * Asks again until the title fits, so a page that isn't there yet counts as not ready instead of
 * failing the test. A part of the title is enough: "Connected. A worker ran" still passes for
 * "Connected".
 */
async function waitForTitle(userData: string, title: string): Promise<void> {
  await vi.waitFor(async () => expect((await pageTitles(userData)).join()).toContain(title));
}

/** Starts the host; settles when it has heard from its page or when it has ended without a window. */
async function start(userData: string): Promise<Running> {
  const child = spawn(process.execPath, [path.join(host.folder, "host/main.mjs")], {
    env: { ...testEnvironment, QUIMBEL_USER_DATA: userData },
    stdio: ["ignore", "pipe", "ignore"],
  });
  cleanups.push(() => child.kill("SIGKILL"));
  let output = "";
  const ready = new Promise<void>((resolve) => {
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      // A pipe may deliver one line in pieces, such as "rea" and "dy\n", so the test for readiness
      // looks at all the text so far and not at the newest piece.
      output += text;
      if (output.includes("ready\n")) resolve();
    });
  });
  const ended = new Promise<{ code: number | null; output: string }>((resolve) => {
    // "close" comes after the output streams have ended, unlike "exit", so `output` is complete
    // when it is handed over.
    child.once("close", (code) => resolve({ code, output }));
  });
  // A host that finds another one running ends without writing "ready". Without `ended` in this
  // race, such a start would wait forever.
  await Promise.race([ready, ended]);
  // A page may be loaded before its socket is open, and until then the host knows of nothing that it must save.
  if (output.includes("ready\n")) await waitForTitle(userData, "Connected");
  return { process: child, ended };
}

async function ownFolder(): Promise<string> {
  const folder = await temporaryFolder();
  cleanups.push(folder.remove);
  return folder.path;
}

describe.concurrent("the application", () => {
  it("lets the interface save before it ends, and remembers its window", async () => {
    const userData = await ownFolder();
    const first = await start(userData);
    first.process.kill("SIGTERM");
    expect(await first.ended).toEqual({ code: 0, output: "ready\n" });
    const state = JSON.parse(await readFile(path.join(userData, "window-state.json"), "utf8"));
    expect(state).toMatchObject({ width: 1280, height: 800 });
    const second = await start(userData);
    const { browser, page } = await attachToWindow(userData);
    // The page sets "saved" only in its handler for quitting, so finding it in the second run
    // proves that the first run saved before it ended.
    expect(await page.evaluate(() => localStorage.getItem("saved"))).toBe("yes");
    // A click on the window's close button comes to the page in the same way.
    await page.mouse.click(5, 5);
    page.on("dialog", () => {}); // Else the driver answers the question in place of the host.
    // Takes away the mark of the first run. The third run can then find "yes" only if closing the
    // page made the second one save again.
    await page.evaluate(() => localStorage.removeItem("saved"));
    await (await page.context().newCDPSession(page)).send("Page.close");
    expect((await second.ended).code).toBe(0);
    await browser.close();
    const third = await start(userData);
    const again = await attachToWindow(userData);
    expect(await again.page.evaluate(() => localStorage.getItem("saved"))).toBe("yes");
    await again.browser.close();
    third.process.kill("SIGTERM");
    await third.ended;
  });

  it("ends all the same when the system asks for it and the interface can't save, but says so", async () => {
    const userData = await ownFolder();
    const running = await start(userData);
    const { browser, page } = await attachToWindow(userData);
    // Makes the page's handler throw before it stores anything. The host must still end, and exit
    // code 1 is how it tells of the failure.
    await page.evaluate(() => localStorage.setItem("disk", "full"));
    await browser.close();
    running.process.kill("SIGTERM");
    expect((await running.ended).code).toBe(1);
  });

  it("lets the interface's workers run", async () => {
    const userData = await ownFolder();
    const running = await start(userData);
    await waitForTitle(userData, "A worker ran");
    running.process.kill("SIGTERM");
    await running.ended;
  });

  it("shows its window when it is started a second time", async () => {
    const userData = await ownFolder();
    const first = await start(userData);
    const second = await start(userData);
    // The second process never writes "ready", so `start` settled through `ended`. The exact
    // output shows that it opened no window of its own.
    expect(await second.ended).toEqual({
      code: 0,
      output: "Quimbel is already running; its window is in front now.\n",
    });
    first.process.kill("SIGTERM");
    expect((await first.ended).code).toBe(0);
  });

  it("opens a new window for whoever starts it while the last one still saves", async () => {
    const userData = await ownFolder();
    const first = await start(userData);
    const { browser, page } = await attachToWindow(userData);
    page.on("dialog", () => {});
    // Stretches the save from 50 to 3000 milliseconds, so the first process is still busy with it
    // when the second one is started.
    await page.evaluate(() => localStorage.setItem("takes", "3000"));
    await page.keyboard.press("Control+q");
    const second = await start(userData);
    expect((await first.ended).code).toBe(0);
    await browser.close();
    second.process.kill("SIGTERM");
    // "ready" instead of the notice about a running host shows that the second process took over
    // the folder and opened its own window.
    expect(await second.ended).toEqual({ code: 0, output: "ready\n" });
  });

  it("starts again at once after it was killed", async () => {
    const userData = await ownFolder();
    const first = await start(userData);
    // A process can't handle SIGKILL, so whatever it keeps in the folder while it runs stays
    // behind for the next start to cope with.
    first.process.kill("SIGKILL");
    await first.ended;
    const second = await start(userData);
    const { browser, page } = await attachToWindow(userData);
    expect(await page.evaluate(() => typeof quimbelNative)).toBe("object");
    await browser.close();
    second.process.kill("SIGTERM");
    expect(await second.ended).toEqual({ code: 0, output: "ready\n" });
  });

  it("ends with an error when its browser dies", async () => {
    const userData = await ownFolder();
    const running = await start(userData);
    const { browser } = await attachToWindow(userData);
    const session = await browser.newBrowserCDPSession();
    // Not awaited, and its failure is ignored: the browser may die before it can answer this
    // command.
    session.send("Browser.crash").catch(() => {});
    expect((await running.ended).code).toBe(1);
  });
});
