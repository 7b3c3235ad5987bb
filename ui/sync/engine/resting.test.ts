/*
 * Moves a fake clock by hand to check when a rest ends and that failures still add up.
 */
import { expect, it } from "vitest";
import { Resting } from "./resting";

// Set back an hour, 3,605,000 ms would be left, more than the rest's 5000, so it ends.
it.each([
  ["right away", 0, true],
  ["later", 5000, false],
  ["after the clock was set back", -3_600_000, false],
])("leaves alone what failed, but not for long: %s", (_, passed, expected) => {
  let now = 10_000_000;
  const resting = new Resting(
    () => now,
    () => {},
  );
  resting.add("a");
  now += passed;
  expect(resting.has("a")).toBe(expected);
  expect(resting.add("a").failures).toBe(2);
});
