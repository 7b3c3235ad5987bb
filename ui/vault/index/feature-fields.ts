import type { NoteFrontmatter } from "../../note/text/records";
import { repeatSummary } from "../../routines/records/task-repeat";
import { deriveHabitFields } from "./habit-fields";
import type { NoteMeta } from "./records";

/** What features work out of a note for its record. */
export function derivedFields(frontmatter: NoteFrontmatter, body: string | undefined): Partial<NoteMeta> {
  const { isRecurring, repeatFrequency } = repeatSummary(frontmatter["repeat"]);
  return {
    isRecurring,
    ...(repeatFrequency !== null && { repeatFrequency }),
    ...deriveHabitFields(frontmatter, body),
  };
}
