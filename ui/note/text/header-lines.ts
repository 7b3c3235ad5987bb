// The lines of a header, one by one: what each of them is, whatever stands around it.

/** A line that gives a key its value, both without the blanks around them. */
export interface KeyLine {
  readonly key: string;
  readonly value: string;
}

/**
 * Takes `key: value` apart, or gives null. A key may hold colons (`og:title: Sea`) and stand in quotes. Where no
 * blank follows a colon, the first one will do.
 */
export function splitKeyLine(line: string): KeyLine | null {
  const text = line.trim();
  if (text.startsWith("#")) return null;
  const quoted = splitQuotedKey(text);
  if (quoted) return quoted;
  let colon = text.indexOf(":");
  if (colon < 0) return null;
  if (!isColonOfKey(text, colon)) {
    const later = /:(?=\s|$)/.exec(text.slice(colon + 1));
    // An address or a time among the words of a value doesn't make the words before it a key.
    if (later && !/\s/.test(text.slice(0, colon + 1 + later.index))) colon += 1 + later.index;
  }
  return { key: text.slice(0, colon).trim(), value: text.slice(colon + 1).trim() };
}

/**
 * The first key and value of a list item that is a map, else null. An address, a time of day and text in quotes or
 * brackets have colons too, so the one that counts must stand outside quotes and before a blank or the line's end.
 */
export function splitListItem(text: string): KeyLine | null {
  const opener = text[0];
  if ((opener === "{" && text.endsWith("}")) || (opener === "[" && text.endsWith("]"))) return null;
  const quoted = splitQuotedKey(text);
  if (quoted) return quoted;
  let from = 0;
  if (opener === '"' || opener === "'") from = Math.max(0, findClosingQuote(text, 0));
  const found = /:(?=\s|$)/.exec(text.slice(from));
  if (!found) return null;
  const colon = from + found.index;
  return { key: text.slice(0, colon).trim(), value: text.slice(colon + 1).trim() };
}

function splitQuotedKey(text: string): KeyLine | null {
  if (text[0] !== '"' && text[0] !== "'") return null;
  const closing = findClosingQuote(text, 0);
  const after = closing < 0 ? null : /^\s*:(?=\s|$)/.exec(text.slice(closing + 1));
  if (!after) return null;
  return { key: unquote(text.slice(0, closing + 1)), value: text.slice(closing + 1 + after[0].length).trim() };
}

function isColonOfKey(text: string, colon: number): boolean {
  return colon === text.length - 1 || /\s/.test(text[colon + 1]!);
}

export function isCommentOrBlank(line: string): boolean {
  const text = line.trim();
  return text === "" || text.startsWith("#");
}

export function indentOf(line: string): number {
  let indent = 0;
  while (line[indent] === " " || line[indent] === "\t") indent += 1;
  return indent;
}

/** The text in a pair of quotes. */
export function unquote(text: string): string {
  const inner = text.slice(1, -1);
  if (text[0] === "'") return inner;
  try {
    return JSON.parse(text) as string;
  } catch {
    return inner;
  }
}

/** The quote that closes the one at `start`, or -1. Only a double quote can be escaped. */
export function findClosingQuote(text: string, start: number): number {
  const quote = text[start];
  for (let at = start + 1; at < text.length; at += 1) {
    if (quote === '"' && text[at] === "\\") at += 1;
    else if (text[at] === quote) return at;
  }
  return -1;
}
