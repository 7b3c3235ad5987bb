import { isBuiltInField } from "../search/language/field-words";
import { hasQueryError, parseSearchQuery } from "../search/language/parse";
import type { ParsedSearchQuery, SearchQueryNode } from "../search/language/query";
import { fieldText, quoteQueryValue, serializeQueryAst } from "../search/language/write";

// The text that a view searches for is put together from three: the configuration's query, the view's own
// expression, and the words of the quick search.

export interface ExpressionCheck {
  readonly valid: boolean;
  /** What to tell the person; empty when the expression is fine. */
  readonly error: string;
  readonly parsed: ParsedSearchQuery;
}

/** An expression narrows a query. It may be empty, but can't sort. */
export function validateSearchExpression(text: string): ExpressionCheck {
  const parsed = parseSearchQuery(text.trim());
  const refuse = (error: string): ExpressionCheck => ({ valid: false, error, parsed });
  if (text.trim() === "") return { valid: true, error: "", parsed };
  const problem = parsed.diagnostics.find(({ severity }) => severity === "error");
  if (problem) return refuse(problem.message);
  if (parsed.sort) return refuse("Search expressions cannot contain sort:. Use the Sort control instead.");
  return parsed.expression ? { valid: true, error: "", parsed } : refuse("Enter a search expression.");
}

/** The query that finds what both do. The order of the first one stays. */
export function combineQueryWithExpression(base: string | null | undefined, expression: string): string {
  const [first, second] = [base ?? "", expression.trim()];
  if (second === "") return first;
  const parsed = parseSearchQuery(first.trim());
  const check = validateSearchExpression(second);
  // What can't be read is left as it is written, and the search says what is wrong with it.
  if (hasQueryError(parsed) || !check.valid)
    return first.trim() === "" ? `(${second})` : `(${first.trim()}) AND (${second})`;
  const children = [parsed.expression, check.parsed.expression].flatMap((node): SearchQueryNode[] =>
    node ? [node] : [],
  );
  const text = serializeQueryAst(children.length === 1 ? children[0] : { type: "and", children });
  return parsed.sort ? `${text} sort:${parsed.sort}` : text;
}

/** Finds each word in titles, tags, texts and the given properties. */
export function buildQuickSearchQuery(
  text: string,
  { propertyKeys = [] }: { readonly propertyKeys?: readonly string[] } = {},
): string {
  const keys = [...new Set(propertyKeys)].filter(isFieldName);
  return text
    .split(/\s+/)
    .filter((word) => word !== "")
    .map((word) => {
      const value = quoteQueryValue(word);
      const plain = serializeQueryAst({ type: "text", value: word } as SearchQueryNode);
      return `(${[plain, ...["title", "tag", ...keys.map(fieldText)].map((key) => `${key}:~${value}`)].join(" OR ")})`;
    })
    .join(" AND ");
}

/** Whether a query can name a property. */
function isFieldName(key: string): boolean {
  if (isBuiltInField(key)) return false;
  const node = parseSearchQuery(`${fieldText(key)}:~x`).expression;
  return node?.type === "metadata" && node.sourceField === key;
}
