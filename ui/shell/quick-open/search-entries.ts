/*
 * Runs a query through the vault search and turns each result into a row, in the order of the
 * results. The engine reports a bad query as a value, which is thrown here, so callers have to
 * handle a rejected promise.
 */
import { declaredTypeOfMeta } from "../../note/types/type-names";
import { getSearchDateContext } from "../../search/dates/context";
import type { SearchResultRow } from "../../search/result";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { QuickOpenEntry } from "./entries";

/** Finds notes and files by the search language, as rows. Fails for a query that can't be understood. */
export async function searchEntries(
  dataLayer: VaultDataLayer | null,
  query: string,
  limit: number,
): Promise<QuickOpenEntry[]> {
  // The engine is loaded with the first search, not at startup; later searches get the same
  // module.
  const { searchVault } = await import("../../search/engine/search-vault");
  const options = { limit, dateContext: getSearchDateContext(), includePrivate: true, workspaceScope: { dataLayer } };
  const { results, error } = await searchVault(query, options);
  if (error) throw new Error(error.message ?? error.code);
  return results.map(entryOf);
}

function entryOf(row: SearchResultRow): QuickOpenEntry {
  const { id, title, type, subdir, filename, assetRef } = row;
  const entry = { title, type, subdir, filename, excerpt: row.snippet || row.excerpt };
  if (assetRef) {
    const { path } = assetRef;
    // A type of "pdf" gives the label "PDF", and an empty one gives "FILE".
    return { ...entry, id, typeLabel: type.toUpperCase() || "FILE", target: { kind: "asset", path } };
  }
  return { ...entry, id, type: declaredTypeOfMeta(row), target: { kind: "note", noteId: id } };
}
