import { isPlainObject, readNumber } from "../../../shared/json/values";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { SearchReply } from "../engine/options";
import { hasQueryError, parseSearchQuery } from "../language/parse";
import type { ParsedSearchQuery, QueryDiagnostic } from "../language/query";
import type { SearchFailure, SearchResult, SearchResultRow } from "../result";

const NO_ANSWER = "Search query could not be evaluated.";
const DEFAULT_ERROR_CODE = "search-error";

/** A query's text as live and paged searches compare and run it. */
export function normalizeQueryText(query: unknown): string {
  return typeof query === "string" ? query.trim() : "";
}

/** Brings anything like a result into the one shape. */
export function normalizeSearchResult<Row = SearchResultRow>(
  record: Partial<SearchResult<Row>> | null | undefined,
): SearchResult<Row> {
  const { rows, total, parsed, diagnostics, error, dateContext, cursor, totals, pagination, generation } = record ?? {};
  const list = Array.isArray(rows) ? (rows as readonly Row[]) : [];
  const source = safeGeneration(generation);
  return {
    rows: list,
    total: typeof total === "number" && Number.isFinite(total) ? total : list.length,
    parsed: parsed ?? null,
    diagnostics: listOr(diagnostics) ?? listOr(parsed?.diagnostics) ?? [],
    error: error ?? null,
    dateContext: dateContext ?? null,
    cursor: typeof cursor === "string" ? cursor : null,
    ...(isPlainObject(totals) && { totals }),
    ...(isPlainObject(pagination) && { pagination: { ...pagination } }),
    ...(source !== null && { generation: source }),
  } as SearchResult<Row>;
}

/** The result of a query with an error, which nobody need run. Null for any other. */
function refusedResult(
  parsed: ParsedSearchQuery,
  dateContext: SearchDateContext | null = null,
): SearchResult<never> | null {
  if (!hasQueryError(parsed)) return null;
  const { diagnostics } = parsed;
  const message = diagnostics.find(({ severity }) => severity === "error")?.message ?? NO_ANSWER;
  const error = { code: "invalid-query", message, diagnostics };
  return normalizeSearchResult<never>({ rows: [], total: 0, parsed, diagnostics, error, dateContext });
}

export interface NormalizedReply<Row> {
  readonly results: readonly Row[];
  /** Not a number when the answer tells none. */
  readonly total: number;
  readonly parsed: ParsedSearchQuery | null;
  readonly diagnostics: readonly QueryDiagnostic[];
  readonly error: SearchFailure | null;
  readonly generation: number | null;
  readonly totals: SearchResult["totals"] | null;
}

/** Reads the answer of a search function, which may be a plain list. */
export function normalizeSearchReply<Row>(
  reply: readonly Row[] | (Omit<Partial<SearchReply>, "results"> & { readonly results?: readonly Row[] }),
): NormalizedReply<Row> {
  if (Array.isArray(reply)) {
    const results: readonly Row[] = reply;
    const nothing = { parsed: null, diagnostics: [], error: null, generation: null, totals: null };
    return { results, total: results.length, ...nothing };
  }
  const { results, total, parsed, error, generation, totals } = reply as Exclude<typeof reply, readonly Row[]>;
  return {
    results: listOr(results) ?? [],
    total: total === undefined || total === null ? Number.NaN : readNumber(total),
    parsed: parsed ?? null,
    diagnostics: listOr(error?.diagnostics) ?? listOr(parsed?.diagnostics) ?? [],
    error: error ?? null,
    generation: safeGeneration(generation),
    totals: isPlainObject(totals) ? (totals as SearchResult["totals"]) : null,
  };
}

export interface ShownDiagnostic extends Partial<QueryDiagnostic> {
  readonly code: string;
  readonly message: string;
  readonly severity: "error" | "warning";
}

/** The one thing to tell about a result, or null. */
export function resultDiagnostic(result: Partial<SearchResult<unknown>> | null | undefined): ShownDiagnostic | null {
  if (!result) return null;
  const diagnostics = listOr(result.diagnostics) ?? [];
  const { error } = result;
  const first = diagnostics.find(({ severity }) => severity === "error") ?? diagnostics[0];
  if (first) {
    return {
      code: first.code || error?.code || "search-diagnostic",
      message: first.message || NO_ANSWER,
      severity: first.severity || (error ? "error" : "warning"),
      start: first.start,
      end: first.end,
    };
  }
  if (!error) return null;
  return { code: error.code || DEFAULT_ERROR_CODE, message: error.message || NO_ANSWER, severity: "error" };
}

/** Parsed, with the result that stands for a run when the query may not run. */
export function checkQuery(query: unknown) {
  const text = normalizeQueryText(query);
  const parsed = parseSearchQuery(text);
  return { text, parsed, refused: refusedResult(parsed) };
}

function listOr<T>(value: readonly T[] | null | undefined): readonly T[] | null {
  return Array.isArray(value) ? value : null;
}

function safeGeneration(value: unknown): number | null {
  const number = value === undefined || value === null ? Number.NaN : readNumber(value);
  return Number.isSafeInteger(number) && number >= 0 ? number : null;
}
