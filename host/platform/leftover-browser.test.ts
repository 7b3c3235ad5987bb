/*
 * Runs endLeftoverBrowser against a real Node process that poses as the browser, once ending by
 * itself and once hanging.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { symlink } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { endLeftoverBrowser } from "./leftover-browser";
import { temporaryFolder } from "./testing";

it.each([
  ["lets a browser that is ending write its profile to the end", false, [0, null]],
  ["kills a browser that doesn't end", true, [null, "SIGKILL"]],
])("%s", async (_, hangs, exit) => {
  const profile = await temporaryFolder();
  const script = "process.stdin.resume(); console.log()";
  // The argument after the profile matters: the process is recognised by its profile option
  // followed by a space.
  const browser = spawn(process.execPath, ["-e", script, "--", `--user-data-dir=${profile.path}`, "--app"]);
  const exited = once(browser, "exit");
  // With just the date faked, the 50 ms polling still runs in real time.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(async () => {
    vi.useRealTimers();
    browser.kill("SIGKILL");
    await profile.remove();
  });
  await once(browser.stdout, "data");
  await symlink(`${os.hostname()}-${browser.pid}`, path.join(profile.path, "SingletonLock"));

  const ending = endLeftoverBrowser(profile.path);
  // The call above has already noted its starting time, so this jump exceeds the 10 seconds of
  // patience.
  if (hangs) vi.setSystemTime(Date.now() + 60_000);
  else browser.stdin.end();
  await ending;
  expect(await exited).toEqual(exit);
});
