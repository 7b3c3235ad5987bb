/*
 * Bundles the files process, forks it and asks it to save a note after a stray rejection and three
 * signals that would otherwise end it. The child must still write then, and must leave once its
 * channel is disconnected.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { build } from "esbuild";
import { afterEach, expect, it } from "vitest";

/**
 * The bundle leaves packages outside, and Node looks for those upwards from the folder of the
 * bundle. From the system's temporary folder it would not reach the project's `node_modules`.
 */
const programs = path.join(import.meta.dirname, "../../.cache/programs");
fs.mkdirSync(programs, { recursive: true });
const folder = fs.mkdtempSync(path.join(programs, "files-child-"));
afterEach(() => fs.rmSync(folder, { recursive: true }));

/** Something goes wrong in the process for which nobody waits. */
const FAULT = "process.on('SIGUSR2', () => void Promise.reject(new Error('a fault')))";

it.skipIf(process.platform === "win32")("still saves after a fault, and after the end of the session", async () => {
  const outfile = path.join(folder, "files-child.mjs");
  const entryPoints = [path.join(import.meta.dirname, "files-child.ts")];
  await build({ entryPoints, outfile, bundle: true, platform: "node", format: "esm", packages: "external" });
  const child = fork(outfile, [], {
    execArgv: ["--import", `data:text/javascript,${FAULT}`],
    serialization: "advanced",
  });
  const ended = once(child, "exit");
  const ask = async (name: string, ...args: unknown[]) => {
    child.send({ id: 1, name, args });
    // A child that dies never answers, so its end settles the call too, and the test fails at the
    // read instead of hanging.
    await Promise.race([once(child, "message"), ended]);
  };
  await ask("open", folder);
  for (const signal of ["SIGUSR2", "SIGTERM", "SIGINT", "SIGHUP"] as const) child.kill(signal);
  await ask("write", "a.md", Buffer.from("last words"));
  expect(fs.readFileSync(path.join(folder, "a.md"), "utf8")).toBe("last words");
  child.disconnect();
  // Exit code, then signal: a child that a signal had killed would give `null` and the name of
  // that signal.
  expect(await ended).toEqual([0, null]);
});
