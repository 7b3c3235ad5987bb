/*
 * Turns a query and its options into a finished result for the whole vault: it parses, plans,
 * builds the universe, evaluates, orders, and then applies what a view adds. The vault can change
 * during any await, so the scope is checked again between the steps. The source generation read at
 * the start is compared at the end, and a difference starts the search over once. Evaluation reads
 * the plans from the state, so they have to be built before it.
 */
import { sortInSlices } from "../../../shared/sliced-sort";
import { Slices } from "../../../shared/slices";
import { assertWorkspaceScopeCurrent, type HeldVault } from "../../vault/data-layer/workspace-scope";
import { normalizeSearchDateContext } from "../dates/context";
import { matchesSearchDateOverlap } from "../dates/match";
import type { FilterRow, RowDerivedAccess } from "../filters/rows";
import type { KeyedRow } from "../filters/sort";
import { searchError } from "../index/errors";
import { searchIndex } from "../index/installed";
import { collectPositiveTagsAndMentions, namesOnlySearchExpression } from "../language/inspect";
import { getCompiledSearchPredicatePlan, parseSearchQuery } from "../language/parse";
import type { ParsedSearchQuery, SearchQueryNode } from "../language/query";
import { type DerivedColumnPlan, prepareDerivedAccess } from "../matching/derived-columns";
import type { FieldSource } from "../matching/fields";
import { matchesFilters } from "../matching/match-filters";
import { collectTotalsSpecs, computeSearchTotals } from "../matching/totals";
import type { SearchTotal } from "../result";
import { derivedValues, fillDerivedValues, loadRelations, planDerivedColumns } from "./derived";
import { evaluateSearchNode, keepsOrder } from "./evaluate";
import type { SearchOptions } from "./options";
import { orderMatches } from "./order";
import { buildDateOverlapPlan, buildLinkPlan } from "./plans";
import { buildAllRows } from "./rows";
import { warnOfShownForms } from "./shown-forms";
import type { Evaluation, FoundText, SearchEvaluationState } from "./state";
import { buildSearchUniverse } from "./universe";

/** A query that has been worked out for the whole vault. Pages are cut from it. */
export interface PreparedSearch {
  readonly workspaceScope: HeldVault;
  readonly parsed: ParsedSearchQuery;
  /** What was evaluated in fact. */
  readonly expression: SearchQueryNode | null;
  /** Null when nothing was: the query is invalid, or was called off. */
  readonly state: SearchEvaluationState | null;
  /** Everything found, in order. */
  readonly sortedIds: readonly string[];
  readonly textMatches: ReadonlyMap<string, FoundText>;
  readonly tags: readonly string[];
  readonly mentions: readonly string[];
  /**
   * Stays false for a search that was called off before it ran; there only the null state shows
   * that nothing was evaluated.
   */
  readonly invalid: boolean;
  readonly derived: DerivedColumnPlan | null;
  /**
   * Null when no totals were asked for.
   */
  readonly totals: Readonly<Record<string, SearchTotal>> | null;
  /** The state of the vault that all of this belongs to. */
  readonly generation: number;
}

