/** What an accent may stand in: Latin, Greek and Cyrillic letters, and accents by themselves. */
const ACCENTED = /[\u00c0-\u052f\u1e00-\u1fff]+/g;
const ACCENTS = /[\u0300-\u036f]+/g;
/** Letters that no accent makes, and what is written for them where a keyboard lacks them. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ß: "ss",
  æ: "ae",
  œ: "oe",
  ø: "o",
  ł: "l",
  đ: "d",
  ı: "i",
};
const SPECIAL = new RegExp(`[${Object.keys(PLAIN_LETTERS).join("")}]`, "g");
/** Latin letters and digits as wide as a Chinese character. */
const WIDE = /[\uff10-\uff19\uff41-\uff5a]/g;
const WIDER_BY = 0xfee0;
/** The vowels of Hebrew and Arabic, which most texts leave out. */
const VOWEL_POINTS = /[\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u064b-\u0652\u0670]/g;
/** Arabic letters that carry a hamza or a madda, which many people don't type, and the joining alef. */
const CARRIERS = /[\u0622-\u0626\u0671]/g;
const HAMZAS = /[\u0653-\u0655]/g;
/** Katakana half as wide as others, with the marks that make another sound of the one before. */
const NARROW_KANA = /[\uff66-\uff9f]+/g;
/** Hyphens that only show where a word may be broken, and signs that nobody sees. */
const INVISIBLE = /[\u00ad\u200b-\u200d\u2060\ufeff]/g;
const APOSTROPHES = /[\u02bc\u2018\u2019]/g;
const QUOTES = /[\u201c-\u201e]/g;
const HYPHENS = /[\u2010\u2011]/g;
const MANY = 512;

/**
 * A text as searches compare it: without letter case and accents, however its characters are put together, and with the
 * letters, apostrophes, quotes and hyphens that every keyboard has. All other marks of other scripts stay, for they make
 * other letters.
 */
export function foldText(text: string): string {
  const lower = text.toLowerCase();
  if (/^[\0-\x7f]*$/.test(lower)) return lower;
  return lower
    .replace(INVISIBLE, "")
    .replace(VOWEL_POINTS, "")
    .replace(APOSTROPHES, "'")
    .replace(QUOTES, '"')
    .replace(HYPHENS, "-")
    .normalize("NFC")
    .replace(CARRIERS, (letter) => (letter === "\u0671" ? "\u0627" : letter.normalize("NFD")[0]!))
    .replace(HAMZAS, "")
    .replace(NARROW_KANA, (run) => run.normalize("NFKC"))
    .replace(ACCENTED, (run) => run.normalize("NFD").replace(ACCENTS, "").normalize("NFC"))
    .replace(SPECIAL, (letter) => PLAIN_LETTERS[letter]!)
    .replace(WIDE, (sign) => String.fromCharCode(sign.charCodeAt(0) - WIDER_BY));
}

/** Where a place in the folded text stands in the text itself. */
export function unfoldPosition(text: string, folded: number): number {
  let from = 0;
  let passed = 0;
  while (from < text.length) {
    const { length } = foldText(text.slice(from, from + MANY));
    if (passed + length > folded) break;
    passed += length;
    from += MANY;
  }
  // Signs that join the one before make nothing longer, so this looks at texts that begin at the same place.
  let [low, high] = [from, Math.min(from + MANY, text.length)];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (passed + foldText(text.slice(from, middle)).length > folded) high = middle - 1;
    else low = middle;
  }
  return Math.min(low, text.length);
}
