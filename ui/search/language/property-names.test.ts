/*
 * Tests which names before a colon are read as properties, including names with blanks and colons.
 * Each test installs its own lookup, which parseSearchQuery then uses without being handed it, and
 * the function kept in forget is called after each test.
 */
import { afterEach, expect, it } from "vitest";
import { parseSearchQuery } from "./parse";
import { installPropertyNames } from "./property-names";
import { serializeQueryAst } from "./write";

/**
 * Does nothing at first, so that afterEach has something to call even if no lookup was installed.
 */
let forget = () => {};
afterEach(() => forget());

it("finds properties whose names hold blanks and colons", () => {
  // The lookup ignores case, yet the field keeps the spelling of the query, as in `custom:Due
  // date`.
  forget = installPropertyNames((name) => ["due date", "og:title", "a"].includes(name.toLowerCase()));
  const read = (query: string) => {
    const { expression, diagnostics } = parseSearchQuery(query);
    expect(diagnostics).toEqual([]);
    // What a view stores reads the same.
    expect(parseSearchQuery(serializeQueryAst(expression)).filters).toEqual(parseSearchQuery(query).filters);
    return parseSearchQuery(query).filters.map(({ field, op, value, negate }) => [field, op, value, negate]);
  };
  expect(read('"Due date":2026 -"og:title":~Sea')).toEqual([
    ["custom:Due date", "=", "2026", false],
    ["custom:og:title", "~", "Sea", true],
  ]);
  expect(read('og:title:"The sea" a:b:c')).toEqual([
    ["custom:og:title", "=", "The sea", false],
    ["custom:a", "=", "b:c", false],
  ]);
  // None is a condition: an unknown name, a blank before the colon, and nothing behind it.
  expect(read('"other words":x "due date" :x "due date":')).toEqual([]);
});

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
    // Looks through the negation, so `-note:x` shows as plain text without its minus.
    const leaf = node?.type === "not" ? node.child : node;
    return leaf && "value" in leaf ? `${leaf.type} ${leaf.value}` : null;
  });
  expect(shown).toEqual(expected);
  expect(diagnostics).toEqual([]);
});