/** Runs a query over the whole vault. A change of the vault meanwhile makes it start once more. */
export async function prepareSearch(
  query: string,
  options: SearchOptions,
  scope: HeldVault,
  attempt = 0,
): Promise<PreparedSearch> {
  assertWorkspaceScopeCurrent(scope);
  const data = scope.dataLayer;
  const { signal, contextNoteId } = options;
  // Read before anything else is taken from the vault, so that a change during any later step
  // shows in the comparison at the end.
  const generation = data?.getSourceGeneration() ?? 0;
  const dateContext = normalizeSearchDateContext(options.dateContext);
  const parsed = parseSearchQuery(query);
  const root = parsed.expression ?? parsed.ast;
  const expression = options.textScope === "names" ? namesOnlySearchExpression(root) : root;
  // Reads the parsed query at the time of the call, so a query that only the plans made invalid is
  // reported as such.
  const unanswered = (): PreparedSearch => ({
    workspaceScope: scope,
    parsed,
    expression,
    state: null,
    sortedIds: [],
    textMatches: new Map(),
    tags: [],
    mentions: [],
    invalid: isInvalid(parsed),
    derived: null,
    totals: null,
    generation,
  });
  // A signal that is already aborted here gives an empty answer. One that aborts later makes
  // evaluateSearchNode throw instead.
  if (!data || isInvalid(parsed) || signal?.aborted) return unanswered();

  const predicatePlan = getCompiledSearchPredicatePlan(parsed);
  const dateOverlapPlan = buildDateOverlapPlan(expression, dateContext, parsed);
  const linkPlan = await buildLinkPlan(expression, parsed, contextNoteId, data);
  assertWorkspaceScopeCurrent(scope);
  // Checked a second time because both plans can turn the query invalid, through a range without
  // days or a missing context note.
  if (isInvalid(parsed)) return unanswered();

  const includePrivate = options.includePrivate === true;
  const universe = await buildSearchUniverse(data, {
    includeBare: options.includeBare !== false,
    includeAssets: options.includeAssets !== false,
    includePrivateAssets: options.includePrivateAssets !== false,
    includePrivate,
  });
  assertWorkspaceScopeCurrent(scope);
  const index = options.index ?? searchIndex;
  // An index without an owner may still tell inline tags, but it isn't asked for texts: the state
  // takes it only if its owner is this very data layer. An index that belongs to other data is
  // used for neither.
  const isOwnIndex = index.owner === null || index.owner === data;
  const state: SearchEvaluationState = {
    universe,
    data,
    match: {
      matchesFilters: includePrivate
        ? (row, ...rest) => matchesFilters(row.private ? { ...row, private: false } : row, ...rest)
        : matchesFilters,
      dateContext,
      dateOverlapPlan,
      matchesDateOverlap: matchesSearchDateOverlap,
      predicatePlan,
      getInlineTags: (id) => (isOwnIndex ? index.getInlineTags(id) : undefined),
    },
    linkPlan,
    index: index.owner === data ? index : null,
    includePrivate,
    ...(signal && { signal }),
    contentCache: new Map(),
  };
  const found: Evaluation = expression
    ? await evaluateSearchNode(expression, universe.ids, state)
    : { ids: universe.ids, textMatches: new Map() };
  // Only an empty result is looked into for warnings. This has to come before the cache is
  // cleared, as it gets the same state and could otherwise find no text that was already read.
  if (expression && found.ids.size === 0) {
    parsed.diagnostics.push(...(await warnOfShownForms(expression, parsed.raw, state)));
  }
  // Whole texts aren't kept with the result.
  state.contentCache.clear();
  assertWorkspaceScopeCurrent(scope);
  // Without a sort, a query that only leaves candidates out keeps the order of the universe. Text
  // parts and "or" groups need orderMatches, for their ranks or because their ids come mixed.
  const isOrdered = !parsed.sort && (!expression || keepsOrder(expression));
  const ordered = isOrdered
    ? [...found.ids]
    : await orderMatches(found.ids, found.textMatches, universe, parsed.sort, signal);
  const presented = await present(ordered, state, options, generation);
  assertWorkspaceScopeCurrent(scope);
  // The first change starts one more attempt with attempt 1. If the vault changes during that one
  // too, the search fails rather than going round without end.
  if (generation !== data.getSourceGeneration()) {
    if (attempt > 0) throw searchError("search-source-changed");
    return prepareSearch(query, options, scope, attempt + 1);
  }
  // The search is kept for its further pages, and a signal knows the page that has stopped it.
  const { signal: _, ...kept } = state;
  return {
    workspaceScope: scope,
    parsed,
    expression,
    state: kept,
    textMatches: found.textMatches,
    ...collectPositiveTagsAndMentions(expression),
    invalid: false,
    generation,
    ...presented,
  };
}

function isInvalid(parsed: ParsedSearchQuery): boolean {
  return parsed.execution.mode === "invalid";
}

