// No bracket opens within another, nor within an address: a text of brackets that nobody closes would otherwise be
// searched to its end from each of them.
const WIKILINK = /!?\[\[(?:[^[\]|]*\|)?([^[\]]*)\]\]/g;
const LABEL_AND_ADDRESS = String.raw`\[([^[\]]*)\]\(([^()\r\n]*(?:\([^()\r\n]*\)[^()\r\n]*)*)\)`;

/** Links and pictures as Markdown writes them, for `matchAll` and `replace`: what one reads, and the address. */
export const MARKDOWN_LINK = new RegExp(`!?${LABEL_AND_ADDRESS}`, "g");

/** Pictures and other embeds, written as `![[name]]` or with an address, for `matchAll` and `replace`. */
export const EMBED = new RegExp(String.raw`!(?:\[\[([^[\]]*)\]\]|${LABEL_AND_ADDRESS})`, "g");

/** What a line shows that consists of one embed, as it is written. Null for other lines. */
export function embedOfLine(line: string): string | null {
  const text = line.trim();
  const [embed] = text.startsWith("![") ? text.matchAll(EMBED) : [];
  return embed?.[0] === text ? (embed[1] ?? embed[3] ?? "") : null;
}

/** What one reads of a value that is written with a link; null for any other, such as a note's id. */
export function linkedText(value: unknown): string | null {
  const text = typeof value === "string" ? withPlainLinks(value) : value;
  return typeof text === "string" && text !== value ? text : null;
}

/** A text in which what one reads stands in place of each link. */
export function withPlainLinks(text: string): string {
  return text.includes("[") ? text.replace(WIKILINK, "$1").replace(MARKDOWN_LINK, "$1") : text;
}
