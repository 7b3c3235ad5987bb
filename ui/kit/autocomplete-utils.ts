/**
 * How well a term fits a label, both in lower case: lower is better, -1 is no match. A label that begins with
 * the term comes before any that merely holds it, and a short label before a long one.
 */
export function autocompleteMatchScore(term: string, label: string): number {
  const at = label.indexOf(term);
  if (at < 0) return -1;
  return (at === 0 ? 0 : 10_000) + label.length;
}

/** Splits typed text into its lower-case words. */
export function searchTerms(text: string): string[] {
  return text.toLowerCase().split(/\s+/).filter(Boolean);
}

export interface AutocompleteFilterOptions<T> {
  readonly labelFn: (item: T) => string;
  /** 20 by default. */
  readonly limit?: number;
  /** Takes the query as words that may stand anywhere, instead of as one text. */
  readonly matchAllTerms?: boolean;
}

/** The items whose label matches the query, best first. Without a query, the first ones as they come. */
export function filterAutocompleteItems<T>(
  items: readonly T[],
  query: string,
  { labelFn, limit = 20, matchAllTerms = false }: AutocompleteFilterOptions<T>,
): T[] {
  const terms = matchAllTerms ? searchTerms(query) : [query.toLowerCase()].filter(Boolean);
  if (terms.length === 0) return items.slice(0, limit);
  return rankBy(items, limit, (item) => {
    const label = labelFn(item).toLowerCase();
    return sumScores(terms, (term) => autocompleteMatchScore(term, label));
  });
}

/** The best `limit` items by ascending score; -1 leaves an item out, equal scores keep their order. */
export function rankBy<T>(items: readonly T[], limit: number, scoreOf: (item: T) => number): T[] {
  return items
    .map((item) => ({ item, score: scoreOf(item) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => a.score - b.score)
    .slice(0, limit)
    .map(({ item }) => item);
}

/** The sum over all terms, or -1 as soon as one doesn't match. */
export function sumScores(terms: readonly string[], scoreOf: (term: string) => number): number {
  let sum = 0;
  for (const term of terms) {
    const score = scoreOf(term);
    if (score < 0) return -1;
    sum += score;
  }
  return sum;
}
