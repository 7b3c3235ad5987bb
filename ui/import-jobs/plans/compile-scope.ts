/*
 * Turns the query of an import routine into a test that tells from a note's index record alone
 * whether the note lies in scope. The query is parsed and refused with an ImportScopeError where
 * it is malformed, has errors or needs the words of a note; only then is its expression tree
 * folded into nested closures. All of them share one context, so one date context holds for the
 * whole scope.
 */
import { ImportScopeError } from "../../import/preview/scope-error";
import { hasExactly, isScopeQuery } from "../../import/routines/validate-routine";
import { normalizeSearchDateContext } from "../../search/dates/context";
import { matchesSearchDateOverlap } from "../../search/dates/match";
import { buildDateOverlapPlan } from "../../search/engine/plans";
import { getNoteInlineTags } from "../../search/index/installed";
import { isMetadataOnlyExpression } from "../../search/language/inspect";
import { getCompiledSearchPredicatePlan, hasQueryError, parseSearchQuery } from "../../search/language/parse";
import type { SearchQueryNode } from "../../search/language/query";
import { matchesFilters } from "../../search/matching/match-filters";
import { createLeafTest, type NodeMatchContext } from "../../search/matching/match-node";
import type { CompileImportScope } from "../../vault/data-layer/operations/imports";
import type { NoteMeta } from "../../vault/index/records";

/** Reads the scope of an import. The index alone must be able to tell which notes lie in it. */
export const compileImportScopeQuery: CompileImportScope = (input, given) => {
  if (!hasExactly(input, ["query"]) || !isScopeQuery(input["query"])) {
    throw new ImportScopeError("invalid-input", "The import scope query is invalid.");
  }
  const { query } = input;
  const dateContext = normalizeSearchDateContext(given);
  const parsed = parseSearchQuery(query);
  const expression = parsed.expression ?? parsed.ast;
  const context: NodeMatchContext = {
    matchesFilters,
    dateContext,
    dateOverlapPlan: buildDateOverlapPlan(expression, dateContext, parsed),
    matchesDateOverlap: matchesSearchDateOverlap,
    predicatePlan: getCompiledSearchPredicatePlan(parsed),
    getInlineTags: getNoteInlineTags,
  };
  const { diagnostics } = parsed;
  // Comes before the check for content, so that a query with a mistake in it is reported with that
  // code and its diagnostics, whatever else it asks for.
  if (hasQueryError(parsed)) {
    throw new ImportScopeError("invalid-query", "The import scope query is invalid.", diagnostics);
  }
  // Also catches a query that parsed without error but left neither an expression nor an ast,
  // since there would be nothing to build a test from.
  if (!expression || !isMetadataOnlyExpression(expression)) {
    const message = "An import finds notes by their folders, titles and properties, not by the words in them.";
    throw new ImportScopeError("query-requires-content", message, diagnostics);
  }
  const { now, weekStart, timeZone } = dateContext;
  return {
    query,
    dateContext: Object.freeze({ now: now.toISOString(), weekStart, timeZone }),
    diagnostics,
    matches: createTest(expression, context),
  };
};

function createTest(node: SearchQueryNode, context: NodeMatchContext): (note: NoteMeta) => boolean {
  switch (node.type) {
    case "and":
    case "or": {
      // Children are compiled once here and not again for each note. Without children, "and" would
      // match every note and "or" none.
      const tests = node.children.map((child) => createTest(child, context));
      return node.type === "and"
        ? (note) => tests.every((test) => test(note))
        : (note) => tests.some((test) => test(note));
    }
    case "not": {
      const test = createTest(node.child, context);
      return (note) => !test(note);
    }
    default:
      return createLeafTest(node, context);
  }
}
