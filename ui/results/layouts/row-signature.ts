import type { ViewRow } from "../contract/columns";

/** Changes whenever anything that a card can show of a row changes. How well the row was found is not shown. */
export function rowSignature(row: ViewRow): string {
  const { score: _score, snippet: _snippet, excerpt: _excerpt, matchLines: _lines, ...shown } = row;
  return JSON.stringify(shown);
}
