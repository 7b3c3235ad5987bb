/*
 * Checks diffLists and mergeLists on short lists and on lists with 300,000 items of "a" and "b",
 * which form too many equal pairs to be compared whole. Words that stand once in the lists mark
 * where they can be cut.
 */
import { expect, it } from "vitest";
import { diffLists, mergeLists } from "./compare-lists";

/** Lines of two kinds, in an order that nothing repeats. */
function disorder(count: number, seed: number): string[] {
  let state = seed;
  return Array.from({ length: count }, () => {
    // The product stays below 2 ** 53 and is exact, so a seed gives the same list every time. Seed
    // 1 starts with b, b, b, a.
    state = (state * 16807) % 2147483647;
    return state % 2 === 0 ? "a" : "b";
  });
}

/**
 * Rebuilds the second list from the first; the differences must come in rising order, as `at` only
 * moves on.
 */
function change(before: readonly string[], after: readonly string[]): string[] {
  let at = 0;
  const changed = diffLists(before, after).flatMap(({ before: [from, count], after: [to, added] }) => {
    const kept = before.slice(at, from);
    at = from + count;
    return [...kept, ...after.slice(to, to + added)];
  });
  return [...changed, ...before.slice(at)];
}

// Compared item by item, this would take the better part of an hour.
const [one, other, third] = [1, 2, 3].map((seed) => disorder(300_000, seed)) as [string[], string[], string[]];

it("finds what differs between any two lists, however often their items come again", () => {
  expect(diffLists(["a", "b", "c"], ["a", "c", "d"])).toEqual([
    { before: [1, 1], after: [1, 0] },
    { before: [3, 0], after: [2, 1] },
  ]);
  const [before, after] = [
    [...one, "middle", "x", "end"],
    [...other, "middle", "y", "end"],
  ];
  expect(change(before, after).join("\n")).toBe(after.join("\n"));
  expect(diffLists(before, after).at(-1)).toEqual({ before: [300_001, 1], after: [300_001, 1] });
});

it("joins changes in different places of a list that can't be compared as a whole", () => {
  // "mark" cuts the lists: before it only theirs differs from the base, behind it only ours.
  const merged = mergeLists([...one, "mark", "mine", "end"], [...one, "mark", "end"], [...other, "mark", "end"]);
  expect(merged.flatMap(({ ok }) => ok).join("\n")).toBe([...other, "mark", "mine", "end"].join("\n"));
  // No item stands just once in these lists, so they stay one piece and clash as a whole.
  const clashes = mergeLists(one, other, third).map(({ conflict }) => [conflict?.a.join(""), conflict?.b.join("")]);
  expect(clashes).toEqual([[one.join(""), third.join("")]]);
});
