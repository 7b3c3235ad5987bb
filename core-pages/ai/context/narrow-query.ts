import { hasQueryError, parseSearchQuery } from "../../../ui/search/language/parse";
import { quoteQueryValue, serializeQueryAst } from "../../../ui/search/language/write";

/** The query that finds what both find. It keeps the order that `query` asks for. */
export function narrowQuery(filter: string, query: string): string {
  const text = query.trim();
  if (filter === "" || text === "") return filter || text;
  const parsed = parseSearchQuery(text);
  if (hasQueryError(parsed)) return `${filter} (${text})`;
  const narrowed = parsed.expression ? `${filter} AND ${serializeQueryAst(parsed.expression, 1)}` : filter;
  return parsed.sort ? `${narrowed} sort:${parsed.sort}` : narrowed;
}

/** What a search tool asks for, as a query. */
export function buildToolSearchQuery({
  query,
  type,
  tag,
}: {
  readonly query?: unknown;
  readonly type?: string;
  readonly tag?: string;
}): string {
  const filters = [type && `type:${quoteQueryValue(type)}`, tag && `tag:${quoteQueryValue(tag)}`].filter(Boolean);
  const text = query === undefined || query === null ? "" : String(query);
  return narrowQuery(filters.join(" AND "), text);
}
