import { dateOfDayKey } from "../../../shared/day-keys";
import { asPlainObject, hasOwn } from "../../../shared/json/values";
import { FLASHCARD_STATES } from "../../note/types/builtins";
import { localDateKey } from "./completion-inputs";
import { type DateKey, validDateKey } from "./date-keys";
import { isoTime, readFiniteNumber, readTime, readWord } from "./read-values";
import type { FlashcardSchedule } from "./types";

/** What of a card's schedule could be read. A card that was never asked may have none of it. */
export type StoredFlashcardSchedule = Partial<FlashcardSchedule>;

/** Reads the schedule in a flashcard's header, or in its record of the index. */
export function readFlashcardSchedule(card: unknown): StoredFlashcardSchedule {
  const fieldOf = fieldsOf(card);
  const timeOf = (field: string) => {
    const time = readTime(fieldOf(field));
    return time === null ? null : isoTime(time);
  };
  const countOf = (field: string) => {
    const count = readFiniteNumber(fieldOf(field));
    return count !== null && count >= 0 ? Math.trunc(count) : null;
  };
  const positive = (field: string) => {
    const number = readFiniteNumber(fieldOf(field));
    return number !== null && number > 0 ? number : null;
  };
  const read: { readonly [Field in keyof FlashcardSchedule]-?: FlashcardSchedule[Field] | null } = {
    due: validDateKey(fieldOf("due")),
    dueAt: timeOf("dueAt"),
    state: readWord(fieldOf("state"), FLASHCARD_STATES),
    stability: positive("stability"),
    difficulty: positive("difficulty"),
    scheduledDays: countOf("scheduledDays"),
    learningSteps: countOf("learningSteps"),
    reps: countOf("reps"),
    lapses: countOf("lapses"),
    lastReview: validDateKey(fieldOf("lastReview")),
    lastReviewAt: timeOf("lastReviewAt"),
  };
  return Object.fromEntries(Object.entries(read).filter(([, value]) => value !== null));
}

/** The `flashcardDueTime` of a card's schedule, of which nothing else is read: ten thousand cards are counted at once. */
export function readFlashcardDueTime(card: unknown): number | null {
  const fieldOf = fieldsOf(card);
  return dueTimeOf(readTime(fieldOf("dueAt")), validDateKey(fieldOf("due")));
}

function fieldsOf(card: unknown): (field: string) => unknown {
  const record = asPlainObject(card);
  const custom = asPlainObject(record["custom"]);
  return (field) => (hasOwn(record, field) ? record[field] : hasOwn(custom, field) ? custom[field] : undefined);
}

/** When a card is asked next, in milliseconds. Null for one that was never asked. */
export function flashcardDueTime({ dueAt, due }: StoredFlashcardSchedule): number | null {
  return dueTimeOf(dueAt === undefined ? null : Date.parse(dueAt), due ?? null);
}

/** A review writes the day and the time. Whoever wants the card on another day changes only the day that lists show. */
function dueTimeOf(time: number | null, day: DateKey | null): number | null {
  if (day === null || (time !== null && localDateKey(time) === day)) return time;
  return dateOfDayKey(day)!.getTime();
}

/** Whether a card is to be asked now. New ones always are. */
export function isFlashcardDue(schedule: StoredFlashcardSchedule, now: Date | number): boolean {
  return (flashcardDueTime(schedule) ?? Number.NEGATIVE_INFINITY) <= Number(now);
}

/** When the next of some cards falls due after a moment, in milliseconds, or null when none does. */
export function nextFlashcardDueAt(schedules: Iterable<StoredFlashcardSchedule>, now: Date | number): number | null {
  let next = Number.POSITIVE_INFINITY;
  for (const schedule of schedules) {
    const time = flashcardDueTime(schedule);
    if (time !== null && time > Number(now) && time < next) next = time;
  }
  return Number.isFinite(next) ? next : null;
}
