/*
 * Follows the inserted line `Moved` into later texts: changes elsewhere, even an equal line above
 * it, leave the answer true, while words added to the line or its removal make it false.
 */
import { expect, it } from "vitest";
import { followInsertedLines } from "./inserted-lines";

it.each([
  ["as it was", "One\n\nMoved\n\nTwo\n", true],
  ["other lines have changed", "New\nOne more\n\nMoved\nnext\n\nTwo\n", true],
  ["lines of the same words came first", "Moved\n\nOne\n\nMoved\n\nTwo\n", true],
  ["somebody has written on", "One\n\nMoved on\n\nTwo\n", false],
  ["somebody has written before it", "One\n\nNow Moved\n\nTwo\n", false],
  ["it has gone", "One\n\nTwo\n", false],
])("tells whether inserted lines stand there as they did: %s", (_, now, expected) => {
  expect(followInsertedLines("One\n\nTwo\n", "One\n\nMoved\n\nTwo\n")(now)).toBe(expected);
});
