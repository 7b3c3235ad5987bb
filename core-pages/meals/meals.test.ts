// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { buildMealWeek } from "../../ui/meals/dialogs/week-model";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { MealEntry } from "../../ui/vault/meals/contracts/meals";
import type { MenuResult } from "../../ui/vault/meals/contracts/menus";
import { createMealGrid } from "./meal-grid";
import { MealsPage } from "./meals-page";
import { formatMenuPreview, showApplyMenuDialog } from "./menu-dialogs";
import { PageServices } from "./page-services";
import { buildWeekPlanPrompt, PlanTab } from "./plan-tab";
import { showShoppingListDialog } from "./shopping-list-dialog";
import { ShoppingTab } from "./shopping-tab";

/**
 * A planned recipe meal for dinner on 5 January 2026; a test names only what differs.
 */
const meal = (id: string, changes: Partial<MealEntry> = {}): MealEntry => ({
  id,
  title: id,
  date: "2026-01-05",
  slot: "dinner",
  kind: "recipe",
  recipeId: "curry",
  recipeTitle: "Curry",
  recipeTotalMinutes: null,
  leftoversOf: null,
  leftoversTitle: null,
  servings: 4,
  status: "planned",
  rating: null,
  extrasCount: 0,
  label: "Curry",
  ...changes,
});
/**
 * Lunch comes before dinner and the 6th is today, which settles where the arrow keys lead from a
 * given cell.
 */
const week = (...meals: MealEntry[]) =>
  buildMealWeek(meals, { anchor: "2026-01-05", slots: ["lunch", "dinner"], today: "2026-01-06" });
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
/**
 * Goes by the exact text, so a button that has only an icon and a label isn't found this way.
 */
const button = (name: string) => [...document.querySelectorAll("button")].find((one) => one.textContent === name)!;

it("keeps a dragged meal in hand while the week changes, and the keys on their meal", () => {
  const events: unknown[] = [];
  // Writes down the name of the callback, the id of the card and the other arguments. It returns
  // nothing, so the grid takes each act as done at the next microtask.
  const log =
    (name: string) =>
    (card: { id: string }, ...rest: unknown[]) =>
      void events.push([name, card.id, ...rest]);
  const grid = createMealGrid({
    el: document.body,
    onAdd: () => {},
    onOpen: log("open"),
    onOpenMeal: log("meal"),
    onMove: log("move"),
    onStatus: log("status"),
    onServings: log("servings"),
    onRemove: log("remove"),
    onRate: log("rate"),
  });
  grid.update(week(meal("a"), meal("b", { status: "cooked", date: "2026-01-07" })));
  const card = find('[data-meal-id="a"]');
  const cell = (date: string, slot: string) => find(`.meal-cell[data-date="${date}"][data-slot="${slot}"]`);
  // A plain Event has no dataTransfer, so this also covers a drag that goes by the grid's own
  // field alone.
  card.dispatchEvent(new Event("dragstart", { bubbles: true }));
  grid.update(week(meal("a"), meal("c")));
  // The dragged card is still the same element, and the new meal isn't drawn yet.
  expect([card.isConnected, document.querySelector('[data-meal-id="c"]')]).toEqual([true, null]);
  // A drop on the card's own cell asks for no move but ends the drag, which draws the week that
  // was held back.
  cell("2026-01-05", "dinner").dispatchEvent(new Event("drop"));
  expect([events, find('[data-meal-id="c"]') !== null]).toEqual([[], true]);

  // Looked up again, because the drawing has replaced the element from before.
  find('[data-meal-id="a"]').dispatchEvent(new Event("dragstart", { bubbles: true }));
  cell("2026-01-06", "lunch").dispatchEvent(new Event("drop"));
  grid.focusMeal("a");
  // Sends the key to whatever has the focus, so the presses after the next update also show that
  // the focus came back to the meal.
  const press = (key: string, init: KeyboardEventInit = {}) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, ...init }));
  // The meal is still planned and can't be rated, so this leaves no event.
  press("r");
  // Each key goes on from what the one before it asked for, though the week doesn't show that yet.
  press(" ");
  press("r");
  press("o", { ctrlKey: true });
  // The week still shows the 5th. The first press asks for the 6th and the second, going on from
  // there, for the 7th, both at dinner; the drop on lunch above isn't counted in, as only presses
  // are remembered.
  press("ArrowRight", { ctrlKey: true, shiftKey: true });
  press("ArrowRight", { ctrlKey: true, shiftKey: true });
  grid.update(week(meal("a", { status: "cooked", date: "2026-01-06" })));
  // With Alt the key isn't the grid's, so only the next press rates.
  press("r", { altKey: true });
  press("r");
  press("Delete");
  expect(events).toEqual([
    ["move", "a", "2026-01-06", "lunch"],
    ["status", "a", "cooked"],
    ["rate", "a"],
    ["meal", "a"],
    ["move", "a", "2026-01-06", "dinner"],
    ["move", "a", "2026-01-07", "dinner"],
    ["rate", "a"],
    ["remove", "a"],
  ]);
  grid.destroy();
});

