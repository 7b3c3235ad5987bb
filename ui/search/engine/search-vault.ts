/*
 * Answers a query with one page of rows, or with a plain list of notes for callers that need all
 * of them. Both ways go through `prepareOnce`, which yields the sorted ids of the whole result and
 * keeps a few such results per vault in `recent`, so that later pages are cut from the same order.
 * `search` then builds rows for the requested part only. Since the vault can change during each
 * wait, the scope and the generation are checked again before a reply goes out.
 */
import { assertWorkspaceScopeCurrent, getWorkspaceScope, type HeldVault } from "../../vault/data-layer/workspace-scope";
import type { NoteMeta } from "../../vault/index/records";
import { searchError } from "../index/errors";
import { searchIndex } from "../index/installed";
import type { SearchResultRow } from "../result";
import type { LegacySearchOptions, SearchOptions, SearchReply } from "./options";
import { buildPageRows } from "./pages";
import { type PreparedSearch, prepareSearch } from "./prepare";

const DEFAULT_LIMIT = 50;
const ALL = 2_147_483_647;

/** Finds notes and files of the open vault, and gives one page of them. */
export function searchVault(query: string, options?: SearchOptions): Promise<SearchReply>;
export function searchVault(query: string, options: LegacySearchOptions): Promise<readonly SearchResultRow[]>;
export async function searchVault(
  query: string,
  options: SearchOptions & LegacySearchOptions = {},
): Promise<SearchReply | readonly SearchResultRow[]> {
  // A key counts even if its value is undefined: `{ type: "task", signal: undefined }` is the
  // newer form, gets a full reply, and its type isn't put before the query.
  const isLegacy = ("type" in options || "tag" in options) && !("signal" in options) && !("limit" in options);
  let text = query;
  if (isLegacy && options.type) text = `type:${options.type} ${text}`;
  if (isLegacy && options.tag) text = `tag:${options.tag} ${text}`;
  const reply = await search(text, options);
  return isLegacy ? reply.results : reply;
}

async function search(query: string, options: SearchOptions, isRetry = false): Promise<SearchReply> {
  const scope = options.workspaceScope ?? getWorkspaceScope();
  const { offset = 0, limit = DEFAULT_LIMIT } = options;
  const data = scope.dataLayer;
  if (!data) return { results: [], total: 0, parsed: null };
  const prepared = await prepareOnce(query, options, scope);
  const { parsed, generation, sortedIds, totals } = prepared;
  if (prepared.invalid) {
    const { diagnostics } = parsed;
    return { results: [], total: 0, parsed, error: { code: "invalid-query", diagnostics } };
  }
  if (!prepared.state) return { results: [], total: 0, parsed };
  // An offset past the end gives an empty page, while `total` still counts the whole result.
  const ids = sortedIds.slice(offset, offset + limit);
  const results = await buildPageRows(prepared, ids, options);
  assertWorkspaceScopeCurrent(scope);
  // The rows may mix old and new values if the vault changed while they were built. One fresh
  // attempt follows, and a second change in a row becomes an error, so a busy vault can't keep the
  // search going forever.
  if (data.getSourceGeneration() !== generation) {
    if (isRetry) throw searchError("search-source-changed");
    return search(query, options, true);
  }
  return { results, total: sortedIds.length, parsed, generation, ...(totals && { totals }) };
}

/** The state of the vault that a search would see now. Null while no vault is open. */
export function getSearchSourceGeneration({ dataLayer }: HeldVault): number | null {
  return dataLayer?.getSourceGeneration() ?? null;
}

/** The last searches of each vault, from which further pages are cut. */
const recent = new WeakMap<object, Map<string, PreparedSearch>>();
const MAX_RECENT = 3;

async function prepareOnce(query: string, options: SearchOptions, scope: HeldVault): Promise<PreparedSearch> {
  const data = scope.dataLayer!;
  // What is taken out here doesn't enter the key: offset and limit, so that all pages share one
  // entry, and the signal and scope, which belong to a single call. Of the index only its
  // readiness counts. Any other option ends up in the key through `rest`.
  const { signal, offset = 0, limit: _, workspaceScope, index = searchIndex, ...rest } = options;
  const searches = recent.get(data) ?? new Map<string, PreparedSearch>();
  recent.set(data, searches);
  const key = JSON.stringify([query, index.ready, rest]);
  const known = searches.get(key);
  // Only the pages after the first belong to an earlier search.
  if (known && offset > 0 && known.generation === data.getSourceGeneration()) return known;
  const prepared = await prepareSearch(query, options, scope);
  // Each holds on to the vault's records as they were.
  for (const [old, { generation }] of searches) if (generation !== prepared.generation) searches.delete(old);
  // Deleting first moves the key to the end of the map, which keeps insertion order. The first key
  // is therefore the one prepared longest ago, and a fourth search pushes it out.
  searches.delete(key);
  if (prepared.state) searches.set(key, prepared);
  const [oldest] = searches.keys();
  if (oldest !== undefined && searches.size > MAX_RECENT) searches.delete(oldest);
  return prepared;
}

export type FoundNote = Pick<NoteMeta, "id" | "title" | "type" | "subdir" | "filename">;

/** All notes that match, in order, but for private ones. Fails for a query that makes no sense. */
export async function listMatchingNotes(
  query: string,
  options: Pick<SearchOptions, "signal" | "dateContext" | "workspaceScope" | "index"> = {},
): Promise<readonly FoundNote[]> {
  const scope = options.workspaceScope ?? getWorkspaceScope();
  assertWorkspaceScopeCurrent(scope);
  const data = scope.dataLayer;
  if (!data) return [];
  const prepared = await prepareOnce(
    query,
    { ...options, workspaceScope: scope, limit: ALL, includeAssets: false },
    scope,
  );
  assertWorkspaceScopeCurrent(scope);
  // An empty list would look like a query that matches nothing, so an invalid one has to throw.
  if (prepared.invalid) throw new Error("The search for notes failed.");
  // Ids are looked up as the vault is now, so a note that has gone since the preparation is
  // dropped.
  return prepared.sortedIds.flatMap((noteId) => {
    const meta = data.getFile(noteId);
    if (!meta || meta.private) return [];
    const { id, title, type, subdir, filename } = meta;
    return [{ id, title, type, subdir, filename }];
  });
}
