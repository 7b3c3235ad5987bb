/*
 * Drives a cursor store on a clock set by hand, to show what keeps a cursor alive and what pushes
 * it out.
 */
import { expect, it } from "vitest";
import { PluginCursorStore } from "./cursors";

const list = { ownerKey: "a", operation: "list", requestKey: "[]" };

it("keeps a cursor as long as it is used, and the latest ones of each plug-in", () => {
  let now = 0;
  const store = new PluginCursorStore({ now: () => now, ttlMilliseconds: 10, quotaPerOwner: 2 });
  const [first, second] = [store.create(list, 1), store.create(list, 2)];
  now = 9;
  expect(store.read(first, list)).toBe(1);
  // Past 10, where it would have ended, but the read at 9 moved that to 19.
  now = 18;
  expect(store.read(first, list)).toBe(1);
  expect(() => store.read(second, list)).toThrow("no longer available");
  const third = store.create(list, 3);
  store.read(first, list);
  // The read before put the first one last, so the quota of two drops the third.
  store.create(list, 4);
  expect(() => store.read(third, list)).toThrow("no longer available");
  expect(() => store.read(first, { ...list, ownerKey: "b" })).toThrow("no longer available");
  expect(store.read(first, list)).toBe(1);
});