it("shops for the ticked recipe meals of valid days", async () => {
  // Four meals, of which only a and b count: c is a note and d is already cooked. Both are made by
  // the same recipe, hence two meals but one recipe below.
  const meals = [meal("a"), meal("b"), meal("c", { kind: "note", label: "Out" }), meal("d", { status: "cooked" })];
  // A range that begins on the 6th or later finds no meals, so the test picks a case by the From
  // date alone.
  const listMeals = ({ from }: { from: string }) => (from < "2026-01-06" ? meals : []);
  let hasIngredients = true;
  const choice = showShoppingListDialog({
    from: "2026-01-05",
    to: "2026-01-11",
    staplesMode: "omit",
    listMeals,
    // Reads the variable at each call, so that the test can change the answer while the dialog is
    // open.
    hasIngredients: () => hasIngredients,
  });
  const from = find('[aria-label="From"]') as HTMLInputElement;
  const setFrom = (value: string) => {
    from.value = value;
    from.dispatchEvent(new Event("input"));
    return find(".mp-status").textContent;
  };
  // The 12th is after the end of the range on the 11th.
  expect(setFrom("2026-01-12")).toBe("Choose a valid date range.");
  expect(setFrom("2026-01-06")).toBe("Choose at least one recipe meal.");
  // Refused, so the dialog stays open and the promise is still pending. The reason moves from the
  // status to the error.
  button("Create list").click();
  expect(find(".mp-dialog-error").textContent).toBe("Choose at least one recipe meal.");
  expect(find(".mp-status").textContent).toBe("");
  hasIngredients = false;
  expect(setFrom("2026-01-04")).toMatch(/^2 meals · 1 recipe · no ingredients found in /);
  hasIngredients = true;
  expect(setFrom("2026-01-05")).toBe("2 meals · 1 recipe");
  // Takes the tick from b, which leaves only a in the result.
  (find('[aria-label="b"]') as HTMLInputElement).click();
  button("Create list").click();
  const days = { from: "2026-01-05", to: "2026-01-11" };
  expect(await choice).toEqual({ ...days, mealIds: ["a"], title: "", staplesMode: "omit" });
});

it("says which recipes can't be shopped for while they are locked", async () => {
  // The recipe can be found but is locked, so the status has to name it as one without
  // ingredients.
  const data = { listMeals: () => [meal("a")], getFile: () => ({ type: "recipe", locked: true }) };
  const services = new PageServices(data as unknown as VaultDataLayer, {} as PageContext);
  const done = new ShoppingTab({ services, setSubtitle: () => {} }).createList({
    from: "2026-01-05",
    to: "2026-01-11",
  });
  expect(find(".mp-status").textContent).toBe("1 meal · 1 recipe · no ingredients found in Curry");
  // Closes the dialog, without which createList would not settle and the test would wait for ever.
  button("Cancel").click();
  await done;
});

it("plans no menu that would change nothing, unless the week is replaced", async () => {
  // Nothing to add, one slot taken and one meal that would be replaced: worth applying only if the
  // week is replaced.
  const result: MenuResult = {
    from: "2026-09-14",
    to: "2026-09-20",
    created: [],
    toCreate: 0,
    private: false,
    skipped: ["Day 1 · dinner"],
    replaced: ["a"],
    warnings: [],
  };
  const choice = showApplyMenuDialog({
    menus: [{ id: "m", title: "Winter" }],
    startDate: "2026-09-14",
    // Gives the same result whether or not the week is replaced, so only the tick can make the
    // difference between the two tries.
    preview: async () => result,
  });
  // Lets the answer of the preview arrive before the status is read.
  await Promise.resolve();
  expect(find(".mp-status").textContent).toBe("0 to add · 1 skipped (slot taken) · 14 Sep – 20 Sep");
  // Refused with a message, and the dialog stays open for the second try.
  button("Apply").click();
  expect(find(".mp-dialog-error").textContent).toMatch(/^Nothing to add/);
  (find("#mp-menu-replace") as HTMLInputElement).click();
  button("Apply").click();
  expect(await choice).toEqual({ menuId: "m", startDate: "2026-09-14", replace: true });
  expect(formatMenuPreview(result, true)).toContain("1 existing meal will be moved to Trash");
  expect(formatMenuPreview({ ...result, private: true }, false)).toContain("0 to add, private like the menu");
});

