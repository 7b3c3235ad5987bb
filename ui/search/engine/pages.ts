import { searchIndex } from "../index/installed";
import type { SearchIndexPort } from "../index-port";
import type { SearchResultRow } from "../result";
import { attachDerivedValues, derivedValues } from "./derived";
import { addMatchLines } from "./match-lines";
import type { PreparedSearch } from "./prepare";
import { buildResultRow } from "./rows";
import type { FoundText } from "./state";

interface PageOptions {
  /** False leaves out the lines in which tags and mentions stand. */
  readonly matchLines?: boolean;
  readonly index?: SearchIndexPort;
}

/** The rows of some of the found ids, as they are shown. */
export async function buildPageRows(
  { state, textMatches, tags, mentions, derived, generation }: PreparedSearch,
  ids: readonly string[],
  { matchLines = true, index = searchIndex }: PageOptions = {},
): Promise<readonly SearchResultRow[]> {
  if (!state) return [];
  const { universe, data } = state;
  const snippets = await cutMissingSnippets(ids, textMatches, state.index);
  const rows = ids.flatMap((id) => {
    const record = universe.recordsById.get(id);
    if (!record) return [];
    const match = textMatches.get(id);
    const text = match && { rank: match.rank, snippet: match.snippet ?? snippets.get(id) ?? "" };
    return [buildResultRow(record, text, record._asset ? null : data.getFirstBodyImage(id))];
  });
  const withLines = matchLines ? await addMatchLines(rows, tags, mentions, { data, index }) : rows;
  return attachDerivedValues(withLines, derived, { owner: data, generation, store: derivedValues });
}

/** The index cuts the snippets of the best hits alone; a page may show others. */
async function cutMissingSnippets(
  ids: readonly string[],
  textMatches: ReadonlyMap<string, FoundText>,
  index: SearchIndexPort | null,
): Promise<ReadonlyMap<string, string>> {
  const byExpression = new Map<string, string[]>();
  for (const id of ids) {
    const match = textMatches.get(id);
    if (match?.snippet !== null || match.expression === undefined) continue;
    const missing = byExpression.get(match.expression) ?? [];
    missing.push(id);
    byExpression.set(match.expression, missing);
  }
  const snippets = new Map<string, string>();
  for (const [expression, missing] of byExpression) {
    // A result without its snippets is still a result.
    const found = (await index?.snippets?.(expression, missing).catch(() => [])) ?? [];
    for (const { id, text } of found) snippets.set(id, text);
  }
  return snippets;
}
