/** Letters as addresses write them, as "%C3%A9" for "é". */
const ENCODED = /(?:%[\da-f]{2})+/gi;

/**
 * Finds a title in the stored text of links, without taking the links apart. It never misses a link that names the
 * title, but may find one that doesn't.
 */
export function titleInStoredText(title: string): { test(text: string): boolean } {
  const wanted = lettersOf(title.replaceAll('"', ""));
  // Most texts lack even one word of it, which takes a moment to see.
  const words = title.normalize("NFC").match(/[a-z\d]+/gi) ?? [""];
  const longest = words.reduce((one, other) => (other.length > one.length ? other : one)).toLowerCase();
  return {
    test(text) {
      if (!text.toLowerCase().includes(longest)) return false;
      // A quotation mark without a backslash ends the text of a link.
      const links = text.replaceAll('\\"', "");
      if (lettersOf(links).includes(wanted)) return true;
      return links.includes("%") && lettersOf(links.replace(ENCODED, decoded)).includes(wanted);
    },
  };
}

/** What is always spelt alike. Blanks and signs aren't, nor are accents, which may stand apart from their letters. */
function lettersOf(text: string): string {
  const plain = /^[\0-\x7f]*$/.test(text) ? text : text.normalize("NFD").replace(/[^\p{L}\p{N}"]+/gu, "");
  return plain
    .toLowerCase()
    .replace(/[\0-!#-/:-`{-\x7f]+/g, "")
    .replaceAll("ς", "σ");
}

function decoded(bytes: string): string {
  try {
    return decodeURIComponent(bytes).replaceAll('"', "");
  } catch {
    return bytes;
  }
}
