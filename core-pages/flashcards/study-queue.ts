import { shuffle } from "../../shared/shuffle";

export type CardSide = "front" | "back";
export type StudyDirection = CardSide | "both";

/** One question of a session. */
export interface StudyQueueEntry {
  readonly id: string;
  readonly questionSide: CardSide;
}

/** The questions of a session. Asked from both sides, each card comes once in a first and once in a second pass. */
export function buildStudyQueue(
  cards: readonly { readonly id: string }[],
  direction: StudyDirection,
  random: () => number = Math.random,
): readonly StudyQueueEntry[] {
  const pass = (questionSide: CardSide) => shuffle(cards, random).map(({ id }) => ({ id, questionSide }));
  if (direction !== "both") return pass(direction);
  const startsInFront = random() < 0.5;
  const first = pass(startsInFront ? "front" : "back");
  const second = pass(startsInFront ? "back" : "front");
  // Nobody learns from a question whose answer was just on the screen.
  const other = second.findIndex(({ id }) => id !== first.at(-1)?.id);
  if (other > 0) [second[0], second[other]] = [second[other]!, second[0]!];
  return [...first, ...second];
}
