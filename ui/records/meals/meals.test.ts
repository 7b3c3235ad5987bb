/*
 * Checks what is derived from the notes of recipes, meals, shopping lists and menus, and what is
 * written back into them. Summaries are built from frontmatter and, where given, a body, and are
 * filtered again when restored from storage. Changes to the extras of a meal are applied twice and
 * then read back, and menu lines are parsed and formatted again, so that neither direction can
 * drift from the other.
 */
import { expect, it } from "vitest";
import { readMealExtras, setMealExtras, writeMealExtras } from "./meal-extras";
import { mealSummaryFields, normalizeMealSummary } from "./meal-summary";
import { formatMenuLine, parseMenuBody, parseMenuLine } from "./menu-lines";
import { mealPlanningSlots } from "./planning-settings";
import { matchMealSlot, mealSlotLabel } from "./slots";

// Of a range the upper end counts. A total time wins over the sum of preparing and cooking, so 90
// minutes stand although prepTime is 10. February 30th, zero servings and the number 7 as a date
// are dropped without affecting the fields beside them. No body is passed, so nothing counted from
// it appears.
it.each([
  [{ type: "recipe", servings: "4–6 Personen" }, { servings: 6 }],
  [{ type: "recipe", servings: "serves 4 to 6" }, { servings: 6 }],
  [
    { type: "recipe", prepTime: 10, cookTime: "20", servings: "4" },
    { totalMinutes: 30, servings: 4 },
  ],
  [{ type: "recipe", prepTime: 10, totalTime: "1 h 30 min", date: "2026-01-01" }, { totalMinutes: 90 }],
  [
    { type: "meal", date: "2026-02-30", slot: " dinner ", mealStatus: "Cooked", recipe: "r1", servings: 0 },
    { mealSlot: "dinner", mealRecipeId: "r1", mealStatus: "cooked" },
  ],
  [{ type: "Shopping list", from: "2026-03-02", to: 7 }, { shoppingFrom: "2026-03-02" }],
  [{ type: "note", servings: 4 }, undefined],
])("sums up %j", (frontmatter, expected) => {
  expect(mealSummaryFields(frontmatter)).toEqual(expected);
});

it("counts what stands in the bodies", () => {
  expect(mealSummaryFields({ type: "recipe" }, "## Ingredients\n- 2 onions\n- onion")).toEqual({
    ingredientNames: ["onion"],
  });
  expect(mealSummaryFields({ type: "meal" }, "- no\n## Also buy\n- milk\n- bread\n## More\n- no")).toEqual({
    mealExtrasCount: 2,
  });
  // A count of zero extras is left out, whereas a shopping list keeps its zero.
  expect(mealSummaryFields({ type: "meal" }, "Text")).toEqual({});
  // Only milk and cheese are open. Butter is ticked, "plain" has no box and one item is code. The
  // last line has nothing after its box, so the brackets are read as its text and it counts as
  // having no box.
  const list = "## Dairy\n\n- [ ] milk\n- [x] butter\n- plain\n```\n- [ ] code\n```\n* [ ] cheese\n- [ ] ";
  expect(mealSummaryFields({ type: "shopping-list" }, list)).toEqual({ shoppingOpenCount: 2 });
});

it("restores only what is sound in a stored summary", () => {
  const sound = { servings: 2, ingredientNames: ["onion"], mealStatus: "planned", mealExtrasCount: 200 };
  const stored = {
    ...sound,
    ingredientNames: ["onion", "", 7],
    mealExtrasCount: 1e9,
    timesCooked: -1,
    lastCooked: "x",
  };
  // The count of 1e9 is capped at 200, and unsound fields have to be gone altogether.
  expect(normalizeMealSummary(stored)).toEqual(sound);
  for (const nothing of [null, [], "x", { servings: 0 }, { mealExtrasCount: 0 }]) {
    expect(normalizeMealSummary(nothing)).toBeUndefined();
  }
});

