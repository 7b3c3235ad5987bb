import { compareText, jsonEqual } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { noteTypeOf } from "../../note/types/type-names";
import { FLASHCARD_REVIEWS_HEADING } from "../../records/routines/constants";
import { readStoredMap } from "../../records/routines/read-values";

const FLASHCARD_FIELDS =
  "due dueAt state stability difficulty scheduledDays learningSteps reps lapses lastReview lastReviewAt".split(" ");
/** The date comes first: of one occurrence that was done on two days, the later day says when the next one is due. */
const TASK_FIELDS = ["due", "status", "repeat"];

/**
 * Two devices that learned the same card, or did the same repeating task, each wrote when it comes next. What a step
 * writes only makes sense together, so both sides get that of the later step, and the rest is merged as ever.
 */
export function withLaterRoutineStep(
  base: NoteFrontmatter,
  ours: NoteFrontmatter,
  theirs: NoteFrontmatter,
): readonly [ours: NoteFrontmatter, theirs: NoteFrontmatter] {
  const [before, left, right] = [base, ours, theirs].map(lastStepOf);
  if (!left || !right || !jsonEqual(left.rule, right.rule)) return [ours, theirs];
  const known = before?.progress ?? "";
  if (left.progress <= known || right.progress <= known) return [ours, theirs];
  const order = compareText(left.progress, right.progress) || compareText(left.written, right.written);
  const later = order < 0 ? theirs : ours;
  const withStep = (side: NoteFrontmatter): NoteFrontmatter => {
    const step = left.fields.map((name) => [name, ownValue(later, name)] as const);
    const values = Object.entries({ ...side, ...Object.fromEntries(step) });
    return recordFrom(values.filter((entry): entry is [string, FrontmatterValue] => entry[1] !== undefined));
  };
  return [withStep(ours), withStep(theirs)];
}

type Texts = readonly [base: string | null, ours: string, theirs: string];

const REVIEWS = new RegExp(`^## ${FLASHCARD_REVIEWS_HEADING}[ \\t\\r]*$`, "m");

/** The text that both began with, with the heading for the first reviews of a card, if each side has added its own. */
export function withReviewsHeading([base, ours, theirs]: Texts, lineEnd: string): string | null {
  if (base === null || REVIEWS.test(base) || !REVIEWS.test(ours) || !REVIEWS.test(theirs)) return base;
  const before = base.trimEnd();
  return [...(before ? [before, ""] : []), `## ${FLASHCARD_REVIEWS_HEADING}`, "", ""].join(lineEnd);
}

interface RoutineStep {
  readonly fields: readonly string[];
  /** The greater text is the later step. */
  readonly progress: string;
  /** What no step changes. Who changed it on one device has to choose. */
  readonly rule: unknown;
  readonly written: string;
}

function lastStepOf(note: NoteFrontmatter): RoutineStep | null {
  const step = (fields: readonly string[], progress: string, rule: unknown = null): RoutineStep => {
    return { fields, progress, rule, written: JSON.stringify(fields.map((name) => ownValue(note, name) ?? null)) };
  };
  const type = noteTypeOf(note);
  if (type === "flashcard") {
    const time = ownValue(note, "lastReviewAt");
    return typeof time === "string" ? step(FLASHCARD_FIELDS, time) : null;
  }
  if (type !== "task") return null;
  const { completedUntil, count, enabled: _, ...rule } = readStoredMap(ownValue(note, "repeat")) ?? {};
  if (typeof completedUntil !== "string") return null;
  return step(TASK_FIELDS, `${completedUntil} ${String(count).padStart(16, "0")}`, rule);
}
