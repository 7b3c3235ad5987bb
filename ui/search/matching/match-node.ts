import { calendarDayNumber, dayKeyInZone, dayKeyOf } from "../../../shared/day-keys";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { matchesSearchDateOverlap } from "../dates/match";
import type { SearchDateRange } from "../dates/operand";
import type { SearchPredicatePlan } from "../language/parse";
import { projectLeafIntoFilters } from "../language/projection";
import type { DateOverlapNode, LegacyFilter, LegacyQuery, PredicateNode, SearchQueryNode } from "../language/query";
import type { SearchRecord } from "../result";
import { createFormulaRowView } from "./formula-row";
import type { MatchOptions, matchesFilters } from "./match-filters";

/** What one run of a query hands to the matching of its leaves. */
export interface NodeMatchContext extends Pick<MatchOptions, "getInlineTags"> {
  readonly matchesFilters: typeof matchesFilters;
  readonly dateContext: SearchDateContext;
  /** The days of each `occurs:` in the query. */
  readonly dateOverlapPlan: ReadonlyMap<DateOverlapNode, SearchDateRange>;
  readonly matchesDateOverlap: typeof matchesSearchDateOverlap;
  readonly predicatePlan: SearchPredicatePlan;
}

/** Whether a row satisfies a leaf, by its metadata alone. Text and links are the engine's, and never match here. */
export function evaluateQueryNode(leaf: SearchQueryNode, row: SearchRecord, context: NodeMatchContext): boolean {
  return createLeafTest(leaf, context)(row);
}

/** The same for many rows: what doesn't depend on the row is looked up once. */
export function createLeafTest(leaf: SearchQueryNode, context: NodeMatchContext): (row: SearchRecord) => boolean {
  if (leaf.type === "predicate") return createPredicateTest(leaf, context);
  if (leaf.type === "date-overlap") {
    const range = context.dateOverlapPlan.get(leaf);
    return (row) => range !== undefined && context.matchesDateOverlap(row, range);
  }
  const query = leafAsLegacyQuery(leaf);
  return (row) => query !== null && context.matchesFilters(row, query, context);
}

/** Only `true` itself matches. A condition that fails on a row, as on a missing value, doesn't. */
function createPredicateTest(
  { expression }: PredicateNode,
  { predicatePlan, dateContext }: Pick<NodeMatchContext, "predicatePlan" | "dateContext">,
): (row: SearchRecord) => boolean {
  const formula = predicatePlan.get(expression);
  if (!formula?.ok) return () => false;
  const options = { today: dateContext.now, strictComparisons: true };
  let view: ReturnType<typeof createFormulaRowView> | null = null;
  return (row) => {
    if (view) view.row = row;
    else view = createFormulaRowView(row);
    return formula.holds(view, options);
  };
}

/** A leaf as a query of its own, or null when metadata can't decide it. */
export function leafAsLegacyQuery(leaf: SearchQueryNode): LegacyQuery | null {
  const known = leafQueries.get(leaf);
  if (known !== undefined) return known;
  const filters: LegacyFilter[] = [];
  const has: string[] = [];
  const isProjected = projectLeafIntoFilters(leaf, false, filters, has, []);
  const query: LegacyQuery | null = isProjected ? { filters, has, notHas: [], execution: { mode: "legacy" } } : null;
  leafQueries.set(leaf, query);
  return query;
}

// Every row of the vault asks about the same leaf.
const leafQueries = new WeakMap<SearchQueryNode, LegacyQuery | null>();

/** The current day where the search looks for it. */
export function searchTodayDate({ now, timeZone }: SearchDateContext): string {
  try {
    return dayKeyInZone(now, timeZone);
  } catch {
    return dayKeyOf(calendarDayNumber(now));
  }
}