// Kept items bring their ticks and remarks along. As "gone" disappears, "b" and "c" lose the 4
// spaces that placed them below it. A heading goes once nothing is left under it, but stays for a
// remark, and items from several sections are gathered in the first.
it.each([
  ["nothing to add", "Text\r\n", [], "Text\n"],
  ["a first list", "Text\n\n", [" milk ", ""], "Text\n\n## Also buy\n\n- milk\n"],
  ["a list in an empty meal", "", ["milk"], "## Also buy\n\n- milk\n"],
  [
    "other items",
    "## Also buy\n- a\n  more of a\n\nBy me.\n\n## B\nx",
    ["b"],
    "## Also buy\n\n- b\n\nBy me.\n\n## B\nx\n",
  ],
  [
    "an item more, beside what was ticked and remarked",
    "## Also buy\n* [x] a\n  the red one\n- gone\n    - b\n      ripe\n    - c",
    ["a", "b", "new", "c"],
    "## Also buy\n\n* [x] a\n  the red one\n- b\n  ripe\n- new\n- c\n",
  ],
  ["no items any more", "A\n\n## Also buy\n\n- a\n", [], "A\n"],
  ["no items but a remark", "## Extras\nOn Friday!\n- a", [], "## Extras\n\nOn Friday!\n"],
  ["a list before a fence that never closes", "A\n```\n- b", ["c"], "A\n\n## Also buy\n\n- c\n\n```\n- b\n"],
  ["two lists as one", "## Extras\n- a\n# Also buy\n- b\nmine", ["c"], "## Extras\n\n- c\n\n# Also buy\n\nmine\n"],
])("writes what to buy besides: %s", (_, body, extras, expected) => {
  expect(setMealExtras(body, extras)).toBe(expected);
  // Writing the same extras again must change nothing, or each save would alter the note.
  expect(setMealExtras(expected, extras)).toBe(expected);
  expect(readMealExtras(expected)).toEqual(extras.map((extra) => extra.trim()).filter(Boolean));
});

it("writes no empty list", () => {
  expect(writeMealExtras([" "])).toBe("");
});

it.each([
  ["- Day 2 · lunch: leftovers of Day 1 · dinner", { kind: "leftovers", leftoversDay: 1, leftoversSlot: "dinner" }],
  ["- Day 3 · dinner: [[Chilli [hot]]] ×2.5", { kind: "recipe", recipeTitle: "Chilli [hot]", servings: 2.5 }],
  ["- Day 3 · late snack: [[Chilli]]", { kind: "recipe", slot: "late snack", servings: null }],
  ["- Day 12 · dinner: Eating out: pizza", { kind: "note", day: 12, text: "Eating out: pizza" }],
])("reads and writes the menu line %s", (text, expected) => {
  const line = parseMenuLine(text)!;
  expect(line).toMatchObject(expected);
  // Being written back exactly proves that the brackets within a title and the second colon of a
  // note survive.
  expect(formatMenuLine(line)).toBe(text);
});

it("reads a menu as far as it can", () => {
  const body = [
    "# Week",
    "- Day 2 · dinner: soup",
    "A remark",
    "- Day 0 · dinner: soup",
    "* day 1 • dinner : [[Chilli|hot]] x2,5",
    "- Day 99 · dinner: soup",
    "```",
  ].join("\r\n");
  const { lines, days, warnings } = parseMenuBody(body);
  expect(lines.map(({ day, recipeTitle, servings }) => [day, recipeTitle, servings])).toEqual([
    [1, "Chilli", 2.5],
    [2, null, null],
  ]);
  expect(days).toBe(2);
  expect(warnings).toEqual([
    'Line 4 was skipped: expected "Day n · slot: …".',
    "Line 6 was skipped: menus cover at most 56 days.",
  ]);
});

it("knows the meals of a day", () => {
  expect(mealPlanningSlots(null)).toEqual(["breakfast", "lunch", "dinner", "snack"]);
  // A colon ends the slot in a menu line, so it is taken out of a slot's name.
  expect(mealPlanningSlots({ slots: ["Brunch: late", ""] })).toEqual(["Brunch late"]);
  // The spelling from the settings is returned, not the one that was typed.
  expect(matchMealSlot("DINNER ", ["Dinner"])).toBe("Dinner");
  expect(mealSlotLabel("dinner")).toBe("Dinner");
});
