/*
 * Checks that the copy equals its source, including prototypes and the order of keys.
 */
import { expect, it } from "vitest";
import { withOwnTexts } from "./own-texts";

it("gives a record with the same values, whatever its keys", () => {
  // Without a prototype there is no inherited setter, so `__proto__` becomes an ordinary key.
  const custom = Object.assign(Object.create(null), { ["__proto__"]: "a text of some length", day: [1, null, "x"] });
  const record = { title: "A title of some length", custom, when: new Date(0) };
  const own = withOwnTexts(record);
  expect(own).toStrictEqual(record);
  expect(Object.getPrototypeOf(own.custom)).toBeNull();
  expect(Object.keys(own.custom)).toEqual(Object.keys(custom));
});
