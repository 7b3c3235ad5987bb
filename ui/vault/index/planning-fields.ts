import { ownValue } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import type { PlanningKey } from "../../note/types/builtins";
import { isEventTime } from "./event-time";
import type { NoteMeta } from "./records";

/** How the index reads each property of tasks, events and habits. Lists find a value of another kind among the custom ones. */
const PLANNING_FIELDS: { readonly [Key in PlanningKey]: (written: unknown) => NoteMeta[Key] | undefined } = {
  status: textOf,
  // Others number their priorities.
  priority: (written) => (typeof written === "number" ? String(written) : textOf(written)),
  due: textOf,
  date: textOf,
  start: eventTimeOf,
  end: eventTimeOf,
  allDay: (written) => (typeof written === "boolean" ? written : undefined),
  attendees: (written) => (isTextList(written) ? written : undefined),
  habitQuantity: (written) => (typeof written === "number" ? written : undefined),
  habitUnit: textOf,
  habitMode: textOf,
};
const ENTRIES = Object.entries(PLANNING_FIELDS);

export function readPlanningFields(frontmatter: NoteFrontmatter): { readonly [Key in PlanningKey]?: NoteMeta[Key] } {
  const fields: Record<string, unknown> = {};
  for (const [key, read] of ENTRIES) fields[key] = read(frontmatter[key]);
  return fields;
}

/** Whether a value is of another kind than its field, as the date 1939 of a book. */
export function fitsNoField(key: string, written: unknown): boolean {
  if (written === null || written === undefined) return false;
  const read =
    key === "created" || key === "updated" ? textOf : ownValue<(written: unknown) => unknown>(PLANNING_FIELDS, key);
  return read !== undefined && read(written) === undefined;
}

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function eventTimeOf(value: unknown): string | undefined {
  return isEventTime(value) ? value : undefined;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}
