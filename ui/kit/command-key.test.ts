/*
 * Checks that a key code from 65 to 90 decides the name, and otherwise the key itself does.
 */
import { expect, it } from "vitest";
import { commandKey } from "./command-key";

it.each([
  ["Z on a Russian keyboard", "я", 90, "z"],
  ["Z with Shift", "Z", 90, "z"],
  ["a key without a letter", "ArrowUp", 38, "arrowup"],
  ["a key that a program presses", "Y", undefined, "y"],
])("names %s", (_, key, keyCode, name) => {
  expect(commandKey({ key, keyCode })).toBe(name);
});
