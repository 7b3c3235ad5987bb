import { calendarDayNumber, dayKeyOf } from "../../shared/day-keys";
import type { PropertyDefinitions } from "../note/properties/definition";
import { valueTypeOf } from "../note/properties/kinds";
import { ownValue } from "../note/properties/plain-data";
import { currentPropertyDefinitions } from "../note/properties/services";
import { dayInDateGroup, type SearchDateContext } from "../records/search/date-groups";
import { normalizeSearchDateContext } from "../search/dates/context";
import { buildUpcomingBuckets } from "../search/filters/groups";
import { FILE_FIELDS } from "../search/filters/rows";
import { valueFromText } from "../search/value-kinds";
import { ALL_ROWS_KEY, EMPTY_GROUP_KEY } from "./constants";

/** Under what a view keeps the hand-made order of a group, in `manualOrder`. */
export function manualOrderKey(groupBy: string | null | undefined, groupKey: string | null | undefined): string {
  return groupBy ? `${groupBy}:${groupKey ?? ""}` : ALL_ROWS_KEY;
}

/** The name of the property that a column key speaks of: of "custom:Author" and "Author" it is "Author". */
export function propertyNameOf(key: string): string {
  return key.replace(/^custom:/, "");
}

/**
 * The value that puts a note into a group: the day of "Today", true of a checkbox's "true", the empty text where the
 * group is of notes without a value. Undefined for groups that name no one value, such as "Overdue".
 */
export function groupValueOf(
  groupBy: string,
  groupKey: string,
  dateContext?: SearchDateContext | null,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): unknown {
  if (groupKey === EMPTY_GROUP_KEY || groupKey === "") return "";
  if (groupBy === "due") {
    const day = /^(?:week|next):(\d{4}-\d{2}-\d{2})/.exec(groupKey)?.[1];
    if (day) return day;
    if (groupKey === "No date") return "";
    const { now } = normalizeSearchDateContext(dateContext ?? undefined);
    return groupKey === "Today" ? dayKeyOf(calendarDayNumber(now)) : undefined;
  }
  const definition = groupBy === "tags" ? undefined : ownValue(defs, propertyNameOf(groupBy));
  // What dates are gathered by, such as a week, is no date.
  const isDate = valueTypeOf(definition) === "date" || isDateField(groupBy);
  if (isDate && /^(?:relative|week|month|year):/.test(groupKey)) return undefined;
  return valueFromText(definition, groupKey);
}

/**
 * What a note made inside a group starts with, under the names of its properties. Null for groups that no new note can
 * be in, such as "Overdue".
 */
export function groupSeedValues(
  groupBy: string,
  groupKey: string,
  dateContext?: SearchDateContext | null,
  { dateBuckets, defs }: { readonly dateBuckets?: unknown; readonly defs?: PropertyDefinitions } = {},
): Readonly<Record<string, unknown>> | null {
  if (groupBy === "") return {};
  if (groupBy === "created" || groupBy === "updated") return null;
  const context = normalizeSearchDateContext(dateContext ?? undefined);
  const day = typeof dateBuckets === "string" ? dayInDateGroup(groupKey, dateBuckets, context) : null;
  const later = groupBy === "due" && groupKey === "Later" ? buildUpcomingBuckets(context).laterStartStr : null;
  const value = day ?? later ?? groupValueOf(groupBy, groupKey, context, defs);
  if (value === undefined) return null;
  if (value === "") return {};
  if (groupBy === "tags") return { tags: [value] };
  // "folder" says where the note goes, and "custom:folder" what it says.
  const name = propertyNameOf(groupBy);
  return { [FILE_FIELDS.has(name) ? groupBy : name]: value };
}

function isDateField(key: string): boolean {
  return key === "start" || key === "end" || key === "date" || key === "created" || key === "updated";
}
