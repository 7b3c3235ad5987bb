/*
 * Runs the logger on a real temporary folder, a fresh one for each test, and reads back what lies
 * on the disk.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createFileLogger, MAX_LOG_BYTES, safeEventName } from "./file-logger";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "quimbel-log-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

it("writes one line for each event, and nothing that isn't an event's name", () => {
  const logger = createFileLogger(folder);
  logger.info("application_start");
  logger.error("/home/someone/Notes");
  const lines = readFileSync(logger.file, "utf8").split("\n");
  expect(lines[0]).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z info application_start$/);
  // A path isn't an event's name: the line is written, but with a fixed name in its place.
  expect(lines[1]).toMatch(/Z error invalid_log_event$/);
  // The last newline leaves an empty piece, which shows that two lines were written.
  expect(lines[2]).toBe("");
  expect(statSync(logger.file).mode & 0o777).toBe(0o600);
});

it.each([
  ["a".repeat(64), true],
  ["a".repeat(65), false],
  ["Event", false],
  ["1st", false],
  ["", false],
  ["two words", false],
  ["line\n", false],
])("knows whether %j names an event", (event, valid) => {
  expect(safeEventName(event)).toBe(valid ? event : "invalid_log_event");
});

it("starts a new file when the log is full, and keeps the last three", () => {
  const logger = createFileLogger(folder);
  const read = (suffix: string) =>
    existsSync(logger.file + suffix) ? readFileSync(logger.file + suffix, "utf8") : null;
  // Stretches the empty log to one byte below the limit. The size is checked before a line is
  // added, so the next line still goes in and takes the log past the limit.
  truncateSync(logger.file, MAX_LOG_BYTES - 1);
  logger.info("still_fits");
  expect(read(".1")).toBeNull();
  writeFileSync(`${logger.file}.1`, "one");
  writeFileSync(`${logger.file}.2`, "two");
  writeFileSync(`${logger.file}.3`, "three");
  // The log is full now: "two" replaces "three", "one" becomes the second, and the full log the
  // first.
  logger.warn("next_file");
  expect(read("")).toMatch(/^\S+ warn next_file\n$/);
  expect(read(".1")).toContain("still_fits");
  expect([read(".2"), read(".3")]).toEqual(["one", "two"]);
});

it("works on without a folder to write to", () => {
  const file = path.join(folder, "file");
  // `mkdirSync` can't make a folder below a plain file.
  writeFileSync(file, "");
  const logger = createFileLogger(file);
  logger.error("lost");
  expect(logger.directory).toBe(path.join(file, "logs"));
});
