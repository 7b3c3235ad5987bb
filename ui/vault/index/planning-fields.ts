import type { NoteFrontmatter } from "../../note/text/records";
import type { PlanningKey } from "../../note/types/builtins";
import { isEventTime } from "./event-time";
import type { NoteMeta } from "./records";

/** How the index reads each property of tasks, events and habits. A value of another kind stays in the header alone. */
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

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function eventTimeOf(value: unknown): string | undefined {
  return isEventTime(value) ? value : undefined;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}
