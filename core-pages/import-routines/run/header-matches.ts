import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { foldedName } from "../../../ui/import/routines/names";

/** A column that a routine needs, and the one of the file that stands for it; empty while there is none. */
export interface HeaderMatch {
  readonly expected: string;
  readonly actual: string;
  /** Found by its name. */
  readonly automatic: boolean;
}

/** Only letter case, blanks and signs may differ: whatever is less alike may be something else. */
const essenceOf = (name: string) => foldedName(name).replace(/[^\p{L}\p{N}]+/gu, "");

export function matchExpectedHeaders(expected: readonly string[], actual: readonly string[]): readonly HeaderMatch[] {
  const pool = [...actual];
  const take = (name: string) => pool.splice(pool.indexOf(name), 1);
  return expected.map((name) => {
    const alike = pool.filter((other) => essenceOf(other) === essenceOf(name));
    const found = pool.includes(name) ? name : alike.length === 1 ? alike[0] : undefined;
    if (found === undefined) return { expected: name, actual: "", automatic: false };
    take(found);
    return { expected: name, actual: found, automatic: true };
  });
}

/** Chooses a column for one that is expected. Whoever had it before has none now. */
export function chooseHeader(
  matches: readonly HeaderMatch[],
  expected: string,
  actual: string,
): readonly HeaderMatch[] {
  return matches.map((match) => {
    if (match.expected === expected) return { expected, actual, automatic: false };
    return match.actual === actual ? { ...match, actual: "", automatic: false } : match;
  });
}

export class HeaderMappingError extends Error {
  readonly code = "header-mapping-conflict";
}

/** The table with the names that the routine knows. */
export function applyHeaderMatches(table: NormalizedTable, matches: readonly HeaderMatch[] | null): NormalizedTable {
  if (!matches?.length || matches.some(({ actual }) => actual === "")) return table;
  const names = new Map(matches.map(({ actual, expected }) => [actual, expected]));
  const headers = table.headers.map((header) => names.get(header) ?? header);
  for (const { expected } of matches) {
    if (headers.filter((header) => foldedName(header) === foldedName(expected)).length > 1) {
      throw new HeaderMappingError(`Two columns would be called “${expected}”.`);
    }
  }
  return { ...table, headers, rows: [headers, ...table.rows.slice(1)] };
}