/** Applies the filters and sorts of a view, and works out its columns and totals. */
async function present(
  ordered: readonly string[],
  { universe, data, match: { dateContext }, signal }: SearchEvaluationState,
  { derivedColumns, presentationFilters, presentationSortRules, totals }: SearchOptions,
  generation: number,
): Promise<Pick<PreparedSearch, "sortedIds" | "derived" | "totals">> {
  // Anything that isn't an array counts as no rules.
  const filters = Array.isArray(presentationFilters) ? presentationFilters : [];
  const sorts = Array.isArray(presentationSortRules) ? presentationSortRules : [];
  // The relations are loaded only when derived columns or totals are asked for, so a plain search
  // doesn't wait for them.
  const relations = derivedColumns || totals ? await loadRelations() : null;
  const plan =
    derivedColumns && relations ? planDerivedColumns(derivedColumns, relations, data, dateContext, signal) : null;
  const totalSpecs = totals && relations ? collectTotalsSpecs(totals, relations) : null;
  // With nothing to filter, sort or add up, no rows are built at all and the ids pass through as
  // they came. Totals are then an empty object if they were asked for, and null if not.
  if (filters.length === 0 && sorts.length === 0 && !totalSpecs?.size) {
    return { sortedIds: ordered, derived: plan, totals: totalSpecs && {} };
  }
  // Derived values and totals work on whole rows, so these are built for everything found.
  // Otherwise rows are built part by part below and can be let go after each part.
  const needsAll = Boolean(derivedColumns || totalSpecs?.size);
  const all = needsAll ? await buildAllRows(ordered, universe.recordsById, signal) : null;
  let access: RowDerivedAccess | null = null;
  if (all && derivedColumns && relations) {
    const rules = [...filters, ...sorts, ...(totalSpecs?.values() ?? [])];
    const use = { owner: data, generation, store: derivedValues };
    // The values are filled in before the access is made, and both get the same store through use.
    // The rules are passed along so that filters, sorts and totals are all taken into account.
    await fillDerivedValues(all as readonly FieldSource[], plan, rules, use);
    access = prepareDerivedAccess(all as readonly FieldSource[], plan, relations, rules, use);
  }
  const { applyFilters, createRowSorting } = await import("../filters/search-filters");
  const { keyed, compare } = createRowSorting(sorts, access);
  let found: KeyedRow<FilterRow>[] = [];
  const slices = new Slices();
  // 600 ids go through as 0 to 249, 250 to 499 and 500 to 599; slice stops at the end by itself.
  for (let from = 0; from < ordered.length; from += ROWS_AT_ONCE) {
    const to = from + ROWS_AT_ONCE;
    const part = all?.slice(from, to) ?? (await buildAllRows(ordered.slice(from, to), universe.recordsById, signal));
    for (const row of filters.length > 0 ? applyFilters(part, filters, dateContext, undefined, access) : part) {
      // The rows of a large vault fill the memory, and to clear it holds up the window: their keys are enough.
      found.push({ row: all ? row : { id: row.id }, keys: keyed(row).keys });
    }
    // Rests come only between parts, and the signal is looked at after each rest.
    if (!slices.due()) continue;
    await slices.rest();
    signal?.throwIfAborted();
  }
  // Sorting comes after the filters, so only rows that are left are compared. The keys were read
  // in the loop, which is why bare ids are enough here.
  if (sorts.length > 0) found = await sortInSlices(found, compare, signal);
  // Totals cover just the rows that passed the filters, not all matches of the query. If there is
  // any total to work out, needsAll was true and these are whole rows.
  const rows = found.map(({ row }) => row);
  return {
    sortedIds: rows.map(({ id }) => id),
    derived: plan,
    totals:
      totalSpecs && relations
        ? await computeSearchTotals(rows as readonly FieldSource[], totalSpecs, relations, access as never)
        : null,
  };
}

/**
 * Rows handled between two looks at the clock. It is read only when present runs, after the module
 * has loaded, so it may stand below its use.
 */
const ROWS_AT_ONCE = 250;
