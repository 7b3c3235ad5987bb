// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { MealEntry } from "../../vault/meals/contracts/meals";
import { mealMinutesLabel, mealWeekRangeLabel, ratingStars } from "./meal-labels";
import { showPlanMealDialog } from "./plan-meal-dialog";
import { showRateMealDialog } from "./rate-meal-dialog";
import { buildMealWeek } from "./week-model";

const named = (name: string) => {
  const all = [...document.querySelectorAll<HTMLElement>("button, input, select")];
  const found = all.find((one) => one.getAttribute("aria-label") === name || one.textContent === name);
  if (!found) throw new Error(`nothing is called "${name}"`);
  return found as HTMLInputElement;
};
const press = (key: string) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
const errorText = () => document.querySelector(".mp-dialog-error")?.textContent;

beforeEach(() => document.body.replaceChildren());
afterEach(() => expect(document.querySelector(".mp-dialog")).toBeNull());

const recipes = [
  { id: "curry", title: "Curry", meta: "never cooked", servings: 6, folded: "curry" },
  { id: "brulee", title: "Crème brûlée", meta: "never cooked", servings: null, folded: "creme brulee" },
];
const options = {
  date: "2026-01-05",
  slot: "brunch",
  slots: ["breakfast", "dinner"],
  listRecipes: () => recipes,
  recentMeals: [{ id: "m1", title: "Curry", date: "2026-01-04", slot: "dinner" }],
};

describe("planning a meal", () => {
  it("takes a recipe by its name and the keyboard alone, in a slot that the settings no longer have", async () => {
    const result = showPlanMealDialog(options);
    const search = named("Search recipes");
    expect(document.activeElement).toBe(search);
    search.value = "creme";
    search.dispatchEvent(new Event("input"));
    press("Enter");
    expect(document.querySelector('[aria-selected="true"]')?.textContent).toContain("Crème brûlée");
    press("Enter");
    const when = { date: "2026-01-05", slot: "brunch" };
    expect(await result).toEqual({ kind: "recipe", ...when, recipeId: "brulee", servings: 4 });
  });

  it("says what is missing and keeps what was entered while one looks at the other kinds", async () => {
    const result = showPlanMealDialog({ ...options, recipeId: "curry" });
    expect(document.querySelector(".mp-servings-row")?.textContent).toContain("6+Recipe makes 6");
    named("Leftovers").click();
    named("Plan meal").click();
    expect(errorText()).toBe("Choose the meal these are leftovers of.");
    document.querySelector<HTMLElement>('.mp-pick-row[data-id="m1"]')!.click();
    document.querySelector("textarea")!.value = "4 naan\n\n";
    named("Note").click();
    named("Plan meal").click();
    expect(errorText()).toBe("Write a short note.");
    named("Date").value = "";
    named("Plan meal").click();
    expect(errorText()).toBe("Choose a date.");
    named("Date").value = "2026-01-06";
    named("Leftovers").click();
    named("Plan meal").click();
    const when = { date: "2026-01-06", slot: "brunch" };
    expect(await result).toEqual({ kind: "leftovers", ...when, leftoversOf: "m1", extras: ["4 naan"] });
  });

  it("plans as many servings as the recipe was scaled to", async () => {
    const result = showPlanMealDialog({ ...options, recipeId: "curry", servings: 8.7 });
    expect(document.querySelector(".mp-servings-row")?.textContent).toContain("9+Recipe makes 6");
    named("Plan meal").click();
    expect(await result).toMatchObject({ recipeId: "curry", servings: 9 });
  });

  it("plans no recipe of before while one looks for another", async () => {
    const result = showPlanMealDialog({ ...options, recipeId: "curry" });
    const search = named("Search recipes");
    search.value = "creme";
    search.dispatchEvent(new Event("input"));
    named("Plan meal").click();
    expect(errorText()).toBe("Choose a recipe.");
    search.value = "";
    named("Plan meal").click();
    expect(await result).toMatchObject({ recipeId: "curry" });
  });

  it("says that the recipes could not be read", async () => {
    vi.spyOn(console, "warn").mockImplementationOnce(() => {});
    const result = showPlanMealDialog({
      ...options,
      listRecipes() {
        throw new Error("broken");
      },
    });
    expect(document.querySelector(".mp-pick")?.textContent).toBe("Recipes could not be loaded.");
    press("Escape");
    expect(await result).toBeNull();
  });
});

it("rates by keys, and clears the rating with a press on its own star", async () => {
  const save = async () => {};
  const rated = showRateMealDialog({ mealId: "curry", title: "Curry", subtitle: "", save });
  press("ArrowLeft");
  press("ArrowRight");
  expect(document.activeElement).toBe(named("2 stars — Meh"));
  named("Save").click();
  expect(await rated).toEqual({ rating: 2, note: "" });
  const cleared = showRateMealDialog({ mealId: "curry", title: "Curry", subtitle: "", rating: 5, save });
  press("ArrowRight");
  named("5 stars — Loved it").click();
  named("Save").click();
  expect(await cleared).toEqual({ rating: null, note: "" });
});

it("files a week's meals by day and slot, whatever the slot's case", () => {
  const meal = (id: string, changes: Partial<MealEntry>): MealEntry => ({
    id,
    title: id,
    date: "2026-01-05",
    slot: "dinner",
    kind: "recipe",
    recipeId: "r",
    recipeTitle: "Curry",
    recipeTotalMinutes: 90,
    leftoversOf: null,
    leftoversTitle: null,
    servings: 4,
    status: "planned",
    rating: null,
    extrasCount: 0,
    label: "Curry",
    ...changes,
  });
  const week = buildMealWeek(
    [
      meal("a", { slot: "Dinner", status: "cooked" }),
      meal("b", { slot: "brunch", recipeTitle: null, recipeTotalMinutes: null, extrasCount: 2 }),
      meal("c", { slot: "brunch", date: "2026-01-11", kind: "leftovers" }),
      meal("d", { date: "2026-01-12" }),
    ],
    { anchor: "2026-01-07", weekStart: "monday", slots: ["breakfast", "dinner"], today: "2026-01-07" },
  );
  expect(week.subtitle).toBe("5 – 11 January 2026 · 3 meals planned · 1 cooked");
  expect(week.slots.map(({ id, extra }) => [id, extra])).toEqual([
    ["breakfast", false],
    ["dinner", false],
    ["brunch", true],
  ]);
  const shown = week.days.map(({ cells }) => cells.map(({ cards }) => cards.map(({ title, meta }) => [title, meta])));
  expect(shown[0]).toEqual([[], [["Curry", "×4 · 1 h 30"]], [["Curry", "×4 · +2 to buy"]]]);
  expect(shown[6]![2]).toEqual([["Leftovers · Unknown", "Leftovers · source missing"]]);
  expect(week.days.filter(({ isToday }) => isToday).map(({ dayLabel }) => dayLabel)).toEqual(["Wednesday 7 January"]);
});

it.each([
  ["2026-01-05", "2026-01-11", "5 – 11 January 2026"],
  ["2026-01-27", "2026-02-02", "27 January – 2 February 2026"],
  ["2025-12-29", "2026-01-04", "29 Dec 2025 – 4 Jan 2026"],
])("names the days from %s to %s", (from, to, label) => expect(mealWeekRangeLabel(from, to)).toBe(label));

it("writes times and stars", () => {
  expect([0, 5, 60, 90].map(mealMinutesLabel)).toEqual(["", "5 min", "1 h", "1 h 30"]);
  expect([null, 0, 3, 2.5, 6].map(ratingStars)).toEqual(["", "", "★★★☆☆", "", ""]);
});
