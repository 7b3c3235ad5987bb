/** The name of a meal slot on one line, without the signs that end it in a menu. */
export function normalizeMealSlot(slot: unknown): string {
  return typeof slot === "string" ? slot.replace(/[\s:·•]+/g, " ").trim() : "";
}

/** A slot as the settings write it, when they have it in any case; else as it is. */
export function matchMealSlot(slot: unknown, slots: readonly string[]): string {
  const name = normalizeMealSlot(slot);
  return slots.find((known) => known.toLowerCase() === name.toLowerCase()) ?? name;
}

/** "dinner" is shown as "Dinner". */
export function mealSlotLabel(slot: string): string {
  const [first = ""] = slot;
  return first.toUpperCase() + slot.slice(first.length);
}
