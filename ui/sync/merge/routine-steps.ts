import { compareText, jsonEqual } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { FLASHCARD_REVIEWS_HEADING } from "../../records/routines/constants";
import { lastStepOf } from "../../records/routines/routine-step";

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
