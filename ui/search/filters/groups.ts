import { calendarDayNumber, dayKeyOf, dayNumberOf } from "../../../shared/day-keys";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { withoutHash } from "../../note/text/inline-tags";
import { BUILTIN_PROPERTY_FIELDS, PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { weekdayOfNumber } from "../../records/routines/date-keys";
import { isTaskOpen } from "../../records/routines/task-state";
import { WEEKDAY_NAMES } from "../../records/search/date-display";
import { groupRowsByDate, type SearchDateContext } from "../../records/search/date-groups";
import { normalizeSearchDateContext } from "../dates/context";
import { resolveDateInterval } from "../dates/resolve";
import { dayOf, displayText, isEmptyValue, listOf } from "../formulas/values";
import { compareDerivedValues, compareInLocale, derivedColumnId } from "../relations/columns";
import type { DerivedValue } from "../relations/spec";
import { type SortKey, type ValuePart, valueKindOf } from "../value-kinds";
import {
  customKey,
  type FilterRow,
  fieldDefinition,
  fieldKind,
  type RowDerivedAccess,
  type RowFields,
  rowValue,
} from "./rows";

export interface RowGroup<Row> {
  readonly key: string;
  readonly label: string;
  readonly rows: readonly Row[];
  /** The day of a group that is one. */
  readonly dateStr?: string;
}

const EMPTY_GROUP_KEY = "__empty__";
const NO_VALUE = { key: EMPTY_GROUP_KEY, label: "No value" };

export interface GroupOptions {
  /** "relative", "week", "month" or "year"; without it, each day is a group, and due dates are the coming days. */
  readonly dateBuckets?: string | null;
  readonly derived?: RowDerivedAccess | null;
  readonly defs?: PropertyDefinitions;
}

/** Splits rows by a field, in the order in which the groups are shown. A row with several tags is in several groups. */
export function groupRows<Row extends FilterRow>(
  rows: readonly Row[],
  groupBy: string,
  dateContext?: SearchDateContext,
  { dateBuckets, derived = null, defs = currentPropertyDefinitions() }: GroupOptions = {},
): RowGroup<Row>[] {
  const context = normalizeSearchDateContext(dateContext);
  const fields: RowFields = { defs, derived };
  const read = (row: FilterRow) => rowValue(row, groupBy, fields);
  if (groupBy === "due" && !dateBuckets) return groupByUpcoming(rows, fields, read, context);
  const columnId = derivedColumnId(groupBy);
  if (columnId !== null && !dateBuckets) return groupRowsByValue(rows, columnId, derived);
  if (fieldKind(groupBy, fields) === "date") return groupRowsByDate(rows, read, dateBuckets || "day", context);
  if (columnId !== null) return groupRowsByValue(rows, columnId, derived);
  switch (groupBy) {
    case "status":
      return groupByChoice(rows, read, TASK_STATUSES, BUILTIN_PROPERTY_FIELDS["status"]?.optionLabels);
    case "priority":
      return groupByChoice(rows, read, PRIORITIES, BUILTIN_PROPERTY_FIELDS["priority"]?.optionLabels);
    case "tags":
      return groupByParts(rows, (row) => [...new Set(listOf(read(row)).map(withoutHash))].map(partNamed));
    case "type":
      return groupRowsByValue(rows, groupBy, { value: read, sortKey: (row) => plainSortKey(read(row)) }).map((group) =>
        group.key === EMPTY_GROUP_KEY ? group : { ...group, label: getNoteTypeRegistry().resolve(group.key).label },
      );
  }
  const definition = customKey(groupBy) === null ? undefined : fieldDefinition(groupBy, fields);
  const { order, parts } = valueKindOf(definition);
  const sortKey = order(definition);
  const key = customKey(groupBy);
  if (parts && key !== null) {
    const partsOf = (row: FilterRow) => parts(valueNamed(row.custom, key), row.id);
    return groupByParts(rows, partsOf, (part) => sortKey(part.key, part.label.toLowerCase()));
  }
  return groupRowsByValue(rows, groupBy, {
    value: read,
    sortKey: (row) => {
      const value = read(row);
      return isEmptyValue(value) ? null : sortKey(value, displayText(value).toLowerCase());
    },
  });
}

interface OpenGroup<Row> {
  readonly label: string;
  readonly sortKey: SortKey;
  readonly rows: Row[];
}

/** Groups by value. Rows without one come last, in a group that is there even when it has none. */
export function groupRowsByValue<Row extends FilterRow>(
  rows: readonly Row[],
  key: string,
  resolver: Pick<RowDerivedAccess, "value" | "sortKey"> | null = null,
): RowGroup<Row>[] {
  const { value: valueOfRow, sortKey: sortKeyOf } = resolver ?? CARRIED;
  const groups = new Map<string, OpenGroup<Row>>();
  const without: Row[] = [];
  for (const row of rows) {
    const value = valueOfRow(row, key);
    if (isEmptyValue(value)) {
      without.push(row);
      continue;
    }
    const text = displayText(value);
    const group = groups.get(text);
    if (group) group.rows.push(row);
    else {
      const label = typeof value === "boolean" ? (value ? "Yes" : "No") : text;
      groups.set(text, { label, sortKey: sortKeyOf(row, key), rows: [row] });
    }
  }
  return inOrder(groups, without);
}

function inOrder<Row>(groups: ReadonlyMap<string, OpenGroup<Row>>, without: readonly Row[]): RowGroup<Row>[] {
  const ordered = [...groups].sort(
    ([, a], [, b]) => compareDerivedValues(a.sortKey, b.sortKey) || compareInLocale(a.label, b.label),
  );
  return [...ordered.map(([key, { label, rows }]) => ({ key, label, rows })), { ...NO_VALUE, rows: without }];
}

/** The values that rows carry themselves. */
const CARRIED: Pick<RowDerivedAccess, "value" | "sortKey"> = {
  value: (row, id) => {
    const result = carriedValue(row, id);
    return result?.status === "ok" ? (result.title ?? result.value) : null;
  },
  sortKey: (row, id) => {
    const result = carriedValue(row, id);
    if (result?.status !== "ok") return null;
    return plainSortKey(result.value, result.display);
  },
};

function carriedValue(row: FilterRow, id: string): DerivedValue | undefined {
  const { derived } = row as { readonly derived?: Readonly<Record<string, DerivedValue>> };
  return derived?.[id];
}

function plainSortKey(value: unknown, display = ""): SortKey {
  if (isEmptyValue(value)) return null;
  return typeof value === "number" || typeof value === "boolean"
    ? value
    : (display || displayText(value)).toLowerCase();
}

function groupByChoice<Row extends FilterRow>(
  rows: readonly Row[],
  read: (row: FilterRow) => unknown,
  choices: readonly string[],
  labels: Readonly<Record<string, string>> = {},
): RowGroup<Row>[] {
  const rank = (row: FilterRow) => {
    const index = choices.indexOf(displayText(read(row)));
    return index < 0 ? choices.length : index;
  };
  const groups = groupRowsByValue(rows, "", { value: read, sortKey: rank });
  return groups.map((group) => ({ ...group, label: labels[group.key] ?? group.label }));
}

/** A group for each of the values that a note can have several of. */
function groupByParts<Row extends FilterRow>(
  rows: readonly Row[],
  partsOf: (row: Row) => readonly ValuePart[],
  sortKeyOf: (part: ValuePart) => SortKey = ({ label }) => label,
): RowGroup<Row>[] {
  const groups = new Map<string, OpenGroup<Row>>();
  const without: Row[] = [];
  for (const row of rows) {
    const parts = new Map(partsOf(row).map((part) => [part.key, part]));
    if (parts.size === 0) without.push(row);
    for (const [key, part] of parts) {
      const group = groups.get(key);
      if (group) group.rows.push(row);
      else groups.set(key, { label: part.label, sortKey: sortKeyOf(part), rows: [row] });
    }
  }
  return inOrder(groups, without);
}

function partNamed(name: string): ValuePart {
  return { key: name, label: name };
}

export interface UpcomingDay {
  readonly label: string;
  readonly date: string;
}

/** The groups of due dates: what is late, the days of this week and the next, and the rest. */
export interface UpcomingBuckets {
  readonly buckets: readonly string[];
  readonly thisWeekDays: readonly UpcomingDay[];
  readonly nextWeekDays: readonly UpcomingDay[];
  /** The first day after next week. */
  readonly laterStartStr: string;
}

export function buildUpcomingBuckets(dateContext?: SearchDateContext): UpcomingBuckets {
  const context = normalizeSearchDateContext(dateContext);
  const known = upcoming.get(context);
  if (known) return known;
  const today = calendarDayNumber(context.now);
  const week = resolveDateInterval("thisweek", context);
  const lastDay = week ? calendarDayNumber(week.end) : today;
  const dayAt = (day: number): UpcomingDay => ({
    label: WEEKDAY_NAMES[weekdayOfNumber(day)] ?? "",
    date: dayKeyOf(day),
  });
  const thisWeekDays = Array.from({ length: lastDay - today }, (_, index) => {
    const day = dayAt(today + 1 + index);
    return index === 0 ? { ...day, label: "Tomorrow" } : day;
  });
  const nextWeekDays = Array.from({ length: 7 }, (_, index) => dayAt(lastDay + 1 + index));
  const built: UpcomingBuckets = {
    buckets: [
      "Overdue",
      "Today",
      ...thisWeekDays.map((day) => bucketKey("week", day)),
      ...nextWeekDays.map((day) => bucketKey("next", day)),
      "Later",
      "No date",
    ],
    thisWeekDays,
    nextWeekDays,
    laterStartStr: dayKeyOf(lastDay + 8),
  };
  upcoming.set(context, built);
  return built;
}

// Every row of a list asks for its bucket.
const upcoming = new WeakMap<SearchDateContext, UpcomingBuckets>();

function bucketKey(week: "week" | "next", { date, label }: UpcomingDay): string {
  return `${week}:${date}:${label}`;
}

/** The group of a day, given as "YYYY-MM-DD". */
export function upcomingBucketOf(dayText: string | null | undefined, dateContext?: SearchDateContext): string {
  if (!dayText || dayNumberOf(dayText) === null) return "No date";
  const context = normalizeSearchDateContext(dateContext);
  const today = dayKeyOf(calendarDayNumber(context.now));
  if (dayText <= today) return dayText === today ? "Today" : "Overdue";
  const { thisWeekDays, nextWeekDays } = buildUpcomingBuckets(context);
  const isDay = ({ date }: UpcomingDay) => date === dayText;
  const thisWeek = thisWeekDays.find(isDay);
  if (thisWeek) return bucketKey("week", thisWeek);
  const nextWeek = nextWeekDays.find(isDay);
  return nextWeek ? bucketKey("next", nextWeek) : "Later";
}

function groupByUpcoming<Row extends FilterRow>(
  rows: readonly Row[],
  fields: RowFields,
  read: (row: FilterRow) => unknown,
  context: SearchDateContext,
): RowGroup<Row>[] {
  const groups = new Map(buildUpcomingBuckets(context).buckets.map((key) => [key, [] as Row[]]));
  const closed: Row[] = [];
  for (const row of rows) {
    const day = dayOf(read(row));
    const key = upcomingBucketOf(day === null ? null : dayKeyOf(day), context);
    const isClosed = key === "Overdue" && !isTaskOpen({ status: rowValue(row, "status", fields) });
    (isClosed ? closed : groups.get(key))?.push(row);
  }
  // Nothing done is late. Nobody needs the group while it is empty.
  if (closed.length > 0) groups.set("Earlier", closed);
  return [...groups].map(([key, rows]) => {
    const [, dateStr, label] = /^(?:week|next):([^:]+):(.+)$/.exec(key) ?? [];
    return { key, label: label ?? key, rows, ...(dateStr !== undefined && { dateStr }) };
  });
}
