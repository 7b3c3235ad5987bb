/*
 * Records one review of a flashcard. Rating and time are checked first; then a single revision of
 * the note's text writes the new schedule into its fields and a log line into its body, so the two
 * can't drift apart. The schedule is worked out inside that revision and handed out through
 * `written`.
 */
import { declaredNoteType } from "../../../note/types/type-names";
import { type FlashcardRating, scheduleFlashcardReview } from "../../../records/routines/flashcard-review";
import { appendFlashcardReview } from "../../../records/routines/flashcard-reviews";
import type { FlashcardSchedule } from "../../../records/routines/types";
import type { DataLayerInternals } from "../internals";
import type { FlashcardOperations, FlashcardReviewOptions } from "../operations/flashcards";
import type { TextChange } from "../operations/texts";
import { authorOf } from "./note-store";

export function flashcardOperations(data: DataLayerInternals): FlashcardOperations {
  return { reviewFlashcard: (...args) => reviewFlashcard(data, ...args) };
}

async function reviewFlashcard(
  data: DataLayerInternals,
  noteId: string,
  rating: number,
  { now, source = "flashcard-review", origin }: FlashcardReviewOptions = {},
): Promise<FlashcardSchedule> {
  if (!isRating(rating)) throw new TypeError(`reviewFlashcard requires a rating of 1..4, got ${String(rating)}`);
  // An unreadable `now` becomes NaN here, which the next line turns into an error before it can
  // reach the schedule.
  const time = now === undefined ? data.now() : new Date(now).getTime();
  if (!Number.isFinite(time)) throw new TypeError("now must be a valid time");
  data.triggerDeferredScan();
  let written: FlashcardSchedule | null = null;
  const { origin: author, sessionId } = authorOf(origin);
  // Works from the frontmatter that `revise` passes in, not from one read earlier, so the review
  // builds on the schedule in that text. The type is checked here for the same reason.
  const review: TextChange = (body, frontmatter) => {
    if (declaredNoteType(frontmatter) !== "flashcard") throw new Error("reviewFlashcard requires a flashcard note");
    const { fields, logLine } = scheduleFlashcardReview(frontmatter, rating, time);
    written = fields;
    return { fields: { ...fields }, body: appendFlashcardReview(body, logLine) };
  };
  await data._text(noteId).revise(review, {
    origin: author,
    sessionId,
    source,
    // A review adds to the note and takes nothing away, and the next card shouldn't have to wait.
    skipSnapshot: true,
  });
  // Relies on `revise` having run the change before it resolves. If it ran more than once, the
  // last result counts.
  return { ...written! };
}

/**
 * Refuses fractions and NaN as well: 2.5 lies in the range but is no rating.
 */
function isRating(value: number): value is FlashcardRating {
  return Number.isInteger(value) && value >= 1 && value <= 4;
}
