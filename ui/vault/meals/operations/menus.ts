/*
 * Saves the meals of some days as a menu note and plans such a menu again from another day on.
 * Days are kept as numbers counted from the first day of the range, and become dates again when
 * the menu is applied. Applying has two phases: the first works out all steps without writing, the
 * second deletes what is to be replaced and then plans meal after meal. Leftovers are tied to
 * their source by a shared object, whose id is filled in once the source is written.
 */
import { compareNames } from "../../../../shared/name-order";
import { leftoversLabel } from "../../../records/meals/meal-titles";
import { formatMenuLine, type MealPlanLine, parseMenuBody } from "../../../records/meals/menu-lines";
import { matchMealSlot } from "../../../records/meals/slots";
import { addDaysToDateKey, daysBetween, isDateKey } from "../../../records/routines/date-keys";
import type { MealPlanningPort } from "../../data-layer/operations/meals";
import type { DateRange, MealEntry, MealInput } from "../contracts/meals";
import type { ApplyMenuOptions, MenuEntry, MenuResult } from "../contracts/menus";
import { listMeals, normalizeDateRange } from "./meal-entries";
import { planMeal } from "./planning";
import { mealPlanningSettings } from "./settings";

const MENU_ORIGIN = "meal-menu";
/** A menu names a slot on every line, and a meal made by hand may have none. */
const NO_SLOT = "meal";

export function listMenus(port: MealPlanningPort): MenuEntry[] {
  const menus = port.listFilesOfType("menu").map(({ id, title }) => ({ id, title }));
  return menus.sort((a, b) => compareNames(a.title, b.title));
}

export async function saveWeekAsMenu(
  port: MealPlanningPort,
  givenRange: DateRange,
  givenTitle: string,
  origin = MENU_ORIGIN,
): Promise<string> {
  // Put in order first, because the days of the menu are counted from `from`.
  const range = normalizeDateRange(givenRange);
  const title = String(givenTitle).replace(/\s+/g, " ").trim();
  if (title === "") throw new Error("A menu needs a title");
  const meals = listMeals(port, range);
  const lines = meals.map((meal) => formatMenuLine(menuLineOf(port, range, meal)));
  const body = lines.map((line) => `${line}\n`).join("");
  // The lines name the dishes, so one secret meal makes the whole menu private.
  const fields = { title, ...(meals.some(({ id }) => port.isSecret(id)) && { private: true }) };
  return port.create("menu", fields, body, mealPlanningSettings(port).menuFolder, origin);
}

/**
 * A meal of 2026-05-06 in a range from 2026-05-04 is on day 3. What a menu can't point to becomes
 * a note with the dish's name, so no meal of the week is lost.
 */
function menuLineOf(port: MealPlanningPort, { from, to }: DateRange, meal: MealEntry): MealPlanLine {
  const none = { recipeTitle: null, servings: null, leftoversDay: null, leftoversSlot: null, text: null };
  const line = { ...none, day: daysBetween(from, meal.date) + 1, slot: meal.slot || NO_SLOT };
  if (meal.recipeId !== null && meal.recipeTitle !== null) {
    // The link text comes before the title, since recipes may be namesakes and applying the menu
    // has to find this one again.
    const recipeTitle = port.linkTextOf(meal.recipeId) ?? meal.recipeTitle;
    return { ...line, kind: "recipe", recipeTitle, servings: meal.servings };
  }
  if (meal.leftoversOf === null) return { ...line, kind: "note", text: meal.label || meal.title };
  const source = port.getMeta(meal.leftoversOf)?.mealPlanning;
  const date = source?.mealDate;
  // The menu has no day number for a source outside its range, so the line keeps just the name of
  // the dish.
  if (date === undefined || date < from || date > to) {
    return { ...line, kind: "note", text: meal.leftoversTitle ? leftoversLabel(meal.leftoversTitle) : meal.label };
  }
  const leftoversSlot = source?.mealSlot ?? null;
  return { ...line, kind: "leftovers", leftoversDay: daysBetween(from, date) + 1, leftoversSlot };
}

/** A meal to be planned. Leftovers may be of a meal that the same menu plans. */
interface MenuStep {
  readonly meal: MealInput;
  readonly leftoversOf: PlannedMeal | null;
  readonly planned: PlannedMeal;
}

/** A meal that exists already, or will once its step is done. */
interface PlannedMeal {
  /**
   * Not readonly: it is null while planning and set when the meal is written. Steps for leftovers
   * hold the same object and so see the id.
   */
  id: string | null;
}

