import { atOnce } from "../../../shared/slices";
import type { LinkedNoteMeta } from "./records";

/** How much of their letter pairs two texts must share to count as similar, 1 being the same text. */
const LEAST_SIMILARITY = 0.35;

const TITLES_PER_STEP = 100;

export type TitleRanker<Note> = (query: string, limit: number) => Note[];

/** The notes whose titles resemble a text, best first; the first ones for an empty text. */
export function rankTitlesByFuzzyMatch<Note extends Pick<LinkedNoteMeta, "title">>(
  query: string,
  notes: readonly Note[],
  limit: number,
): Note[] {
  return atOnce(prepareTitleRanker(notes))(query, limit);
}

/**
 * The same for many texts against the same notes. Titles are compared by their pairs of letters, which forgives
 * typing errors and changed order, and are found by them, so that a text costs little more than its matches. Some
 * titles at each step, so that others get their turn.
 */
export function* prepareTitleRanker<Note extends Pick<LinkedNoteMeta, "title">>(
  notes: readonly Note[],
): Generator<void, TitleRanker<Note>> {
  const notesByPair = new Map<number, number[]>();
  const pairCounts: number[] = [];
  for (const [index, { title }] of notes.entries()) {
    const pairs = letterPairs(title);
    for (const pair of pairs) {
      const found = notesByPair.get(pair);
      if (found) found.push(index);
      else notesByPair.set(pair, [index]);
    }
    pairCounts.push(pairs.size);
    if (index % TITLES_PER_STEP === 0) yield;
  }
  // How many pairs each note shares with the text that is looked for; all zero in between.
  const shared = new Uint16Array(notes.length);
  return (query, limit) => {
    if (query === "") return notes.slice(0, limit);
    const pairs = letterPairs(query);
    for (const pair of pairs) for (const index of notesByPair.get(pair) ?? []) shared[index]! += 1;
    const best: { index: number; similarity: number }[] = [];
    let least = LEAST_SIMILARITY;
    for (let index = 0; index < notes.length; index += 1) {
      const count = shared[index]!;
      if (count === 0) continue;
      shared[index] = 0;
      const similarity = (2 * count) / (pairs.size + pairCounts[index]!);
      if (similarity < least || (best.length === limit && similarity === least)) continue;
      let place = best.length;
      while (place > 0 && best[place - 1]!.similarity < similarity) place -= 1;
      best.splice(place, 0, { index, similarity });
      if (best.length > limit) best.pop();
      if (best.length === limit) least = best.at(-1)?.similarity ?? Number.POSITIVE_INFINITY;
    }
    return best.map(({ index }) => notes[index]!);
  };
}

/** Each pair as one number. The blanks around the text make its first and last letters count. */
function letterPairs(text: string): Set<number> {
  const padded = ` ${text.toLowerCase()} `;
  const pairs = new Set<number>();
  for (let at = 1; at < padded.length; at += 1) {
    pairs.add(padded.charCodeAt(at - 1) * 0x10000 + padded.charCodeAt(at));
  }
  return pairs;
}
