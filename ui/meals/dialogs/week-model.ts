/*
 * Builds the plain data of a week grid from a list of meals, without touching the page. The week
 * around the anchor day is worked out first, then the meals within it are filed by day and slot,
 * and finally each day gets one cell for each slot row. Slots are compared in lower case
 * throughout, and those that only meals use become additional rows after the configured ones.
 */
import { countOf } from "../../../shared/count-of";
import { mealSlotLabel } from "../../records/meals/slots";
import { type DateKey, dateKeysInRange, weekOfDateKey } from "../../records/routines/date-keys";
import type { DateRange, MealEntry } from "../../vault/meals/contracts/meals";
import { mealDayLabel, mealMinutesLabel, mealWeekday, mealWeekRangeLabel } from "./meal-labels";

/** A planned meal as the grid shows it. */
export interface MealCard extends Pick<MealEntry, "id" | "kind" | "status" | "recipeId" | "servings" | "rating"> {
  readonly title: string;
  /** One line of details; may be empty. */
  readonly meta: string;
  /** The recipe that was planned is gone. */
  readonly recipeMissing: boolean;
}

export interface MealSlotRow {
  readonly id: string;
  readonly label: string;
  /** The settings don't have it, but a meal does. */
  readonly extra: boolean;
}

export interface MealDay {
  readonly dateKey: DateKey;
  readonly weekday: string;
  readonly dayLabel: string;
  readonly dayNumber: number;
  readonly isToday: boolean;
  /** One for each slot of the week, in their order. */
  readonly cells: readonly { readonly slot: string; readonly cards: readonly MealCard[] }[];
  /**
   * The day's cards in all slots together.
   */
  readonly count: number;
}

/** A week of planned meals. */
export interface MealWeekModel {
  /**
   * Both ends belong to the week.
   */
  readonly window: DateRange;
  readonly label: string;
  readonly subtitle: string;
  readonly slots: readonly MealSlotRow[];
  readonly days: readonly MealDay[];
}

export interface MealWeekOptions {
  /** Any day of the week. */
  readonly anchor: DateKey;
  readonly weekStart?: "monday" | "sunday";
  readonly slots: readonly string[];
  readonly today: DateKey;
}

export function buildMealWeek(meals: readonly MealEntry[], options: MealWeekOptions): MealWeekModel {
  const { anchor, weekStart = "monday", slots, today } = options;
  const window = weekOfDateKey(anchor, weekStart);
  const label = mealWeekRangeLabel(window.from, window.to);
  // Date keys are year, month and day with leading zeros, so comparing them as text puts them in
  // order of time.
  const planned = meals.filter(({ date }) => date >= window.from && date <= window.to);
  const cooked = planned.filter(({ status }) => status === "cooked").length;

  const known = new Set(slots.map((slot) => slot.toLowerCase()));
  // With "Dinner" configured, a meal in "dinner" needs no new row, and two in "Brunch" and
  // "brunch" share a single one. Without these rows such meals would count in the subtitle but
  // show up nowhere.
  const extras = new Set(planned.map(({ slot }) => slot.toLowerCase()).filter((slot) => !known.has(slot)));
  // A meal with an empty slot has no slot name to show, so its row is called "Any time".
  const rows = [
    ...slots.map((id) => ({ id, label: mealSlotLabel(id), extra: false })),
    ...[...extras].map((id) => ({ id, label: mealSlotLabel(id) || "Any time", extra: true })),
  ];
  const filed = new Map<string, MealCard[]>();
  for (const meal of planned) {
    // Has to be built just like the key that the cells look up below, lower case included, or the
    // cards wouldn't be found. Cards in one place keep the order of the given meals.
    const place = `${meal.date} ${meal.slot.toLowerCase()}`;
    const cards = filed.get(place) ?? [];
    filed.set(place, cards);
    cards.push(mealCardModel(meal));
  }
  return {
    window,
    label,
    subtitle: [label, `${countOf(planned.length, "meal")} planned`, ...(cooked > 0 ? [`${cooked} cooked`] : [])].join(
      " · ",
    ),
    slots: rows,
    days: dateKeysInRange(window.from, window.to).map((dateKey) => {
      // Empty places get a cell as well, so the cells of each day line up with the slot rows.
      const cells = rows.map(({ id }) => ({ slot: id, cards: filed.get(`${dateKey} ${id.toLowerCase()}`) ?? [] }));
      return {
        dateKey,
        weekday: mealWeekday(dateKey),
        dayLabel: mealDayLabel(dateKey),
        dayNumber: Number(dateKey.slice(8)),
        isToday: dateKey === today,
        cells,
        count: cells.reduce((sum, { cards }) => sum + cards.length, 0),
      };
    }),
  };
}

/**
 * Both tables below are worked out for all three kinds before one is picked, so their entries must
 * cope with fields that are null for another kind.
 */
export function mealCardModel(meal: MealEntry): MealCard {
  const { id, kind, status, recipeId, servings, rating, recipeTitle, leftoversTitle, extrasCount, label } = meal;
  // A recipe that is gone falls back to the meal's label.
  const title = {
    recipe: recipeTitle ?? label,
    leftovers: `Leftovers · ${leftoversTitle ?? "Unknown"}`,
    note: label,
  }[kind];
  // Six servings, 45 minutes and two extras end up as "×6 · 45 min · +2 to buy"; empty parts are
  // dropped before joining.
  const details = {
    recipe: [servings && servings > 0 ? `×${servings}` : "", mealMinutesLabel(meal.recipeTotalMinutes)],
    leftovers: [leftoversTitle === null ? "Leftovers · source missing" : "Leftovers"],
    note: [],
  }[kind];
  return {
    id,
    kind,
    title,
    meta: [...details, extrasCount > 0 ? `+${extrasCount} to buy` : ""].filter(Boolean).join(" · "),
    status,
    recipeId,
    servings,
    rating,
    recipeMissing: kind === "recipe" && recipeTitle === null,
  };
}
