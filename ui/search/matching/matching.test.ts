import { expect, it } from "vitest";
import { normalizeSearchDateContext } from "../dates/context";
import { matchesSearchDateOverlap } from "../dates/match";
import { getCompiledSearchPredicatePlan, parseSearchQuery } from "../language/parse";
import type { SearchQueryNode } from "../language/query";
import type { SearchRecord } from "../result";
import { matchesFilters } from "./match-filters";
import { evaluateQueryNode, type NodeMatchContext } from "./match-node";

const dateContext = normalizeSearchDateContext({ now: new Date(2024, 4, 10, 12) });
const note: SearchRecord = {
  id: "n",
  type: "task",
  title: "Plan the Roof",
  subdir: "Projects/2024",
  filename: "roof.md",
  tags: ["work", 2024, "@Bea"],
  status: "todo",
  priority: "high",
  due: "2024-05-10",
  date: "2024-05-10T00:00:00.000Z",
  custom: {
    Rating: 4,
    parts: ["a", "b"],
    done: false,
    allDay: "no",
    start: "soon",
    constructor: "odd",
    seen: "2024-05-12T18:30",
  },
};
const inline = new Map([["n", new Set(["home/roof", "@ann"])]]);

function matches(text: string, row: SearchRecord = note): boolean {
  const parsed = parseSearchQuery(text);
  expect(parsed.diagnostics).toEqual([]);
  const context: NodeMatchContext = {
    matchesFilters,
    dateContext,
    dateOverlapPlan: new Map(),
    matchesDateOverlap: matchesSearchDateOverlap,
    predicatePlan: getCompiledSearchPredicatePlan(parsed),
    getInlineTags: (id) => inline.get(id),
  };
  const decide = (node: SearchQueryNode): boolean =>
    node.type === "not" ? !decide(node.child) : evaluateQueryNode(node, row, context);
  const byTree = decide(parsed.expression!);
  // Both ways of asking agree.
  if (parsed.execution.mode === "legacy") expect(matchesFilters(row, parsed, context)).toBe(byTree);
  return byTree;
}

it.each([
  ["price:3,5", true],
  ["price:3.50", true],
  ["price:>3,4", true],
  ["price:<3,4", false],
  ["price:3,4..3,6", true],
  ["price:3,6", false],
  ["written:3,5", true],
  ["sizes:3,5", true],
  ["code:1,250", true],
  ["weight:1,250", false],
])("reads the comma of %s as people mean it", (query, expected) => {
  const custom = { price: 3.5, written: "3,5", sizes: ["2,5", "3,5"], code: "1,250", weight: 1.25 };
  expect(matches(query, { ...note, custom })).toBe(expected);
});

it("finds what an outside calendar writes of whole days by the last of them", () => {
  const fair = { type: "event", start: "2026-05-06", end: "2026-05-08", custom: { calendarManaged: true } };
  for (const query of ["end:2026-05-07", "where:\"prop('end') == '2026-05-07'\""]) {
    expect(matches(query, { ...note, ...fair })).toBe(true);
  }
});

it.each([
  ["type:Task", true],
  ["type:note", false],
  ["tag:2024", true],
  ["tag:^home/", true],
  ["tag:Work", false],
  ["mention:@Ann", true],
  ["mention:bea", true],
  ["has:mention", true],
  ["has:rating", true],
  ["has:Due", true],
  ["has:end", false],
  ["-has:end", true],
  ["path:Projects", false],
  ["path:^Projects/", true],
  ["path:^proj", true],
  ["path:Projects/2024/", true],
  ["title:~roof", true],
  ["priority:>=medium", true],
  ["priority:<high", false],
  ["due:today", true],
  ["due:>today", false],
  ["date:today", true],
  ["date:2024-04..2024-05", true],
  ["date:2024-05-11", false],
  ["end:>today", false],
  ["-end:>today", true],
  ["rating:>=4", true],
  ["rating:1..3", false],
  ["rating:4.0", true],
  ["rating:4.5", false],
  ["parts:a,b", true],
  ["parts:~a", true],
  ["done:false", true],
  ["seen:2024-05-12", true],
  ["seen:2024-05-13", false],
  ["seen:thisweek+1w", true],
  ["seen:today", false],
  ["seen:2024-05", true],
  ["toString:~native", false],
  ["where:\"prop('rating') > 3\"", true],
  ["where:\"prop('missing') > 3\"", false],
  ["where:\"'true'\"", false],
  ["where:\"prop('allDay') == 'no'\"", true],
  ["where:\"contains(prop('path'), '2024/roof')\"", true],
  ["where:\"daysUntil(prop('due')) == 0\"", true],
])("decides %s: %s", (text, expected) => {
  expect(matches(text)).toBe(expected);
});

it.each(["tag:küche", "path:^Übung", "mention:jörg", "größe:>4", "has:größe", "where:\"prop('größe') == 5\""])(
  "finds letters however a computer has put them together: %s",
  (query) => {
    const decomposed = (text: string) => text.normalize("NFD");
    const row: SearchRecord = {
      ...note,
      tags: [decomposed("küche"), decomposed("@Jörg")],
      subdir: decomposed("Übung"),
      custom: { [decomposed("Größe")]: 5 },
    };
    for (const form of ["NFC", "NFD"]) expect(matches(query.normalize(form), row)).toBe(true);
  },
);

it("finds custom types, files by their extension, and nothing private", () => {
  const book: SearchRecord = { id: "b", type: "note", title: "Emma", subdir: "", custom: { type: "Book" } };
  expect(matches("type:book", book)).toBe(true);
  expect(matches("has:title", { ...book, private: true })).toBe(false);
  const pdf: SearchRecord = { id: "asset:a.pdf", type: "pdf", title: "a.pdf", _asset: true };
  expect(matches("type:PDF", pdf)).toBe(true);
});

it.each([
  ["status:reading", true],
  ["priority:>=medium", true],
  ["due:<2024-05", true],
  ["start:1939", true],
  ["start:<1950", true],
  ["start:>1939", false],
  ["type:novel", true],
  ["type:task", false],
  ["type:note", true],
  ["has:custom", false],
  ["has:assetref", false],
  ["has:derived", true],
  ["where:\"prop('Status') == 'reading'\"", true],
])("finds headers that others have written with capitals, or with what a field can't hold: %s", (query, expected) => {
  const custom = { Status: "reading", Priority: "high", Due: "2024-04-30", Type: ["novel", "task"], start: 1939 };
  const book = { id: "b", type: "note", title: "Emma", custom: { ...custom, derived: "from life" } };
  expect(matches(query, book)).toBe(expected);
});
