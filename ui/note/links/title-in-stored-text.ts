/** A byte as addresses write it, as "%20" for a blank. */
const ENCODED = String.raw`%[\da-f]{2}`;
/**
 * What isn't always spelt alike: blanks, signs, and letters with accents, which may stand apart from them. A quotation
 * mark without a backslash ends the text of a link.
 */
const LOOSE = String.raw`(?:${ENCODED}|\\"|[^a-z\d"]|[a-z](?=[^\0-\x7f]|%))*`;

/**
 * Finds a title in the stored text of links, without taking the links apart. It never misses a link that names the
 * title, but may find one that doesn't.
 */
export function titleInStoredText(title: string): RegExp {
  const parts = [...title.trim().normalize("NFC")].map((sign) => {
    if (/[a-z\d]/i.test(sign)) return sign;
    const isAlwaysAlike = /\p{L}/u.test(sign) && sign.normalize("NFD") === sign;
    return isAlwaysAlike ? `(?:${sign}|(?:${ENCODED}){${new TextEncoder().encode(sign).length}})` : LOOSE;
  });
  return new RegExp(parts.filter((part, at) => part !== LOOSE || parts[at - 1] !== LOOSE).join(""), "iu");
}
