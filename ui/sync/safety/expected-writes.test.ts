/*
 * Drives ExpectedWriteRegistry with times and hashes chosen by hand, and watches through onRemoved
 * which markers go and in what order. The tests cover matching and expiry, replacing and clearing
 * by id, and the limits for one path.
 */
import { expect, it } from "vitest";
import { EXPECTED_WRITE_GRACE_MS, EXPECTED_WRITES_PER_PATH, MAX_EXPECTED_WRITES_PER_PATH } from "../records/constants";
import { type ExpectedWriteMarker, ExpectedWriteRegistry } from "./expected-writes";

const marker = (contentHash: string | null, changes: Partial<ExpectedWriteMarker> = {}): ExpectedWriteMarker => ({
  path: "a",
  contentHash,
  source: "remote",
  expiresAt: 10_000,
  ...changes,
});

it("knows its own writes again, also when they are told twice, and nobody else's", () => {
  const gone: string[] = [];
  const registry = new ExpectedWriteRegistry({
    onRemoved: (reason, { contentHash }) => gone.push(`${reason} ${contentHash}`),
  });
  registry.markExpectedWrite(marker("x"), 0);
  registry.markExpectedWrite(marker(null, { source: "delete" }), 0);
  // Without an equal hash, the mismatch names the oldest live marker, here x.
  expect(registry.consumeIfHashMatches("a", "y", 1)).toMatchObject({ kind: "mismatch", marker: { contentHash: "x" } });
  expect(registry.consumeIfHashMatches("a", "x", 1).kind).toBe("match");
  expect(registry.hasRecentlyMatched(1 + EXPECTED_WRITE_GRACE_MS)).toBe(true);
  // The first match cut the marker's life to 1 + EXPECTED_WRITE_GRACE_MS. That last moment still
  // counts, but matching again can't extend it, since the earlier expiry wins.
  expect(registry.consumeIfHashMatches("a", "x", 1 + EXPECTED_WRITE_GRACE_MS).kind).toBe("match");
  expect(registry.consumeIfHashMatches("a", null, 10_000).kind).toBe("match");
  expect(registry.consumeIfHashMatches("b", null, 1).kind).toBe("none");
  expect(registry.hasPending("a", 20_001)).toBe(false);
  expect(gone).toEqual(["expired x", "expired null"]);
});

it("replaces the marker of a write that has gone on, and clears those of one that was given up", () => {
  const registry = new ExpectedWriteRegistry();
  registry.markExpectedWrite(marker("x", { id: "1" }));
  // The same id puts y in the place of x, still ahead of z.
  registry.markExpectedWrite(marker("y", { id: "1", expiresAt: 20_000 }));
  registry.markExpectedWrite(marker("z"));
  expect(registry.consumeIfHashMatches("a", "x", 1).kind).toBe("mismatch");
  registry.clear("a", "1");
  expect(registry.consumeIfHashMatches("a", "y", 1)).toMatchObject({ marker: { contentHash: "z" } });
});

it("never keeps many markers of one file, and first lets go of those whose echo came", () => {
  const gone: (string | null)[] = [];
  const registry = new ExpectedWriteRegistry({ onRemoved: (_, { contentHash }) => gone.push(contentHash) });
  const mark = (from: number, to: number) => {
    for (let index = from; index < to; index += 1) registry.markExpectedWrite(marker(`${index}`), 0);
  };
  mark(0, EXPECTED_WRITES_PER_PATH);
  registry.consumeIfHashMatches("a", "3", 1);
  // One more than EXPECTED_WRITES_PER_PATH: the matched 3 goes, although 0 is older.
  mark(100, 101);
  expect(gone).toEqual(["3"]);
  // None is matched any more, so markers pile up to MAX_EXPECTED_WRITES_PER_PATH before the
  // oldest, 0, has to go.
  mark(101, 100 + MAX_EXPECTED_WRITES_PER_PATH);
  expect(gone.slice(0, 2)).toEqual(["3", "0"]);
});
