// No bracket opens within another, nor within an address: a text of brackets that nobody closes would otherwise be
// searched to its end from each of them.
const WIKILINK = /!?\[\[(?:[^[\]|]*\|)?([^[\]]*)\]\]/g;
const MARKDOWN_LINK = /!?\[([^[\]]*)\]\([^()]*(?:\([^()]*\)[^()]*)*\)/g;

/** A text in which what one reads stands in place of each link. */
export function withPlainLinks(text: string): string {
  return text.includes("[") ? text.replace(WIKILINK, "$1").replace(MARKDOWN_LINK, "$1") : text;
}
