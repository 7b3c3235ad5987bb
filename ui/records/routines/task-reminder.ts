/** When a task reminds of itself: a date with a time. */
export const remindAtKey = "remindAt";

/** A day without a time means its morning. */
const MORNING = "T09:00";

export function reminderTime(value: unknown): number | null {
  if (typeof value !== "string" || value.trim() === "") return null;
  const text = value.trim().replace(" ", "T");
  const time = Date.parse(/^\d{4}-\d{2}-\d{2}$/.test(text) ? text + MORNING : text);
  return Number.isNaN(time) ? null : time;
}
