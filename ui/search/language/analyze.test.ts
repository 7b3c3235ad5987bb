/*
 * Checks what analyzeSearchQuery derives from a parsed query: where matches must lie, what a new
 * note starts with, and which changes affect the results. Table rows pair a query text with the
 * expected outcome, and the last test alters the parsed query before it is analyzed.
 */
import { expect, it } from "vitest";
import { analyzeSearchQuery } from "./analyze";
import { parseSearchQuery } from "./parse";

const analyze = (text: string) => analyzeSearchQuery(parseSearchQuery(text));

// A hint names only what holds for every match. Two types joined by OR can be listed together, but
// a tag or a path gives nothing, as a match may lack either one. Signs such as the "#" of a tag
// and the final slash of a path are dropped.
it.each([
  ["type:task tag:a", { types: ["task"], tags: ["a"] }],
  ["type:task OR type:event", { types: ["task", "event"] }],
  ["tag:a OR path:x", {}],
  ["tag:a tag:b path:x/", { tags: ["a", "b"], paths: ["x"] }],
  ["type:book -tag:x", {}],
  ['tag:"#a"', { tags: ["a"] }],
])("tells where matches of %s must be", (text, hints) => {
  expect(analyze(text).subscriptionHints).toEqual(hints);
});

// A default needs one certain value. Both branches of the OR agree on the due date, so it stays
// while the differing tags go. Two different states cancel each other, and a negated tag gives
// nothing.
it.each([
  ["type:task tag:a", { noteType: "task", queryType: "task", values: { tags: ["a"] } }],
  ["type:Book", { noteType: null, queryType: "Book", values: { type: "Book" } }],
  ["tag:a OR tag:b", { queryType: null, values: {} }],
  ["(tag:a due:2024-05-01) OR (due:2024-05-01 tag:b)", { values: { due: "2024-05-01" } }],
  ["status:todo status:done status:todo priority:high", { values: { priority: "high" } }],
  ["due:today path:Home/ rating:5 -tag:x", { subdir: "Home", values: { rating: "5" } }],
])("gives a new note what %s asks for", (text, defaults) => {
  expect(analyze(text).creationDefaults).toMatchObject(defaults);
  // The check above lets surplus fields pass. This one compares the values in full, so an
  // unexpected default fails.
  expect({ ...analyze(text).creationDefaults.values }).toEqual(defaults.values);
});

it("gives a date of a new note no word that only finds dates", () => {
  const parsed = parseSearchQuery("Deadline:today When:today Seen:2024-05-01");
  // Only "When" is declared not to be a date, so it keeps the word "today". "Deadline" loses it,
  // while "Seen" keeps its fixed day.
  const { creationDefaults } = analyzeSearchQuery(parsed, { isDateField: (key) => key !== "When" });
  expect({ ...creationDefaults.values }).toEqual({ When: "today", Seen: "2024-05-01" });
});

it.each<[string, string[], string[]]>([
  ["word", ["title"], ["bodySensitive", "bodyTextSensitive", "titleSensitive"]],
  ["-tag:x", ["tags"], ["bodySensitive"]],
  ["occurs:thisweek", ["start", "end", "allDay"], ["relativeDateSensitive", "weekStartSensitive"]],
  ["due:<2024-01-01", ["due"], []],
  ["due:2024..today", ["due"], ["relativeDateSensitive"]],
  ["Deadline:thisweek", ["Deadline"], ["relativeDateSensitive", "weekStartSensitive"]],
  ["linkedfrom:this", ["title"], ["titleSensitive", "contextLinkSensitive"]],
  ["where:\"daysUntil(prop('Path')) > 1\"", ["Path", "subdir", "filename"], ["relativeDateSensitive"]],
])("tells what changes the results of %s", (text, keys, sensitivities) => {
  const analysis = analyze(text);
  // The order of the keys counts here, unlike that of the flags below.
  expect([...analysis.dependencyKeys]).toEqual(keys);
  // Collects each flag that is set by the ending of its name, so one that is set unexpectedly
  // fails the row as well.
  const found = Object.entries(analysis).flatMap(([name, value]) =>
    name.endsWith("Sensitive") && value ? [name] : [],
  );
  expect(found.sort()).toEqual(sensitivities.sort());
});

it("notices a faulty condition in a query that was put together elsewhere", () => {
  const parsed = parseSearchQuery('where:"1 +"');
  // With the parser's diagnostics emptied, the analysis has to find the fault in the formula by
  // itself.
  expect(analyzeSearchQuery({ ...parsed, diagnostics: [], execution: { mode: "ast-required" } }).valid).toBe(false);
});
