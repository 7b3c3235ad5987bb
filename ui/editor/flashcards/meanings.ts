/** Between the meanings on a card's back. */
const SEPARATOR = " / ";

export function splitFlashcardMeanings(back: string): readonly string[] {
  return back
    .split(SEPARATOR)
    .map((meaning) => meaning.trim())
    .filter((meaning) => meaning !== "");
}

/** The candidates that a card's back doesn't hold yet, in their order. */
export function newFlashcardMeanings(back: string, candidates: readonly string[]): readonly string[] {
  const known = new Set(splitFlashcardMeanings(back).map((meaning) => meaning.toLocaleLowerCase()));
  return candidates.flatMap((candidate) => {
    const meaning = candidate.trim();
    const key = meaning.toLocaleLowerCase();
    if (meaning === "" || known.has(key)) return [];
    known.add(key);
    return [meaning];
  });
}

export function mergeFlashcardMeanings(back: string, candidates: readonly string[]): string {
  const before = back.trim();
  const added = newFlashcardMeanings(before, candidates);
  return [...(before === "" ? [] : [before]), ...added].join(SEPARATOR);
}

/** A property of a card as text. */
export function textOf(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
}
