/*
 * Checks which words win: those for a known system code, then the error's own message where the
 * code is unknown or a number, then the thrown value as text.
 */
import { expect, it } from "vitest";
import { messageOf } from "./error-message";

it.each([
  [
    "a full disk",
    Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" }),
    "The disk is full.",
  ],
  ["a code of somebody else", Object.assign(new Error("Too late."), { code: "TOO_LATE" }), "Too late."],
  ["a platform error, whose code is a number", new DOMException("Gone.", "NotFoundError"), "Gone."],
  ["something thrown that is no error", null, "null"],
])("tells of %s in words", (_, error, words) => {
  expect(messageOf(error)).toBe(words);
});
