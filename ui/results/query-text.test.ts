/*
 * Pins down the exact text that the query builders give: which expressions are refused, how a base
 * query and an expression are joined, and how plain words become a query over several fields.
 */
import { describe, expect, it } from "vitest";
import { parseSearchQuery } from "../search/language/parse";
import { buildQuickSearchQuery, combineQueryWithExpression, validateSearchExpression } from "./query-text";

describe("a search expression", () => {
  it.each([
    ["  ", ""],
    ["status:todo OR tag:waiting", ""],
    ["sort:created", "Search expressions cannot contain sort:. Use the Sort control instead."],
  ])("is checked: %j", (text, error) => {
    // An empty error in the table stands for a valid expression, so each row needs only one
    // expected value.
    expect(validateSearchExpression(text)).toMatchObject({ valid: error === "", error });
  });

  it("is refused with what the language says of it", () => {
    const { valid, error } = validateSearchExpression("(status:todo");
    expect([valid, error]).toEqual([false, parseSearchQuery("(status:todo").diagnostics[0]?.message]);
  });

  it.each([
    [" type:task ", " ", " type:task "],
    ["", "tag:a OR tag:b", "tag:a OR tag:b"],
    ["type:task sort:created", "tag:a OR tag:b", "type:task AND (tag:a OR tag:b) sort:created"],
    ["(type:task", "tag:a", "((type:task) AND (tag:a)"],
  ])("narrows %j by %j", (base, expression, combined) => {
    // The base that can't be read is wrapped as text: "(type:task" keeps its open bracket inside a
    // new pair.
    expect(combineQueryWithExpression(base, expression)).toBe(combined);
  });
});

it.each([
  ["  ", ""],
  [
    " plan   B ",
    '(plan OR title:~plan OR tag:~plan OR Area:~plan OR "no name":~plan) AND (B OR title:~B OR tag:~B OR Area:~B OR "no name":~B)',
  ],
  ["type:x", '("type:x" OR title:~type:x OR tag:~type:x OR Area:~type:x OR "no name":~type:x)'],
])("looks for words everywhere: %j", (text, query) => {
  // The doubled "Area" must appear once per word, and "title" must not be added a second time.
  const found = buildQuickSearchQuery(text, { propertyKeys: ["Area", "Area", "no name", "title"] });
  expect(found).toBe(query);
  expect(parseSearchQuery(found).diagnostics).toEqual([]);
});
