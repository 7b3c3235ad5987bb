/*
 * Checks that a registry survives being written and read back, that text which can't be used reads
 * as an empty registry, and that damaged records are dropped one at a time while a good neighbour
 * stays.
 */
import { expect, it } from "vitest";
import { EMPTY_REGISTRY, parseRegistry, serializeRegistry } from "./local-model-registry";

const record = {
  id: "a",
  sha256: "0a".repeat(32),
  sizeBytes: 5,
  mtimeMs: 1.5,
  manifestVersion: "1",
  installedAt: 1,
  source: "catalogue",
  licence: { spdx: "MIT", confirmed: true },
  verifiedByAppVersion: "1",
} as const;

it("reads back what it wrote", () => {
  const contents = { installed: { a: record }, pending: ["b"] };
  expect(parseRegistry(serializeRegistry(contents))).toEqual(contents);
  expect(serializeRegistry(EMPTY_REGISTRY)).toBe('{\n  "schema": 1,\n  "installed": {},\n  "pending": []\n}\n');
});

it.each([
  ["nothing", null],
  ["a text that was cut off", '{"schema":1,"installed":{"a"'],
  ["another schema", JSON.stringify({ schema: 2, installed: { a: record } })],
])("takes %s for an empty registry", (_, text) => {
  expect(parseRegistry(text)).toEqual(EMPTY_REGISTRY);
});

it("trusts no record that is damaged, and loses no other with it", () => {
  // Each entry breaks one rule: `b` holds the record whose id is `a`, `c` has a hash in capitals,
  // `d` an unknown source, `e` a size with a fraction, `f` a licence without `confirmed`.
  const damaged = {
    b: record,
    c: { ...record, id: "c", sha256: "0A".repeat(32) },
    d: { ...record, id: "d", source: "web" },
    e: { ...record, id: "e", sizeBytes: 1.5 },
    f: { ...record, id: "f", licence: { spdx: "MIT" } },
  };
  const text = JSON.stringify({ schema: 1, installed: { ...damaged, a: record }, pending: ["x", 3] });
  expect(parseRegistry(text)).toEqual({ installed: { a: record }, pending: ["x"] });
});