/** Plans the meals of a menu from a day on. Where a meal stands already, the menu's own is left out. */
export async function applyMenu(
  port: MealPlanningPort,
  menuId: string,
  startDate: string,
  { replace, dryRun, origin = MENU_ORIGIN }: ApplyMenuOptions = {},
): Promise<MenuResult> {
  if (!isDateKey(startDate)) throw new Error("Apply menu needs a YYYY-MM-DD start date");
  const note = await port.get(menuId);
  if (!note) throw new Error(`Menu not found: ${menuId}`);
  if (note.type !== "menu") throw new Error("applyMenu requires a menu note");
  const menu = parseMenuBody(note.content);
  // Both ends count: 7 days from 2026-05-04 end on 2026-05-10. A menu without days still covers
  // one.
  const range = { from: startDate, to: addDaysToDateKey(startDate, Math.max(menu.days, 1) - 1) };
  const existing = listMeals(port, range);
  // When replacing, the plan must not know the existing meals. Otherwise it would skip their
  // slots, or take leftovers from a meal about to be deleted.
  const plan = planMenu(port, menuId, startDate, menu.lines, replace === true ? [] : existing);
  // The meals tell what the menu says, by the names of their files, too.
  const isPrivate = port.isSecret(menuId);
  const replaced = replace === true ? existing.map(({ id }) => id) : [];
  const created: string[] = [];
  if (dryRun !== true) {
    for (const id of replaced) await port.delete_(id, origin);
    // One after the other and in the order of the plan: a source comes before its leftovers, so
    // its id is there when they need it.
    for (const { meal, leftoversOf, planned } of plan.steps) {
      const source = leftoversOf && { leftoversOf: leftoversOf.id };
      planned.id = await planMeal(port, { ...meal, ...source, private: isPrivate }, origin);
      created.push(planned.id);
    }
  }
  // After a dry run `created` is empty, while `toCreate` and `replaced` tell what would happen.
  return {
    created,
    toCreate: plan.steps.length,
    private: isPrivate,
    skipped: plan.skipped,
    replaced,
    ...range,
    warnings: [...menu.warnings, ...plan.warnings],
  };
}

/** Works everything out before anything is written: a line that can't be planned must not cost the week before it. */
function planMenu(
  port: MealPlanningPort,
  menuId: string,
  startDate: string,
  lines: readonly MealPlanLine[],
  existing: readonly MealEntry[],
) {
  const { slots } = mealPlanningSettings(port);
  const bySlot = new Map<string, PlannedMeal>();
  const byDate = new Map<string, PlannedMeal>();
  // Slots are matched to those of the settings and lowercased, so "Dinner" and "dinner" on one day
  // share a key.
  const keyOf = (date: string, slot: string) => `${date} ${matchMealSlot(slot, slots).toLowerCase()}`;
  // The first meal of a slot or day stays. Leftovers that name no slot are of the first meal
  // entered for that day.
  const enter = (date: string, slot: string, meal: PlannedMeal) => {
    const key = keyOf(date, slot);
    if (!bySlot.has(key)) bySlot.set(key, meal);
    if (!byDate.has(date)) byDate.set(date, meal);
  };
  // A menu may have several dishes for one slot, as a week has.
  const taken = new Set(existing.map(({ date, slot }) => keyOf(date, slot)));
  // Entered before the lines, so the menu's leftovers may be of a meal that stands there already.
  for (const { id, date, slot } of existing) enter(date, slot, { id });

  const steps: MenuStep[] = [];
  const skipped: string[] = [];
  const warnings: string[] = [];
  for (const line of lines) {
    const { day, slot } = line;
    const date = addDaysToDateKey(startDate, day - 1);
    const label = `Day ${day} · ${slot}`;
    // Compares with existing meals, not with earlier lines. Leftovers of a skipped line then go to
    // the meal that has its place.
    if (taken.has(keyOf(date, slot))) {
      skipped.push(label);
      continue;
    }
    const planned: PlannedMeal = { id: null };
    const add = (dish: Partial<MealInput>, leftoversOf: PlannedMeal | null = null) =>
      steps.push({ meal: { date, slot, ...dish }, leftoversOf, planned });
    if (line.kind === "recipe") {
      const recipeId = port.findRecipe(line.recipeTitle ?? "", menuId);
      if (recipeId === null) {
        warnings.push(`${label}: recipe "${line.recipeTitle}" was not found; added as a note.`);
        add({ text: line.recipeTitle || "Recipe" });
      } else add({ recipeId, servings: line.servings });
    } else if (line.kind === "leftovers") {
      // Leftovers that name no day are taken to be of day 1.
      const sourceDay = line.leftoversDay ?? 1;
      const sourceDate = addDaysToDateKey(startDate, sourceDay - 1);
      const source =
        line.leftoversSlot === null ? byDate.get(sourceDate) : bySlot.get(keyOf(sourceDate, line.leftoversSlot));
      // A source further down in the menu isn't entered yet, so it isn't found either, and the
      // line becomes a note.
      if (!source) {
        warnings.push(`${label}: nothing planned on Day ${sourceDay} to have leftovers of; added as a note.`);
        add({ text: "Leftovers" });
      } else add({}, source);
    } else if (line.text) add({ text: line.text });
    else throw new Error(`${label} says no meal. Write one behind it, or remove the line.`);
    // Comes after the search for a source, so that a meal can't become the leftovers of itself.
    enter(date, slot, planned);
  }
  return { steps, skipped, warnings };
}
