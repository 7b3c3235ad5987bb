import { ownValue } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import { noteTypeOf } from "../../note/types/type-names";
import { readStoredMap } from "./read-values";

/** What a review writes into a flashcard's header. It only makes sense together. */
export const FLASHCARD_STEP_FIELDS: readonly string[] =
  "due dueAt state stability difficulty scheduledDays learningSteps reps lapses lastReview lastReviewAt".split(" ");
/** The date comes first: of one occurrence that was done on two days, the later day says when the next one is due. */
const TASK_STEP_FIELDS: readonly string[] = ["due", "status", "repeat"];

/** How far a flashcard or a repeating task has come. */
export interface RoutineStep {
  readonly fields: readonly string[];
  /** The greater text is the later step. */
  readonly progress: string;
  /** What no step changes. */
  readonly rule: unknown;
  readonly written: string;
}

/** Null for notes of other types, and for those that were never done. */
export function lastStepOf(note: NoteFrontmatter): RoutineStep | null {
  const step = (fields: readonly string[], progress: string, rule: unknown = null): RoutineStep => {
    return { fields, progress, rule, written: JSON.stringify(fields.map((name) => ownValue(note, name) ?? null)) };
  };
  const type = noteTypeOf(note);
  if (type === "flashcard") {
    const time = ownValue(note, "lastReviewAt") ?? ownValue(note, "lastReview");
    return typeof time === "string" ? step(FLASHCARD_STEP_FIELDS, time) : null;
  }
  if (type !== "task") return null;
  const { completedUntil, count, enabled: _, ...rule } = readStoredMap(ownValue(note, "repeat")) ?? {};
  if (typeof completedUntil !== "string") return null;
  return step(TASK_STEP_FIELDS, `${completedUntil} ${String(count).padStart(16, "0")}`, rule);
}

/** Whether an earlier text of a note knows a later step than the present one. */
export function hasLaterStep(earlier: NoteFrontmatter, present: NoteFrontmatter): boolean {
  const [before, now] = [lastStepOf(earlier), lastStepOf(present)];
  return before !== null && (now === null || before.progress > now.progress);
}
