import { referenceNames } from "../../note/properties/references";
import { currentPropertyDefinitions, readReference } from "../../note/properties/services";
import type { ViewRow } from "../contract/columns";

/** Changes whenever anything that a card can show of a row changes. How well the row was found is not shown. */
export function rowSignature(row: ViewRow): string {
  const { score: _score, snippet: _snippet, excerpt: _excerpt, matchLines: _lines, ...shown } = row;
  const references = referenceNames(currentPropertyDefinitions());
  const titles = Object.entries(row.custom).flatMap(([key, value]) =>
    references.has(key.toLowerCase()) ? readReference(value, row.id).map(({ title }) => title) : [],
  );
  return JSON.stringify([shown, titles]);
}
