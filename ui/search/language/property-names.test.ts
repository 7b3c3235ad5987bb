import { afterEach, expect, it } from "vitest";
import { parseSearchQuery } from "./parse";
import { installPropertyNames } from "./property-names";

let forget = () => {};
afterEach(() => forget());

it.each([
  ["localhost:8080", ["text localhost:8080"]],
  ["std::vector", ["text std::vector"]],
  ["Re:Meeting -note:x", ["text Re:Meeting", "text note:x"]],
  ['Re:"Meeting notes"', ["text Re:", "phrase Meeting notes"]],
  ["rating:5 due:today", ["metadata 5", "metadata today"]],
])("takes what stands before a colon for words unless a property is called so: %s", (query, expected) => {
  forget = installPropertyNames((name) => name === "rating");
  const { expression, diagnostics } = parseSearchQuery(query);
  const leaves = expression?.type === "and" ? expression.children : [expression];
  const shown = leaves.map((node) => {
    const leaf = node?.type === "not" ? node.child : node;
    return leaf && "value" in leaf ? `${leaf.type} ${leaf.value}` : null;
  });
  expect(shown).toEqual(expected);
  expect(diagnostics).toEqual([]);
});
