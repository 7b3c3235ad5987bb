import { UNSPACED } from "../../note/text/unspaced-words";

/** A text in the form in which fronts of cards are looked for in it. */
export interface NormalizedText {
  readonly text: string;
  /** Where a place of `text` stands in the source. */
  sourceStart(at: number): number;
  sourceEnd(at: number): number;
}

const COMBINED = /[\p{M}\u00ad\u200b-\u200d\u2060\ufeff]/u;
const INVISIBLE = /[\u00ad\u200b-\u200d\u2060\ufeff]/g;
const segmenter = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** Makes letter case, kinds of apostrophes, blanks and the spelling of accents alike. Accents themselves count. */
export function normalizeText(source: string): NormalizedText {
  if (!COMBINED.test(source)) {
    const text = fold(source);
    if (text.length === source.length) return { text, sourceStart: (at) => at, sourceEnd: (at) => at };
  }
  let text = "";
  const starts: number[] = [];
  const ends: number[] = [];
  for (const { segment, index } of segmenter.segment(source)) {
    const folded = fold(segment.replace(INVISIBLE, "").normalize("NFC"));
    for (let unit = 0; unit < folded.length; unit++) {
      starts.push(index);
      ends.push(index + segment.length);
    }
    text += folded;
  }
  return { text, sourceStart: (at) => starts[at] ?? source.length, sourceEnd: (at) => (at === 0 ? 0 : ends[at - 1]!) };
}

function fold(text: string): string {
  return text.toLowerCase().replace(/\s/g, " ").replaceAll("’", "'");
}

const WORD = /[\p{L}\p{M}\p{N}]/u;

/** Whether the letter that begins or ends at a place would go on a word. */
export function isWordLetter(letter: string | undefined): boolean {
  return letter !== undefined && WORD.test(letter) && !UNSPACED.test(letter);
}
