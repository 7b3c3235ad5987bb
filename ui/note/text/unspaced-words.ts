/** Scripts that put no blanks between words: there a word may begin after any letter. */
export const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** So many letters around a place tell its word. A line without any sign between them may be as long as a book. */
const NEAR = 64;

let segmenter: Intl.Segmenter | undefined;

/** The word that holds one of the letters in a row. Where a script puts no blanks between words, they are a whole clause. */
export function wordWithin(letters: string, at: number): { readonly from: number; readonly to: number } {
  const start = Math.max(0, at - NEAR);
  const near = letters.slice(start, at + NEAR);
  if (!UNSPACED.test(near)) return { from: 0, to: letters.length };
  segmenter ??= new Intl.Segmenter(undefined, { granularity: "word" });
  const { index, segment } = segmenter.segment(near).containing(at - start)!;
  return { from: start + index, to: start + index + segment.length };
}
