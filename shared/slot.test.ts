/*
 * Puts values into both kinds of slot and takes them away out of order, checking after each step
 * which value counts.
 */
import { expect, it } from "vitest";
import { JoinedSlot, Slot } from "./slot";

it("never brings back what was taken away, in whatever order that happens", () => {
  const slot = new Slot<string>();
  const endFirst = slot.put("first");
  const endSecond = slot.put("second");
  const endThird = slot.put("third");
  endSecond();
  expect(slot.current).toBe("third");
  endThird();
  expect(slot.current).toBe("first");
  endFirst();
  // A second call finds nothing left to remove and does no harm.
  endSecond();
  expect(slot.current).toBeNull();

  const joined = new JoinedSlot<{ a?: number; b?: number }>({ a: 0 });
  const endA = joined.put({ a: 1, b: 1 });
  const endB = joined.put({ a: 2 });
  expect(joined.current).toEqual({ a: 2, b: 1 });
  // Joined anew from what remains, so b goes too.
  endA();
  expect(joined.current).toEqual({ a: 2 });
  endB();
  expect(joined.current).toEqual({ a: 0 });
});
