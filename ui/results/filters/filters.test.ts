/*
 * Checks the parts of filtering that work on plain data: drafts of comparisons, their wording, and
 * how views and presets change together. No view or page is set up. The preset test carries one
 * value through adding, editing, updating and removing, so its later expectations rest on the
 * earlier steps.
 */
import { expect, it } from "vitest";
import { normalizeSearchConfig } from "../../records/search/search-config";
import { BUILTIN_FILTER_FIELDS, filterFieldFor } from "../../search/filters/fields";
import { checkDraft, comparisonOf, describeComparison, draftFor, draftOf, withOperator } from "./comparison";
import {
  addPreset,
  applyPreset,
  filterStateOf,
  presetNameProblem,
  removePreset,
  updatePreset,
  withChangedComparison,
} from "./criteria";

/**
 * The key has to be a built-in one; the assertion only quiets the type checker.
 */
const field = (key: string) => BUILTIN_FILTER_FIELDS.find((one) => one.key === key)!;

it("keeps what was typed where the next operator has a use for it", () => {
  const draft = { ...draftFor(field("due")), value: "today+1w" };
  // The single value becomes the start of the range, and the end begins empty.
  const range = withOperator(draft, "between");
  expect(comparisonOf(range)).toEqual({ property: "due", operator: "between", value: "today+1w", value2: "" });
  // Going back to an operator with one value drops the second.
  expect(comparisonOf(withOperator(range, "after"))).toEqual({ property: "due", operator: "after", value: "today+1w" });
  const overdue = withOperator(range, "is overdue");
  expect(comparisonOf(overdue)).toEqual({ property: "due", operator: "is overdue" });
  // Passing through an operator without a value loses the typed text: "today" is the fresh start,
  // not "today+1w".
  expect(comparisonOf(withOperator(overdue, "is"))).toMatchObject({ value: "today" });
});

it("adds no comparison that would say nothing", () => {
  const status = draftFor(field("status"));
  // Not valid, yet without a message, because an untouched draft is merely unfinished.
  expect(checkDraft(status)).toEqual({ isValid: false, error: "" });
  expect(checkDraft({ ...status, value: ["done"] })).toEqual({ isValid: true, error: "" });
  const number = draftFor(filterFieldFor("custom:Size", "Size", { type: "number" }));
  expect(checkDraft({ ...number, value: "abc" }).error).toBe("Enter a finite number.");
  expect(checkDraft(draftOf(number.field, { property: "custom:Size", operator: "contains", value: "1" })).isValid).toBe(
    true,
  );
});

it.each([
  [{ property: "status", operator: "is", value: ["in-progress", "done"] }, "Status is In progress, Done"],
  [{ property: "tags", operator: "contains any", value: ["a", "@ann"] }, "Tags contains any #a, @ann"],
  [{ property: "due", operator: "between", value: "today", value2: "today+1w" }, "Due between today and today+1w"],
  [{ property: "custom:Gone", operator: "is empty" }, "Gone is empty"],
])("words %j", (comparison, text) => {
  // The last row finds no built-in field, so its label has to come from the key: "custom:Gone"
  // reads "Gone".
  expect(
    describeComparison(
      comparison,
      BUILTIN_FILTER_FIELDS.find(({ key }) => key === comparison.property),
    ),
  ).toBe(text);
});

it("changes the comparison that was edited, also when others came or went meanwhile", () => {
  const is = (property: string, value: string) => ({ property, operator: "is", value });
  const [status, due, changed] = [is("status", "todo"), is("due", "today"), is("due", "today+1w")];
  expect(withChangedComparison([due], due, changed)).toEqual([changed]);
  // The copy is a different object with the same content, which shows that the match is not by
  // identity.
  expect(withChangedComparison([status, { ...due }], due, changed)).toEqual([status, changed]);
  // The edited comparison is gone here, so the changed one is added at the end.
  expect(withChangedComparison([status], due, changed)).toEqual([status, changed]);
});

it("lets views follow a preset until they differ from it", () => {
  // All three views start with the same query, so only their links to the preset can set them
  // apart later.
  const config = normalizeSearchConfig({
    query: "type:task",
    views: ["a", "b", "c"].map((id) => ({ id, name: id, filterQuery: "tag:x" })),
  });
  const preset = { id: "p", name: "Mine", query: "tag:x", filters: [] };
  let change = addPreset(config, "a", preset);
  // The second view is linked first and changed afterwards, which makes it the modified one. The
  // third is never linked, so it cannot count as modified.
  const edited = { ...applyPreset(change.views[1]!, preset), filterQuery: "tag:y" };
  change = { ...change, views: change.views.with(1, edited) };
  expect(change.views.map((view) => filterStateOf(view, change.filterPresets).isModified)).toEqual([
    false,
    true,
    false,
  ]);

  change = updatePreset(change, { ...preset, query: "tag:z" })!;
  // The first view was linked and unchanged, so it follows to "tag:z". The second keeps its own
  // "tag:y". The third still matches the old query but has no link, so it stays at "tag:x".
  expect(change.views.map(({ filterQuery }) => filterQuery)).toEqual(["tag:z", "tag:y", "tag:x"]);
  // Kept apart from `change`, which still holds the preset for the name checks below.
  const removed = removePreset(change, "p");
  expect(removed.filterPresets).toEqual([]);
  expect(removed.views.map((view) => [view.filterQuery, view.activeFilterPresetId])).toEqual([
    ["tag:z", null],
    ["tag:y", null],
    ["tag:x", null],
  ]);
  // Both names are trimmed and lowercased to compare, while the message quotes the typed one,
  // trimmed.
  expect(presetNameProblem(" mine ", change.filterPresets)).toBe("There is already a filter named “mine”.");
  // With its own id given, a preset may keep its name.
  expect(presetNameProblem("mine", change.filterPresets, "p")).toBe("");
});
