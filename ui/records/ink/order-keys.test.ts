/*
 * Exercises sibling order keys with fixed examples and generated insertions. The longer tests act
 * as the caller: they request a key, apply the returned rekeys to their own list, then insert the
 * new record. Plain string comparison suffices to check order, because character codes rise just
 * as the digits do: 0-9, A-Z, a-z.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { allocateSiblingKey, orderKeyBetween, orderKeysBetween, spreadOrderKeys } from "./order-keys";

it.each([
  [null, null, "V"],
  ["A", null, "a"],
  ["A", "B", "AV"],
  ["A", "A0", null],
  ["B", "A", null],
  ["A", "A", null],
  [null, "1", "0V"],
  [null, "10", "1"],
  ["z", null, "zV"],
  ["A", "A01", "A00V"],
])("finds a key between %j and %j", (lower, upper, expected) => {
  expect(orderKeyBetween(lower, upper)).toBe(expected);
});

it("keeps the order through any insertions", () => {
  fc.assert(
    fc.property(fc.array(fc.nat(), { maxLength: 120 }), (places) => {
      let list: { id: string; orderKey: string }[] = [];
      places.forEach((place, count) => {
        const position = place % (list.length + 1);
        // At the end of the list there is no sibling, so the undefined id means append.
        const { orderKey, rekeys } = allocateSiblingKey(list, list[position]?.id);
        const keys = new Map(rekeys.map((entry) => [entry.id, entry.orderKey]));
        // Rekeys must land before the insertion, since the new key was chosen to fit among them.
        list = list.map((entry) => ({ ...entry, orderKey: keys.get(entry.id) ?? entry.orderKey }));
        list.splice(position, 0, { id: `${count}`, orderKey });
      });
      const ordered = list.map(({ orderKey }) => orderKey);
      // The set drops duplicates, so two equal keys fail here too.
      expect(ordered).toEqual([...new Set(ordered)].sort());
    }),
  );
});

it("makes room by new keys for everybody when a place is full", () => {
  let list = [
    { id: "a", orderKey: "A" },
    { id: "b", orderKey: "A0" },
  ];
  // Three keys are spread over 62² = 3844 values: 961, 1922 and 2883 give "FV", "V01" and "kV",
  // and the middle one is the new record's.
  const { orderKey, rekeys } = allocateSiblingKey(list, "b");
  expect(rekeys.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(rekeys[0]!.orderKey < orderKey && orderKey < rekeys[1]!.orderKey).toBe(true);

  // Always before the same one: keys grow longer, but never without end.
  list = [{ id: "last", orderKey: "V" }];
  let longest = 0;
  for (let index = 0; index < 2000; index++) {
    const next = allocateSiblingKey(list.slice(-2), "last");
    longest = Math.max(longest, next.orderKey.length);
    // Only the last two siblings got new keys, so older entries with outdated ones are dropped.
    if (next.rekeys.length > 0) list = [{ id: "last", orderKey: next.rekeys.at(-1)!.orderKey }];
    list.splice(-1, 0, { id: `${index}`, orderKey: next.orderKey });
  }
  expect(longest).toBeLessThanOrEqual(128);
});

it.each([
  ["a missing neighbour", [{ id: "a", orderKey: "A" }], "x", "Missing insertion neighbor"],
  [
    "one sibling twice",
    [
      { id: "a", orderKey: "A" },
      { id: "a", orderKey: "B" },
    ],
    null,
    "Invalid sibling list",
  ],
  ["a key of other characters", [{ id: "a", orderKey: "é" }], null, "Invalid sibling order key"],
])("refuses %s", (_, siblings, beforeId, message) => {
  expect(() => allocateSiblingKey(siblings, beforeId)).toThrow(message);
});

it("spreads any number of keys in order, none ending in zero", () => {
  // 61 is the largest count that two digits serve; 62 needs a third.
  for (const count of [0, 1, 2, 61, 62, 500, 4000]) {
    const keys = spreadOrderKeys(count);
    expect(keys).toHaveLength(count);
    expect(keys).toEqual([...new Set(keys)].sort());
    expect(keys.some((key) => key.endsWith("0"))).toBe(false);
  }
  // Halving recursively: one middle key, 249 before it and 250 after.
  expect(orderKeysBetween("A", "B", 500)).toHaveLength(500);
});
