/*
 * Works out which properties the arrangement and the derived columns of a result hang on, so that
 * a live query can tell which changes matter to it. One function gathers the names behind filters,
 * sorting, grouping and totals, and follows formulas down to what they read. The other sorts what
 * lookups and rollups read into sets by the part each key plays. Neither looks at rows.
 */
import { asPlainObject } from "../../../shared/json/values";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import { ownValue } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { SearchOptions } from "../engine/options";
import { formulaDependencies } from "../formulas/compile";
import { collectDependencyKeys, keysOfField } from "../language/dependencies";
import { getCompiledSearchPredicatePlan, parseSearchQuery } from "../language/parse";
import type { SearchSort } from "../language/query";
import { derivedColumnId } from "../relations/columns";
import { normaliseResolvedSpec } from "../relations/normalise";
import type { DerivedDependencies } from "./row-changes";

/** How rows are picked, ordered and gathered, beyond the query that found them. */
export interface Arrangement
  extends Pick<SearchOptions, "presentationFilters" | "presentationSortRules" | "totals" | "derivedColumns"> {
  readonly sort?: SearchSort | null;
  readonly groupBy?: string | null;
}

/** The names, in lower case, of what a note must change for rows to be arranged anew. */
export function arrangementKeys(
  { presentationFilters = [], presentationSortRules = [], totals = {}, sort, groupBy }: Arrangement,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): ReadonlySet<string> {
  const properties = [
    ...presentationFilters,
    ...presentationSortRules,
    ...Object.values(totals).map(asPlainObject),
  ].map(({ property }) => property);
  const keys = new Set<string>();
  const visit = (property: unknown) => {
    // Totals may hold anything, hence the check of the type. Derived columns are no properties of
    // a note; what lookups and rollups read is gathered by `derivedDependencies`.
    if (typeof property !== "string" || property === "" || derivedColumnId(property) !== null) return;
    for (const key of keysOfArrangedField(property)) {
      const name = key.toLowerCase();
      // Besides saving work, this ends circles: where formula a reads b and b reads a, the second
      // visit to a stops here. The name must therefore be added before its inputs are visited.
      if (keys.has(name)) continue;
      keys.add(name);
      // Looked up by the key as it is spelled; only the gathered names are in lower case.
      const definition = ownValue(defs, key);
      if (isFormulaProperty(definition)) for (const input of formulaDependencies(definition.expression)) visit(input);
    }
  };
  for (const property of properties) visit(property);
  visit(groupBy);
  // The sort called "modified" reads the field "updated".
  visit(sort === "modified" ? "updated" : sort);
  return keys;
}

/**
 * Some fields are made of several others. Ordering by "duration" has to follow `type`, `start`,
 * `end` and `allDay`, as a change to any of these can move a row.
 */
function keysOfArrangedField(property: string): readonly string[] {
  switch (property) {
    case "occurs":
    case "duration":
      return ["type", "start", "end", "allDay"];
    case "repeat":
      return ["repeat", "isRecurring", "repeatFrequency"];
    default:
      return keysOfField(property);
  }
}

/** What lookups and rollups hang on, given ready to evaluate. Null without any. */
export function derivedDependencies(
  specs: Readonly<Record<string, unknown>> | null | undefined,
  { dependencyIds = new Set(), orderSensitive = false }: Partial<DerivedDependencies> = {},
): DerivedDependencies | null {
  // Specs that can't be normalised drop out here. If none is left, the answer is null, as without
  // specs.
  const resolved = Object.values(specs ?? {}).flatMap((spec) => normaliseResolvedSpec(spec) ?? []);
  if (resolved.length === 0) return null;
  const [hopKeys, pathKeys] = [new Set<string>(), new Set<string>()];
  const [rollupProperties, gatheredKeys] = [new Set<string>(), new Set<string>()];
  for (const spec of resolved) {
    if (spec.kind === "lookup") {
      // A path such as ["project", "owner"] puts "project" into `hopKeys` and both keys into
      // `pathKeys`.
      if (spec.path[0] !== undefined) hopKeys.add(spec.path[0]);
      for (const key of spec.path) pathKeys.add(key);
    } else {
      rollupProperties.add(spec.via.property);
      if (spec.field) pathKeys.add(spec.field.key);
      if (spec.field) gatheredKeys.add(spec.field.key);
      if (spec.filter) {
        // The filter of a rollup is a search query of its own. What it reads decides which notes
        // are gathered, so its keys join the gathered field's.
        const parsed = parseSearchQuery(spec.filter);
        const { keys } = collectDependencyKeys(parsed.expression, getCompiledSearchPredicatePlan(parsed));
        for (const key of keys) gatheredKeys.add(key);
      }
    }
  }
  return { dependencyIds, hopKeys, pathKeys, rollupProperties, gatheredKeys, orderSensitive };
}
