/*
 * Checks inTheirPlaces with rows written as single letters, so that "cab" stands for three rows in
 * that order.
 */
import { expect, it } from "vitest";
import type { ViewRow } from "./contract/columns";
import { inTheirPlaces } from "./kept-places";

const rows = (ids: string) => [...ids].map((id) => ({ id }) as ViewRow);

it.each([
  ["the order changes", "abc", "cab", "abc"],
  ["one isn't found any more", "abc", "ca", "abc"],
  ["one is gone for good", "axb", "ba", "ab"],
  ["one has got another id", "aob", "bna", "anb"],
  ["others come", "abc", "vcwa", "vabcw"],
])("keeps rows in their places while %s", (_, shown, found, expected) => {
  // The file of "x" is gone and that of "o" is now "n", so "aob" becomes "anb".
  const idOf = ({ id }: ViewRow) => (id === "x" ? undefined : id === "o" ? "n" : id);
  const placed = inTheirPlaces({ shown: rows(shown), found: rows(found), idOf, takesNew: true });
  expect(placed.map(({ id }) => id).join("")).toBe(expected);
});
