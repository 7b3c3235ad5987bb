/*
 * Runs the bootstrap as a program of its own, with arguments that end it before it makes any
 * folder, and checks its exit status and what it prints on either stream.
 */
import { spawnSync } from "node:child_process";
import path from "node:path";
import { expect, it } from "vitest";

it.each([
  [["-h"], 0, "Usage:"],
  [["--name"], 1, "Error: Missing value for --name."],
  [["--name", "--help"], 1, "Error: Provide exactly one destination directory."],
  [["one", "two"], 1, "Error: Provide exactly one destination directory."],
])("answers %j", (args, status, text) => {
  const script = path.join(import.meta.dirname, "bootstrap.mjs");
  const result = spawnSync(process.execPath, [script, ...args], { encoding: "utf8" });
  expect(result.stdout + result.stderr).toContain(text);
  expect(result.status).toBe(status);
});
