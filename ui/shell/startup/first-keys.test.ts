// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { isTypingKept } from "../kit/keep-typing";
import { keepFirstKeys, takeFirstKeys } from "./first-keys";

it("gives the first keys to what a start shows, unless somebody has begun something else", () => {
  keepFirstKeys();
  expect(isTypingKept()).toBe(true);
  expect(takeFirstKeys(true)).toBe(true);
  expect(isTypingKept()).toBe(false);

  keepFirstKeys();
  const search = document.body.appendChild(document.createElement("input"));
  // The focus fires `focusin`, which ends the keeping at once. `takeFirstKeys` then finds the
  // input as the active element and so returns false.
  search.focus();
  expect(isTypingKept()).toBe(false);
  expect(takeFirstKeys(true)).toBe(false);
});
