export interface TermPlace {
  readonly position: number;
  readonly length: number;
}

/** What may stand between two words of a phrase: a line ends there, a quote goes on, or other words are bold. */
const BETWEEN_WORDS = "[\\s*_~=>]+";
const phrases = new Map<string, RegExp | null>();
const MAX_PHRASES = 50;

/** Where a term stands in a text, or null. Both are folded. */
export function placeOfTerm(text: string, term: string): TermPlace | null {
  const position = text.indexOf(term);
  if (position >= 0) return { position, length: term.length };
  const found = phraseOf(term)?.exec(text);
  return found ? { position: found.index, length: found[0].length } : null;
}

/** Null for a single word. Each text is asked about the same terms. */
function phraseOf(term: string): RegExp | null {
  let phrase = phrases.get(term);
  if (phrase === undefined) {
    const words = term.split(/\s+/).filter((word) => word !== "");
    const escaped = words.map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"));
    phrase = words.length > 1 ? new RegExp(escaped.join(BETWEEN_WORDS)) : null;
    if (phrases.size >= MAX_PHRASES) phrases.clear();
    phrases.set(term, phrase);
  }
  return phrase;
}
