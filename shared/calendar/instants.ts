import { isDayKey } from "../day-keys";

const MAX_INSTANT_LENGTH = 64;
const INSTANT =
  /^(\d{4}-\d{2}-\d{2})T([01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?(?:Z|[+-](?:(?:0\d|1[0-3]):[0-5]\d|14:00))$/;

/** A moment as records hold it: in UTC with milliseconds, so that the order of the texts is that of the moments. */
export function normalizeCalendarInstant(value: unknown): string | null {
  if (typeof value !== "string" || value.length > MAX_INSTANT_LENGTH) return null;
  const match = INSTANT.exec(value);
  if (!match || !isDayKey(match[1])) return null;
  const time = Date.parse(value);
  return Number.isFinite(time) ? new Date(time).toISOString() : null;
}
