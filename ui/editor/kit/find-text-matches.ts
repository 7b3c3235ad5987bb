import type { TextRange } from "./contracts/view-modes";

/** Where a text stands in another, however a computer put its letters together; matches never overlap. */
export function findTextMatches(
  text: string,
  query: string,
  { caseSensitive = false }: { readonly caseSensitive?: boolean } = {},
): TextRange[] {
  const { composed, placeOf } = compose(text);
  const searched = caseSensitive ? composed : foldCase(composed);
  const wanted = caseSensitive ? query.normalize("NFC") : foldCase(query.normalize("NFC"));
  const matches: TextRange[] = [];
  if (wanted === "") return matches;
  for (let from = searched.indexOf(wanted); from >= 0; from = searched.indexOf(wanted, from + wanted.length)) {
    matches.push({ from: placeOf(from), to: placeOf(from + wanted.length) });
  }
  return matches;
}

/** A letter with the accents that stand behind it, and a Korean syllable in its parts. */
const LETTER_IN_PARTS = /[^\p{M}\u1160-\u11ff][\p{M}\u1160-\u11ff]+/gu;

/** The text with each letter as one sign, and where a place of it is in the text itself. The places are asked in order. */
function compose(text: string) {
  if (text === text.normalize("NFC")) return { composed: text, placeOf: (at: number) => at };
  const shorter: { readonly at: number; readonly by: number }[] = [];
  let by = 0;
  const composed = text.replace(LETTER_IN_PARTS, (parts, at: number) => {
    const letter = parts.normalize("NFC");
    const end = at - by + letter.length;
    by += parts.length - letter.length;
    shorter.push({ at: end, by });
    return letter;
  });
  let passed = 0;
  const placeOf = (at: number) => {
    while (passed < shorter.length && shorter[passed]!.at <= at) passed += 1;
    return at + (shorter[passed - 1]?.by ?? 0);
  };
  return { composed, placeOf };
}

/** The text in lower case, each character where it was: "İ" becomes two characters, which would move the rest. */
function foldCase(text: string): string {
  const lower = text.toLowerCase();
  if (lower.length === text.length) return lower;
  return Array.from(text, (character) => {
    const folded = character.toLowerCase();
    return folded.length === character.length ? folded : character;
  }).join("");
}
