/*
 * Checks how handles share their values in the registry, and which words of an error decide its
 * class.
 */
import { expect, it } from "vitest";
import { classifyIoError, createLabelledMetricsRegistry } from "./metrics";

it("adds up what is counted under one name and one set of labels", () => {
  const registry = createLabelledMetricsRegistry();
  const writes = registry.counter("fs.writes");
  expect(registry.all()).toEqual({ "fs.writes": 0 });
  writes.inc(5);
  registry.counter("fs.writes").inc();
  // Both handles write to the one value behind the name: 5 + 1.
  expect(writes.get()).toBe(6);
  const failed = (labels: Record<string, string>) => registry.counter("sync.write_failed", labels);
  failed({ reason: "io", domain: "notes" }).inc();
  // The order of the labels makes no difference, so this adds to the counter of the line before.
  failed({ domain: "notes", reason: "io" }).inc();
  failed({ reason: "permission", domain: "notes" }).inc();
  expect(Object.values(registry.all())).toEqual([6, 2, 1]);
  registry.gauge("data.open").set(3);
  registry.gauge("data.open").set(1);
  // A gauge replaces its value: 1, not 3 + 1.
  expect(registry.gauge("data.open").get()).toBe(1);
  registry.reset();
  expect(registry.all()).toEqual({});
  // Reading through an old handle gives 0 without bringing the entry back; the next `inc` does
  // that.
  expect(writes.get()).toBe(0);
  writes.inc();
  expect(registry.all()).toEqual({ "fs.writes": 1 });
});

// The second case names a disk as well: permission is looked for first and wins.
it.each([
  [new Error("EACCES: permission denied, open"), "permission"],
  [new Error("Permission for the disk is gone"), "permission"],
  [new Error("Rate limit exceeded"), "rate_limited"],
  [new Error("ENOSPC: no space left on device"), "io"],
  ["The disk is full", "io"],
  [new Error("Timed out"), "unknown"],
  [undefined, "unknown"],
])("finds the cause of %s", (error, cause) => {
  expect(classifyIoError(error)).toBe(cause);
});
