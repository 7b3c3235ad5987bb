/*
 * Gathers in one object the record fields that are worked out from a note's properties and body.
 * Each helper handles its own part, and nothing is kept between calls.
 */
import type { NoteFrontmatter } from "../../note/text/records";
import { checkCalendarManagedBody } from "../../records/calendar/event-note";
import { firstClashLine } from "../../records/editor/clash-blocks";
import { mealSummaryFields, normalizeMealSummary } from "../../records/meals/meal-summary";
import { repeatSummary } from "../../records/routines/task-repeat";
import { deriveHabitFields } from "./habit-fields";
import type { NoteMeta } from "./records";

/**
 * Fields may be missing or undefined; spread over a record, an undefined one still overwrites.
 */
type DerivedFields = { readonly [Key in keyof NoteMeta]?: NoteMeta[Key] | undefined };

/** What features work out of a note for its record. */
export function derivedFields(frontmatter: NoteFrontmatter, body: string | undefined): DerivedFields {
  // A null frequency leaves its key out altogether. Habit fields are spread last, so they win over
  // equal keys.
  const { isRecurring, repeatFrequency } = repeatSummary(frontmatter["repeat"]);
  return {
    calendarManagedBodyValid: checkCalendarManagedBody(frontmatter, body),
    // In the form in which the index file gives it back.
    mealPlanning: normalizeMealSummary(mealSummaryFields(frontmatter, body)),
    isRecurring,
    clashLine: firstClashLine(body),
    ...(repeatFrequency !== null && { repeatFrequency }),
    ...deriveHabitFields(frontmatter, body),
  };
}
