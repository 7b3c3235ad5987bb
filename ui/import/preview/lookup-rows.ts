/*
 * Gathers the pages of one identity lookup into a map by identity key. Each page is checked as a
 * whole, then row by row, before its cursor is followed to the next one; the first failure throws,
 * so the caller gets either a row for every expected key or nothing.
 */
import { canonicalJson } from "../../../shared/json/canonical-json";
import { scalarKey } from "../tables/values";
import type {
  ImportDateContext,
  ImportIdentityLookupRow,
  ImportIdentityLookupSession,
  ImportLookupClassification,
} from "./contracts";
import { ImportPlannerError } from "./planner-error";

export interface LookupRows {
  readonly rows: ReadonlyMap<string, ImportIdentityLookupRow>;
  readonly dateContext: ImportDateContext;
}

/**
 * All pages of a lookup, by what identifies the rows. The answers decide what is written, so one that contradicts
 * itself, or was given for another moment than `known`, ends the planning.
 */
export async function collectLookupRows(
  session: Pick<ImportIdentityLookupSession<unknown>, "firstPage" | "loadAfter">,
  expectedKeys: ReadonlySet<string>,
  pageSize: number,
  known: ImportDateContext | null,
  signal: AbortSignal | undefined,
): Promise<LookupRows> {
  const rows = new Map<string, ImportIdentityLookupRow>();
  const cursors = new Set<string>();
  let dateContext = known;
  let page = session.firstPage;
  for (let pages = 1; ; pages += 1) {
    // The page limit ends the loop even if empty pages keep bringing new cursors: 3 keys allow 4
    // pages, and no keys still allow the one that tells the date context.
    const isSound = pages <= expectedKeys.size + 1 && page.total === expectedKeys.size && page.rows.length <= pageSize;
    if (!isSound) throw new ImportPlannerError("identity-lookup-invalid");
    if (dateContext && canonicalJson(dateContext) !== canonicalJson(page.dateContext)) {
      throw new ImportPlannerError("identity-date-context-changed");
    }
    dateContext = page.dateContext;
    for (const row of page.rows) {
      if (!expectedKeys.has(row.identityKey) || rows.has(row.identityKey) || !isConsistent(row)) {
        throw new ImportPlannerError("identity-lookup-invalid");
      }
      rows.set(row.identityKey, row);
    }
    const { cursor } = page;
    if (cursor === null) break;
    if (cursors.has(cursor)) throw new ImportPlannerError("identity-lookup-cursor-loop");
    cursors.add(cursor);
    page = await session.loadAfter(cursor, signal);
  }
  // Rows with unexpected or repeated keys were refused above, so equal sizes mean that no key is
  // missing.
  if (rows.size < expectedKeys.size) throw new ImportPlannerError("identity-lookup-incomplete");
  return { rows, dateContext };
}

/**
 * The scopes of the matches, joined by commas, that each classification demands. The empty text
 * means no match; null accepts any scopes, provided there are two.
 */
const SCOPES: Readonly<Record<ImportLookupClassification, string | null>> = {
  "unique-in-scope": "in-scope",
  "out-of-scope-conflict": "out-of-scope",
  "no-admitted-match": "",
  "duplicate-admitted-match": null,
};

function isConsistent({ identityKey, value, classification, matches }: ImportIdentityLookupRow): boolean {
  if (identityKey !== scalarKey(value) || !Object.hasOwn(SCOPES, classification)) return false;
  const scopes = SCOPES[classification];
  return scopes === null ? matches.length === 2 : matches.map(({ scope }) => scope).join() === scopes;
}
