import { compileFormula } from "../formulas/compile";
import type { CompiledFormula } from "../formulas/formula";
import { SearchQueryParser } from "./parser";
import { projectLegacyQuery } from "./projection";
import type { ParsedSearchQuery, QueryDiagnostic, SearchQueryNode } from "./query";
import { extractSortDirective, queryError, tokenizeSearchQuery } from "./tokenize";
import { walkQueryNodes } from "./walk";

/** The compiled conditions of a query, by their texts. */
export type SearchPredicatePlan = ReadonlyMap<string, CompiledFormula>;

/** Takes a query apart. What can't be understood becomes a diagnostic with its place in the text. */
export function parseSearchQuery(text: unknown): ParsedSearchQuery {
  const raw = text === undefined || text === null ? "" : String(text);
  const diagnostics: QueryDiagnostic[] = [];
  const { tokens, sort } = extractSortDirective(tokenizeSearchQuery(raw, diagnostics), diagnostics);
  const root = new SearchQueryParser(tokens, diagnostics).parse();
  const plan = compileWherePredicates(root, diagnostics);
  const { info, ...projection } = projectLegacyQuery(root);
  const parsed: ParsedSearchQuery = {
    raw,
    expression: root,
    ast: root,
    sort,
    diagnostics,
    ...projection,
    legacyProjection: info,
    execution: { mode: info.mode === "lossless" ? "legacy" : "ast-required" },
  };
  refuseIfFaulty(parsed);
  plans.set(parsed, plan);
  return parsed;
}

export function hasQueryError({ diagnostics }: { readonly diagnostics?: readonly QueryDiagnostic[] }): boolean {
  return diagnostics?.some(({ severity }) => severity === "error") ?? false;
}

/** Goes with the query it belongs to. */
const plans = new WeakMap<object, SearchPredicatePlan>();

/**
 * The compiled conditions of a query. One that was put together or changed elsewhere is checked on the way, and
 * marked invalid when a condition doesn't compile.
 */
export function getCompiledSearchPredicatePlan(parsed: ParsedSearchQuery | null | undefined): SearchPredicatePlan {
  if (typeof parsed !== "object" || parsed === null) return new Map();
  const known = plans.get(parsed);
  if (known) return known;
  const plan = compileWherePredicates(parsed.expression ?? parsed.ast, parsed.diagnostics);
  plans.set(parsed, plan);
  refuseIfFaulty(parsed);
  return plan;
}

function refuseIfFaulty(parsed: ParsedSearchQuery): void {
  if (!hasQueryError(parsed)) return;
  parsed.legacyProjection = { compatible: false, mode: "invalid", reason: "parse-diagnostics" };
  parsed.execution = { mode: "invalid" };
}

/** Compiles each distinct condition once, and reports a faulty one wherever it stands. */
export function compileWherePredicates(
  root: SearchQueryNode | null | undefined,
  diagnostics: QueryDiagnostic[] = [],
): SearchPredicatePlan {
  const plan = new Map<string, CompiledFormula>();
  walkQueryNodes(root, (node) => {
    // The others have been reported for their form.
    if (node.type !== "predicate" || !node.quoted || !node.closed) return;
    const formula = plan.get(node.expression) ?? compileFormula(node.expression);
    plan.set(node.expression, formula);
    if (formula.ok) return;
    const message = `Invalid where expression: ${formula.error}`;
    diagnostics.push(queryError("invalid-where-expression", message, node.expressionRange));
  });
  return plan;
}
