/*
 * Times how long a matcher for the fronts of made-up flashcards takes to build, and how long it
 * takes to find them in made-up screens of text. The same fronts, joined into one regular
 * expression, search the same screens as the reference. Both searches leave their counts in `ours`
 * and `theirs`, which must agree before a row is written.
 */
import { buildFlashcardMatcher, type MatchCard } from "../../ui/editor/flashcards/matcher";
import type { Bench } from "./bench";

const CARDS = 10_000;
const SCREENS = 5;

/** The words of 10,000 flashcards, looked for in each screen that one scrolls past, beside one regular expression. */
export default async function measure(bench: Bench): Promise<void> {
  const syllables = "ka to mi su re lo pa ne vi do ba shi gra mo tel un ar ist".split(" ");
  // Four syllables picked by arithmetic, so a seed gives the same word in each run: seed 0 picks
  // 0, 3, 0, 0 and makes "kasukaka".
  const word = (seed: number) =>
    [seed % 18, (seed * 7 + 3) % 18, (seed >> 4) % 18, (seed >> 8) % 18].map((at) => syllables[at]).join("");
  const cards: MatchCard[] = Array.from({ length: CARDS }, (_, index) => {
    const front = index % 5 === 0 ? `${word(index)} ${word(index + 1)}` : word(index);
    return { id: String(index), front, back: "", language: "", subdir: "", isPrivate: false, file: undefined };
  });
  const screens = Array.from({ length: SCREENS }, (_, screen) =>
    Array.from({ length: 700 }, (_, at) => (at % 4 === 0 ? word(screen * 97 + at) : "und")).join(" "),
  );

  const build = await bench.median(() => buildFlashcardMatcher(cards));
  const matcher = buildFlashcardMatcher(cards)!;
  // An alternation takes the first branch that fits, so "kasukaka tobakaka" has to stand before a
  // shorter front such as "kasukaka".
  const fronts = [...new Set(cards.map(({ front }) => front))].sort((a, b) => b.length - a.length);
  const expression = new RegExp(`(?<![\\p{L}\\p{M}\\p{N}])(?:${fronts.join("|")})(?![\\p{L}\\p{M}\\p{N}])`, "giu");
  let ours = 0;
  let theirs = 0;
  const found = await bench.median(() => {
    ours = screens.reduce((sum, text) => sum + matcher.findMatches(text).length, 0);
  });
  const reference = await bench.median(() => {
    theirs = screens.reduce((sum, text) => sum + [...text.matchAll(expression)].length, 0);
  });
  if (ours !== theirs || ours === 0) throw new Error(`${ours} words were found, and ${theirs} by the expression.`);
  bench.row(`index of ${CARDS} flashcards, of 50`, build, 50);
  bench.row("flashcard words of one screen", found / SCREENS, reference / SCREENS);
}