it("begins with today, and goes on to the next week by itself, unless somebody has chosen one", () => {
  // Months count from 0, so this is 6 January 2026.
  vi.useFakeTimers({ now: new Date(2026, 0, 6) });
  const vault = { listMeals: () => [], onVaultChange: () => () => {}, getLocalSettingsScopeKey: () => "vault" };
  const data = vault as unknown as VaultDataLayer;
  const open = (params: Readonly<Record<string, unknown>>) => {
    const container = document.createElement("div");
    return { container, page: new MealsPage(container, {} as PageContext, data, params) };
  };
  // The first page follows today, the second was opened at a chosen date.
  const pages = [open({}), open({ date: "2026-01-13" })];
  // Only an element in the document can take the focus, so the first page is put there.
  document.body.replaceChildren(pages[0]!.container);
  pages[0]!.page.focus();
  expect(document.activeElement?.closest<HTMLElement>("[data-date]")?.dataset["date"]).toBe("2026-01-06");
  // Moves the clock but runs no timers; the step after it gives the page time to notice the new
  // day and to refresh after its delay.
  vi.setSystemTime(new Date(2026, 0, 20));
  vi.advanceTimersByTime(61_000);
  const days = pages.map(({ container }) => container.querySelector<HTMLElement>("[data-date]")?.dataset["date"]);
  // The weeks begin on Sunday here. The first page has gone on to the week of the 20th, which
  // begins on the 18th; the second stays at that of the 13th, which begins on the 11th.
  expect(days).toEqual(["2026-01-18", "2026-01-11"]);
  for (const { page } of pages) page.destroy();
  vi.useRealTimers();
});

it("asks the assistant to leave planned meals alone", () => {
  // Only the first two lines are compared. The count of planned meals is given apart from the
  // week, which is empty here, and 1 has to give the singular.
  expect(buildWeekPlanPrompt(week().window, 1, ["lunch", "dinner"]).split("\n").slice(0, 2)).toEqual([
    "Plan my meals for the week of 5 – 11 January 2026 (2026-01-05 to 2026-01-11).",
    "Slots: Lunch, Dinner. 1 meal is already planned — leave those alone.",
  ]);
});

it("says that nothing could be read, in place of that nothing is there", () => {
  // Keeps warnings about the failed reads out of the output of the tests.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const fail = () => {
    throw new Error("The index is damaged.");
  };
  const data = { listMeals: fail, listShoppingLists: fail } as unknown as VaultDataLayer;
  const services = new PageServices(data, {} as PageContext);
  const shopping = new ShoppingTab({ services, setSubtitle: () => {} });
  const plan = new PlanTab({ services, setSubtitle: () => {} }, () => {});
  // Both tabs must survive a read that throws and show its message in their panel.
  for (const tab of [shopping, plan]) {
    tab.refresh();
    expect(tab.panel.textContent).toMatch(/could not be read.*The index is damaged\./);
    tab.destroy();
  }
});

it("asks about meals that were planned elsewhere while somebody answered for those before", async () => {
  const days = { from: "", to: "" };
  const result: MenuResult = {
    ...days,
    created: [],
    toCreate: 1,
    private: false,
    skipped: [],
    replaced: [],
    warnings: [],
  };
  // Changed during the test, as if another meal had been planned in the meantime.
  const replaced = ["Curry"];
  const applied = vi.fn();
  const data = {
    listMeals: () => [],
    listMenus: async () => [{ id: "m", title: "Usual" }],
    // Gives the id back as the title, so the names in the list appear in the questions.
    getFile: (title: string) => ({ title }),
    async applyMenu(_menu: string, _start: string, { dryRun }: { readonly dryRun?: boolean }) {
      // Only a call that isn't a dry run counts as applied.
      if (!dryRun) applied();
      // A copy for each call, or the later push would also change the results given before.
      return { ...result, from: "2026-09-14", to: "2026-09-20", replaced: [...replaced] };
    },
  } as unknown as VaultDataLayer;
  const services = new PageServices(data, {} as PageContext);
  const plan = new PlanTab({ services, setSubtitle: () => {} }, () => {});
  document.body.replaceChildren(...plan.actions);
  // Menus and dialogs open only after some promises, so each button is waited for before it is
  // clicked.
  const press = async (name: string) => (await vi.waitUntil(() => button(name))).click();
  await press("Menus");
  await press("Apply menu…");
  (await vi.waitUntil(() => find("#mp-menu-replace"))).click();
  await press("Apply");
  await vi.waitUntil(() => document.body.textContent?.includes('Delete "Curry"?'));
  // Comes while the question about Curry is still open.
  replaced.push("Soup");
  await press("Delete");
  // Saying yes to Curry doesn't cover Soup: the plan has to look again, ask about the new meal and
  // apply nothing until that is answered too.
  await vi.waitUntil(() => document.body.textContent?.includes('Delete "Soup"?'));
  expect(applied).not.toHaveBeenCalled();
  await press("Delete");
  // Applied once, after both questions have been answered.
  await vi.waitUntil(() => applied.mock.calls.length === 1);
  plan.destroy();
});
