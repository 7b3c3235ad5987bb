import { type Card, clamp, createEmptyCard, fsrs, Rating, S_MAX, S_MIN, default_w as weights } from "ts-fsrs";
import { FLASHCARD_STATES } from "../../note/types/builtins";
import { localDateKey } from "./completion-inputs";
import { DEFAULT_FLASHCARD_DIFFICULTY } from "./constants";
import { flashcardDueTime, readFlashcardSchedule } from "./flashcard-schedule";
import { isoTime, readTime } from "./read-values";
import type { FlashcardSchedule } from "./types";

/** Again, hard, good and easy. */
export type FlashcardRating = 1 | 2 | 3 | 4;

const RATING_NAMES = { 1: "again", 2: "hard", 3: "good", 4: "easy" } as const;
/** What a card under review that lost its stability is taken to have: that of one that was known at once. */
const DEFAULT_STABILITY = weights[Rating.Good - 1]!;

const scheduler = fsrs();

/** When a card is asked next after someone said how well they knew it, and the line that tells of it in its note. */
export function scheduleFlashcardReview(
  fields: unknown,
  rating: FlashcardRating,
  now: Date | number,
): { readonly fields: FlashcardSchedule; readonly logLine: string } {
  const { card } = scheduler.next(flashcardCardFromFields(fields, now), new Date(now), rating);
  const next = flashcardFieldsFromCard(card);
  const time = new Date(now).toTimeString().slice(0, 5);
  return {
    fields: next,
    logLine: `- ${localDateKey(Number(now))} ${time}: ${RATING_NAMES[rating]}, next on ${next.due}`,
  };
}

/** The scheduler's view of what a flashcard's header holds. Without a state the card counts as new. */
export function flashcardCardFromFields(fields: unknown, now: Date | number): Card {
  const card = createEmptyCard(new Date(now));
  const schedule = readFlashcardSchedule(fields);
  const { state = "new", stability, difficulty, lastReviewAt, lastReview } = schedule;
  if (state === "new") return card;
  const reviewed = readTime(lastReviewAt) ?? flashcardDueTime({ due: lastReview });
  return {
    ...card,
    // The scheduler numbers the states in this order.
    state: FLASHCARD_STATES.indexOf(state),
    due: new Date(flashcardDueTime(schedule) ?? card.due),
    // The scheduler refuses values that it never gives itself, and a card must stay one that can be asked.
    stability: clamp(stability ?? DEFAULT_STABILITY, S_MIN, S_MAX),
    difficulty: clamp(difficulty ?? DEFAULT_FLASHCARD_DIFFICULTY, 1, 10),
    scheduled_days: schedule.scheduledDays ?? 0,
    learning_steps: schedule.learningSteps ?? 0,
    reps: schedule.reps ?? 0,
    lapses: schedule.lapses ?? 0,
    // The clock of the device that asked last may be ahead of this one, and the scheduler refuses to go back in time.
    ...(reviewed === null ? {} : { last_review: new Date(Math.min(reviewed, Number(now))) }),
  };
}

export function flashcardFieldsFromCard(card: Card): FlashcardSchedule {
  const countOf = (value: number | undefined) => Math.max(0, Math.trunc(value ?? 0));
  const due = card.due.getTime();
  const reviewed = card.last_review?.getTime();
  return {
    due: localDateKey(due),
    dueAt: isoTime(due),
    state: FLASHCARD_STATES[card.state] ?? "new",
    stability: card.stability,
    difficulty: card.difficulty,
    scheduledDays: countOf(card.scheduled_days),
    learningSteps: countOf(card.learning_steps),
    reps: countOf(card.reps),
    lapses: countOf(card.lapses),
    ...(reviewed === undefined ? {} : { lastReview: localDateKey(reviewed), lastReviewAt: isoTime(reviewed) }),
  };
}
