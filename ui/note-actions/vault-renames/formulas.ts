import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import { compileFormula } from "../../search/formulas/compile";
import type { CompiledFormula } from "../../search/formulas/formula";
import { parseSearchQuery } from "../../search/language/parse";
import { walkQueryNodes } from "../../search/language/walk";
import type { StoredQuery } from "../../vault/data-layer/operations/renames";

// Formulas say more than names, and keep what somebody wrote. Whoever renames something hears where they hold the old name.

/** The places of queries with a condition that is such a formula. */
function placesOfFormulas(
  queries: readonly StoredQuery[],
  isSuch: (formula: CompiledFormula, text: string) => boolean,
): readonly string[] {
  const found = queries.filter(({ query }) => {
    let isFound = false;
    walkQueryNodes(parseSearchQuery(query).expression, (node) => {
      if (node.type === "predicate") isFound ||= isSuch(compileFormula(node.expression), node.expression);
    });
    return isFound;
  });
  return [...new Set(found.map(({ place }) => place))];
}

/** All that has a formula in which a tag is written: calculated properties, and searches. */
export function formulasWithTag(
  definitions: PropertyDefinitions,
  queries: readonly StoredQuery[],
  tag: string,
): readonly string[] {
  // A property may have the same name.
  const holdsTag = (formula: CompiledFormula, text: string) =>
    !readsProperty(formula, tag) &&
    [...text.matchAll(/(["'])(.*?)\1/g)].some(([, , word]) => word?.replace(/^#/, "") === tag);
  const calculated = Object.entries(definitions).flatMap(([key, { expression, label }]) => {
    const isFormula = typeof expression === "string";
    return isFormula && holdsTag(compileFormula(expression, { mode: "property" }), expression) ? [label || key] : [];
  });
  return [...calculated, ...placesOfFormulas(queries, holdsTag)];
}

/**
 * All that has a formula with a property: properties that are worked out from it, and searches. They don't follow its new
 * key, and would take it for nothing.
 */
export function formulasWithProperty(
  definitions: PropertyDefinitions,
  queries: readonly StoredQuery[],
  key: string,
): readonly string[] {
  const calculated = Object.entries(definitions).flatMap(([name, definition]) => {
    const isFormula = propertyKindOf(definition).source === "formula";
    const isFound = isFormula
      ? readsProperty(compileFormula(definition.expression, { mode: "property" }), key)
      : namesIn(definition).includes(key);
    return isFound ? [definition.label || name] : [];
  });
  return [...calculated, ...placesOfFormulas(queries, (formula) => readsProperty(formula, key))];
}

function readsProperty({ dependencies, relations }: CompiledFormula, key: string): boolean {
  return dependencies.includes(key) || relations.some((relation) => namesIn(relation).includes(key));
}

function namesIn({ path = [], via, field }: Pick<PropertyDefinition, "path" | "via" | "field">) {
  return [path, via?.property, typeof field === "object" ? field?.key : field].flat();
}
