import { dayKeyInZone, dayKeyOf, dayKeyOfValue, dayNumberOf } from "../../../shared/day-keys";
import { formatViewDate, MONTH_NAMES } from "./date-display";

/** The clock of one search run: all its relative dates count from here. */
export interface SearchDateContext {
  readonly now: Date;
  readonly weekStart: "sunday" | "monday";
  /** An IANA name. */
  readonly timeZone: string;
}

/** The group of a day. Only the sorting of `order` matters. */
export interface DateGroup {
  readonly key: string;
  readonly label: string;
  readonly order: number;
}

interface RelativeDateBucket extends DateGroup {
  /** Days from today, both ends included; negative in the past. */
  readonly min: number;
  readonly max: number;
}

/**
 * The groups near today. Together they cover thirty days on both sides: past them a whole month is on one side
 * of today, so no month ever shows twice.
 */
const RELATIVE_BUCKETS: readonly RelativeDateBucket[] = [
  { key: "relative:today", label: "Today", order: 0, min: 0, max: 0 },
  { key: "relative:yesterday", label: "Yesterday", order: -1, min: -1, max: -1 },
  { key: "relative:previous-7-days", label: "Previous 7 days", order: -7, min: -7, max: -2 },
  { key: "relative:previous-30-days", label: "Previous 30 days", order: -30, min: -30, max: -8 },
  { key: "relative:tomorrow", label: "Tomorrow", order: 1, min: 1, max: 1 },
  { key: "relative:next-7-days", label: "Next 7 days", order: 7, min: 2, max: 7 },
  { key: "relative:next-30-days", label: "Next 30 days", order: 30, min: 8, max: 30 },
];

/** Months stand beyond every bucket, and other years beyond every month. */
const MONTH_DISTANCE = 31;
const YEAR_DISTANCE = 400;

const SHORT_DATES = { dateFormat: "short", dateCustomFormat: "" };

/** The group of a day: the "day" itself, its "week", "month" or "year", or by any other mode its distance from today. */
export function dateGroupOf(dayKey: string, mode: string, context: SearchDateContext): DateGroup {
  const day = dayNumberOf(dayKey) ?? 0;
  const year = dayKey.slice(0, 4);
  const month = dayKey.slice(0, 7);
  const monthName = MONTH_NAMES[Number(dayKey.slice(5, 7)) - 1] ?? "";
  const monthStart = dayNumberOf(`${month}-01`) ?? day;
  const yearStart = dayNumberOf(`${year}-01-01`) ?? day;
  const yearLabel = String(Number(year));
  switch (mode) {
    case "day":
      // The value of its notes: they can be moved there.
      return { key: dayKey, label: formatViewDate(dayKey, SHORT_DATES), order: day };
    case "week": {
      // The first day of 1970 was a Thursday.
      const weekday = (((day + 4) % 7) + 7) % 7;
      const first = day - (context.weekStart === "monday" ? (weekday + 6) % 7 : weekday);
      const firstKey = dayKeyOf(first);
      return { key: `week:${firstKey}`, label: `Week of ${formatViewDate(firstKey, SHORT_DATES)}`, order: first };
    }
    case "month":
      return { key: `month:${month}`, label: `${monthName} ${yearLabel}`, order: monthStart };
    case "year":
      return { key: `year:${year}`, label: yearLabel, order: yearStart };
  }
  const todayKey = dayKeyInZone(context.now, context.timeZone);
  const today = dayNumberOf(todayKey) ?? 0;
  const offset = day - today;
  const bucket = RELATIVE_BUCKETS.find(({ min, max }) => min <= offset && offset <= max);
  if (bucket) return { key: bucket.key, label: bucket.label, order: bucket.order };
  const atLeast = (order: number, distance: number) =>
    offset < 0 ? Math.min(order, -distance) : Math.max(order, distance);
  return year === todayKey.slice(0, 4)
    ? { key: `month:${month}`, label: monthName, order: atLeast(monthStart - today, MONTH_DISTANCE) }
    : { key: `year:${year}`, label: yearLabel, order: atLeast(yearStart - today, YEAR_DISTANCE) };
}

/** The day nearest to today that belongs to a group, or null for a key that is none of a date. */
export function dayInDateGroup(key: string, mode: string, context: SearchDateContext): string | null {
  const today = dayNumberOf(dayKeyInZone(context.now, context.timeZone)) ?? 0;
  const [first, last] = daysOf(key, today) ?? [1, 0];
  const step = today > last ? -1 : 1;
  // A month may have begun within the groups near today.
  for (let day = Math.min(last, Math.max(first, today)); first <= day && day <= last; day += step) {
    const dayKey = dayKeyOf(day);
    if (dateGroupOf(dayKey, mode, context).key === key) return dayKey;
  }
  return null;
}

function daysOf(key: string, today: number): readonly [first: number, last: number] | null {
  const bucket = RELATIVE_BUCKETS.find((relative) => relative.key === key);
  if (bucket) return [today + bucket.min, today + bucket.max];
  const [kind, name = ""] = key.split(":");
  const first = dayNumberOf(kind === "week" ? name : kind === "month" ? `${name}-01` : `${name}-01-01`);
  if (first === null || !/^(?:week|month|year)$/.test(kind ?? "")) return null;
  return [first, first + (kind === "week" ? 6 : kind === "month" ? 30 : 365)];
}

export interface DateRowGroup<Row> {
  readonly key: string;
  readonly label: string;
  readonly rows: readonly Row[];
}

/** Rows by the group of their date, each group in the order of the rows. Rows without a date come last. */
export function groupRowsByDate<Row>(
  rows: readonly Row[],
  dateOf: (row: Row) => unknown,
  mode: string,
  context: SearchDateContext,
  options: { readonly newestFirst?: boolean } = {},
): DateRowGroup<Row>[] {
  const groups = new Map<string, DateGroup & { readonly rows: Row[] }>();
  const undated: Row[] = [];
  // Many rows share a day, and naming its group takes time.
  const groupOfDay = new Map<string, DateGroup>();
  for (const row of rows) {
    const dayKey = dayKeyOfValue(dateOf(row), context.timeZone);
    if (!dayKey) {
      undated.push(row);
      continue;
    }
    const group = groupOfDay.get(dayKey) ?? dateGroupOf(dayKey, mode, context);
    groupOfDay.set(dayKey, group);
    const found = groups.get(group.key);
    if (found) found.rows.push(row);
    else groups.set(group.key, { ...group, rows: [row] });
  }
  const direction = options.newestFirst ? -1 : 1;
  const dated = [...groups.values()].sort((a, b) => direction * (a.order - b.order));
  const result = dated.map(({ key, label, rows }): DateRowGroup<Row> => ({ key, label, rows }));
  if (undated.length > 0) result.push({ key: "__empty__", label: "No date", rows: undated });
  return result;
}
