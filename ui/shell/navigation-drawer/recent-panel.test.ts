import { expect, it } from "vitest";
import { recentDayHeading, relativeOpenTime } from "./recent-panel";

const MINUTE = 60_000;

it.each([
  [59_000, "Just now"],
  [61_000, "1m ago"],
  [60 * MINUTE, "1h ago"],
  [24 * 60 * MINUTE - 1, "23h ago"],
  [6 * 24 * 60 * MINUTE, "6d ago"],
  [-MINUTE, "Just now"],
])("says how long ago something was opened: %i ms", (elapsed, text) => {
  const now = Date.UTC(2026, 2, 20);
  expect(relativeOpenTime(now - elapsed, now)).toBe(text);
});

it("counts days by the calendar", () => {
  const now = new Date(2026, 2, 30, 0, 1);
  const heading = (...date: [number, number, number, number, number]) => recentDayHeading(+new Date(...date), now);
  expect(heading(2026, 2, 29, 23, 59)).toBe("Yesterday");
  expect([heading(2026, 2, 31, 9, 0), heading(2026, 2, 28, 23, 59)]).toEqual(["Today", "Earlier"]);
});
