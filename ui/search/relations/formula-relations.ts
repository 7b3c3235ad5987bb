import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import type { DerivedValueResolver } from "../../note/properties/field-context";
import { ownValue } from "../../note/properties/plain-data";
import type { DerivedResult, DerivedResults, DerivedValueSource } from "../../note/properties/relation-engine";
import { getDerivedValueSource } from "../../note/properties/services";
import { compiledProperty, findCalculatedPropertyCycle } from "../formulas/calculated";
import { compileFormula } from "../formulas/compile";
import { resolveDerivedSpec } from "./resolve";
import type { RelationSpec } from "./spec";

/** Under which a row carries the value of a relation that a formula uses. */
export function formulaRelationKey(relation: unknown): string {
  return `calc:${JSON.stringify(relation)}`;
}

/** The relations of a calculated property and of all that it is worked out from, by their keys. */
export function collectFormulaRelations(
  definition: PropertyDefinition | null | undefined,
  defs: PropertyDefinitions,
): Map<string, RelationSpec> {
  const relations = new Map<string, RelationSpec>();
  const visited = new Set<string>();
  const open = isFormulaProperty(definition) ? [definition] : [];
  for (let next = open.pop(); next; next = open.pop()) {
    const formula = compiledProperty(next.expression);
    for (const relation of formula.relations) relations.set(formulaRelationKey(relation), relation);
    for (const name of formula.dependencies) {
      const other = ownValue(defs, name);
      if (!isFormulaProperty(other) || visited.has(name)) continue;
      visited.add(name);
      open.push(other);
    }
  }
  return relations;
}

export interface DerivedResolverContext {
  readonly defs: PropertyDefinitions;
  readonly data?: DerivedValueSource | null;
  /** A search result may carry the values already. */
  readonly row?: { readonly derived?: Readonly<Record<string, DerivedResult>> } | null;
}

/**
 * Answers the lookups and rollups of one note's formulas. While `pending` is true an answer wasn't ready, and
 * what was worked out with it isn't the note's value.
 */
export function createDerivedValueResolver(
  noteId: unknown,
  { defs, row, data = getDerivedValueSource() }: DerivedResolverContext,
): DerivedValueResolver | undefined {
  if (typeof noteId !== "string" || noteId === "") return undefined;
  const known = new Map<string, unknown>();
  const resolver = Object.assign(
    (relation: unknown): unknown => {
      const key = formulaRelationKey(relation);
      if (known.has(key)) return known.get(key);
      const carried = ownValue(row?.derived, key);
      if (!carried && !data?.evaluateDerived) return null;
      const value = carried ? answerOf(carried) : ask(relation);
      known.set(key, value);
      return value;
    },
    { pending: false },
  );
  const ask = (relation: unknown): unknown => {
    const resolved = resolveDerivedSpec(relation, defs);
    if (!resolved) return null;
    try {
      const results = data?.evaluateDerived?.(noteId, { related: resolved });
      if (!results) resolver.pending = true;
      return answerOf(results ? relatedIn(results) : undefined);
    } catch {
      return null;
    }
  };
  return resolver;
}

function relatedIn(results: DerivedResults): DerivedResult | undefined {
  return results instanceof Map
    ? results.get("related")
    : (results as Readonly<Record<string, DerivedResult>>)["related"];
}

function answerOf(result: DerivedResult | undefined): unknown {
  return result?.status === "ok" ? (result.value ?? null) : null;
}

/** What is wrong with a calculated property, as a sentence, or null. */
export function validateCalculatedProperty(
  key: string | null | undefined,
  expression: unknown,
  defs: PropertyDefinitions,
): string | null {
  const formula = compileFormula(expression, { mode: "property" });
  if (!formula.ok) return formula.error || "Invalid expression.";
  const cycle = findCalculatedPropertyCycle(key, expression, defs);
  if (cycle) return `Calculated properties cannot depend on themselves: ${cycle.join(" → ")}`;
  const lost = formula.relations.find((relation) => !resolveDerivedSpec(relation, defs));
  if (!lost) return null;
  const names = lost.kind === "lookup" ? lost.path.map((name) => `"${name}"`).join(", ") : `"${lost.via.property}", …`;
  return `${lost.kind}(${names}) refers to properties that are not reference properties or do not exist.`;
}
