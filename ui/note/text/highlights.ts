import { type TextSpan, touchesSpan } from "./inline-code";

/** Highlighted words with the signs around them. */
export interface HighlightSpan extends TextSpan {
  readonly contentFrom: number;
  readonly contentTo: number;
}

const SIGNS = /\n|={2,}/g;
/** The part of a web address in which signs may stand. */
const ADDRESS = /:\/\/\S*[\p{L}\p{N}/]/gu;

/**
 * The words between two `==` of one line. Between blanks, as in `a == b`, the signs compare something, and only end a
 * highlight that has begun. Three signs and more are a rule, or compare too. Signs within `verbatim`, which is in order,
 * mean themselves, as they do in web addresses and behind a backslash.
 */
export function findHighlights(text: string, verbatim: readonly TextSpan[] = []): HighlightSpan[] {
  if (!text.includes("==")) return [];
  const addresses = text.includes("://")
    ? Array.from(text.matchAll(ADDRESS), ({ 0: address, index }) => ({ from: index, to: index + address.length }))
    : [];
  const found: HighlightSpan[] = [];
  let open = -1;
  for (const { 0: signs, index: from } of text.matchAll(SIGNS)) {
    const to = from + signs.length;
    if (signs === "\n") open = -1;
    else if (signs.length > 2 || isEscaped(text, from)) continue;
    else if (touchesSpan(verbatim, from, to) || touchesSpan(addresses, from, to)) continue;
    else if (open >= 0) {
      found.push({ from: open, contentFrom: open + 2, contentTo: from, to });
      open = -1;
    } else if (!isBlank(text[from - 1]) || !isBlank(text[to])) open = from;
  }
  return found;
}

/** The text with its highlighted words as plain ones. */
export function withoutHighlights(text: string, verbatim: readonly TextSpan[] = []): string {
  let plain = "";
  let at = 0;
  for (const { from, contentFrom, contentTo, to } of findHighlights(text, verbatim)) {
    plain += text.slice(at, from) + text.slice(contentFrom, contentTo);
    at = to;
  }
  return plain + text.slice(at);
}

function isEscaped(text: string, at: number): boolean {
  let from = at;
  while (text[from - 1] === "\\") from -= 1;
  return (at - from) % 2 === 1;
}

function isBlank(char: string | undefined): boolean {
  return char === undefined || /\s/.test(char);
}
