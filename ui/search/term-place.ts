export interface TermPlace {
  readonly position: number;
  readonly length: number;
}

/**
 * What may stand beside a word without anybody reading it: signs of emphasis, quotes and code, and those of links with
 * the note or the address that they lead to.
 */
const UNREAD = "[*_~=>`[\\]!]|(?<=\\[\\[)[^[\\]|\\n]*\\||(?<=\\])\\([^()\\n]*\\)";
const phrases = new Map<string, RegExp | null>();
const MAX_PHRASES = 50;

/** Where a term stands in a text, or null. Both are folded. */
export function placeOfTerm(text: string, term: string): TermPlace | null {
  const position = text.indexOf(term);
  if (position >= 0) return { position, length: term.length };
  const found = phraseOf(term)?.exec(text);
  return found ? { position: found.index, length: found[0].length } : null;
}

/** A text as a pattern that finds just this text. */
export function escapePattern(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
}

/** Null for a single word. Each text is asked about the same terms. */
function phraseOf(term: string): RegExp | null {
  let phrase = phrases.get(term);
  if (phrase === undefined) {
    const words = term.split(/\s+/).filter((word) => word !== "");
    // A link ends before the comma that follows its words.
    const written = words.map((word) =>
      (word.match(/[\p{L}\p{N}]+|[^\p{L}\p{N}]+/gu) ?? []).map(escapePattern).join(`(?:${UNREAD})*`),
    );
    phrase = words.length > 1 ? new RegExp(written.join(`(?:\\s|${UNREAD})+`), "u") : null;
    if (phrases.size >= MAX_PHRASES) phrases.clear();
    phrases.set(term, phrase);
  }
  return phrase;
}
