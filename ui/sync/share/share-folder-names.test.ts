/*
 * Checks names for the folders of a share, and labels taken from addresses, with text that has
 * reserved characters, runs too long or leaves nothing usable.
 */
import { expect, it } from "vitest";
import { shareFolderNameFromEmail, shareFolderNamePair } from "./share-folder-names";

it.each([
  ["", "Shared"],
  [" . .. ", "Shared"],
  ["Q3: plans?", "Q3 plans"],
  ["a/b|c\td", "a b c d"],
  [" .hidden. ", "hidden"],
  ["release 1.2 notes", "release 1.2 notes"],
  [`${"x".repeat(79)} more`, "x".repeat(79)],
  [`${"x".repeat(79)}😀`, "x".repeat(79)],
])("makes a folder's name of %j", (text, name) => {
  // The number comes after the cut to 80, so 79 letters with " 2" make 81.
  expect(shareFolderNamePair(text, text, 2)).toEqual([name, `${name} 2`]);
});

it("gives no folder a name that Windows keeps for a device", () => {
  expect(shareFolderNamePair("con", "Aux")).toEqual(["con_", "Aux_"]);
});

it.each([
  ["jo.ann@example.org", "jo.ann"],
  ["***@example.org", null],
  ["@example.org", null],
  [`${"x".repeat(50)}@example.org`, "x".repeat(40)],
])("names the author of a change after %s", (address, label) => {
  expect(shareFolderNameFromEmail(address)).toBe(label);
});
