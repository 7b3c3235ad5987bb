/*
 * Runs the desktop on a shell script in the browser's place, to see what becomes of a browser that
 * ends before its window opens. One script ends quietly once and is then a real browser; the other
 * ends with an error, which has to reach the caller.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startDesktop } from "./desktop";
import { findBrowser } from "./find-browser";
import { temporaryFolder, testEnvironment } from "./testing";

/** Starts with a browser that is this script, and opens its window. */
async function openWindow(script: string) {
  const { path: folder, remove } = await temporaryFolder();
  onTestFinished(remove);
  const executable = path.join(folder, "browser.sh");
  // The mode matters: `findBrowser` gives null for a file that can't be executed, and the script
  // would never run.
  await writeFile(executable, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const bridgeScript = path.join(folder, "bridge.js");
  await writeFile(bridgeScript, "");
  const options = {
    bounds: null,
    defaultSize: { width: 800, height: 600 },
    minimumSize: { width: 720, height: 520 },
    isVisible: () => true,
  };
  const env = { ...testEnvironment, QUIMBEL_BROWSER: executable };
  const desktop = await startDesktop({ userData: path.join(folder, "user"), bridgeScript, env, firstWindow: options });
  // Vitest runs these in reverse order, so the browser is closed before its folder is removed.
  onTestFinished(() => desktop?.close());
  return desktop?.createWindow(options);
}

it("opens its window also when another browser takes the profile first", async () => {
  // Ends at once the first time, as a browser does that hands its window over.
  const script = `mkdir "$0.first" 2>/dev/null && exit 0\nexec "${findBrowser(testEnvironment)}" "$@"`;
  expect(await openWindow(script)).toBeDefined();
});

// `createWindow` starts three browsers at most, then throws the last error. The log's prefix in
// brackets is gone from the message.
it("passes on what a browser says that can't start", async () => {
  const script = `echo '[7:7:0101/120000.1:ERROR:content/host.cc:128] No usable sandbox!' >&2; exit 1`;
  await expect(openWindow(script)).rejects.toThrow("The browser has ended.\nNo usable sandbox!");
});
