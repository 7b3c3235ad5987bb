const SEPARATOR = " · ";
const MEAL_TITLE = /^\d{4}-\d{2}-\d{2}(?: [^·]+)? · (.+)$/s;

/** "2026-09-14 dinner · Pancakes". Slots hold no "·", so that a label may. */
export function mealTitle(date: string, slot: string, label: string): string {
  return [`${date} ${slot}`.trim(), label].join(SEPARATOR);
}

/** The label of a meal's title. A title that somebody chose is all label. */
export function mealLabelOf(title: string): string {
  return MEAL_TITLE.exec(title)?.[1] ?? title;
}

export function leftoversLabel(name: string): string {
  return `Leftovers${SEPARATOR}${name}`;
}
