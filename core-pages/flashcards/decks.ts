import { compareNames } from "../../shared/name-order";
import {
  flashcardDueTime,
  isFlashcardDue,
  readFlashcardSchedule,
  type StoredFlashcardSchedule,
} from "../../ui/records/routines/flashcard-schedule";
import type { NoteListRow } from "../../ui/vault/index/listings";

/** A card as the overview knows it. */
export interface ListedCard {
  readonly id: string;
  readonly title: string;
  readonly subdir: string;
  readonly schedule: StoredFlashcardSchedule;
}

export interface DueCounts {
  readonly new: number;
  readonly learning: number;
  readonly due: number;
}

/** The cards of one folder. */
export interface FlashcardDeck extends DueCounts {
  readonly subdir: string;
  readonly cards: readonly ListedCard[];
}

export function listedCard({ id, title, subdir, due, custom }: NoteListRow): ListedCard {
  const schedule = readFlashcardSchedule({ custom, due });
  return { id, title, subdir, schedule };
}

/** The cards by their folders, with what is due of them now. */
export function summarizeFlashcardDecks(
  cards: readonly ListedCard[],
  now: number,
): { readonly decks: readonly FlashcardDeck[]; readonly totals: DueCounts; readonly total: number } {
  const byFolder = Map.groupBy(cards, ({ subdir }) => subdir);
  const decks = [...byFolder]
    .map(([subdir, held]) => ({ subdir, cards: held, ...countDue(held, now) }))
    .sort((a, b) => compareNames(a.subdir, b.subdir));
  const totals = countDue(cards, now);
  return { decks, totals, total: totals.new + totals.learning + totals.due };
}

function countDue(cards: readonly ListedCard[], now: number): DueCounts {
  const counts = { new: 0, learning: 0, due: 0 };
  for (const { schedule } of cards) {
    const { state = "new" } = schedule;
    if (isFlashcardDue(schedule, now)) counts[state === "new" ? "new" : state === "review" ? "due" : "learning"] += 1;
  }
  return counts;
}

export function deckLabel(subdir: string): string {
  return subdir === "" ? "Vault root" : subdir.replaceAll("/", " / ");
}

/** The cards that were due longest ago first, for whoever studies ahead. */
export function inCustomOrder(cards: readonly ListedCard[]): readonly ListedCard[] {
  const timeOf = ({ schedule }: ListedCard) => flashcardDueTime(schedule) ?? 0;
  return [...cards].sort((a, b) => timeOf(a) - timeOf(b) || compareNames(a.title, b.title));
}

const UNITS = [
  ["minute", 60_000],
  ["hour", 3_600_000],
  ["day", 86_400_000],
  ["month", 30.44 * 86_400_000],
  ["year", 365.25 * 86_400_000],
] as const;

/** A length of time in one rounded number, such as "3 days" or, short, "3d". */
export function durationText(milliseconds: number, form: "long" | "narrow" = "long"): string {
  const unit = UNITS.findLast(([, length]) => milliseconds >= length * 0.95) ?? UNITS[0];
  const value = Math.max(1, Math.round(milliseconds / unit[1]));
  // A narrow month would be the same letter as a minute.
  const unitDisplay = form === "narrow" && unit[0] === "month" ? "short" : form;
  return new Intl.NumberFormat("en", { style: "unit", unit: unit[0], unitDisplay }).format(value);
}
