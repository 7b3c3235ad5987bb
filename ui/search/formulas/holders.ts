import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import type { StoredQuery } from "../../vault/data-layer/operations/renames";
import { parseSearchQuery } from "../language/parse";
import { walkQueryNodes } from "../language/walk";
import { compileFormula } from "./compile";
import type { CompiledFormula } from "./formula";

// Formulas say more than names, and stay as somebody wrote them. Whoever renames something hears where they hold the old name.

type IsSuch = (formula: CompiledFormula, text: string) => boolean;

/** All that has a formula in which a tag is written: calculated properties, and searches. */
export function formulasWithTag(
  definitions: PropertyDefinitions,
  queries: readonly StoredQuery[],
  tag: string,
): readonly string[] {
  // A property may have the same name.
  const isSuch: IsSuch = (formula, text) => !readsProperty(formula, tag) && holdsText(text, tag);
  return [...calculatedBy(definitions, isSuch), ...placesOfFormulas(queries, isSuch)];
}

/** The same for the options of a property. */
export function formulasWithOptions(
  definitions: PropertyDefinitions,
  queries: readonly StoredQuery[],
  key: string,
  options: readonly string[],
): readonly string[] {
  const isSuch: IsSuch = (formula, text) =>
    readsProperty(formula, key) && options.some((option) => holdsText(text, option));
  return [...calculatedBy(definitions, isSuch), ...placesOfFormulas(queries, isSuch)];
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
  const isSuch: IsSuch = (formula) => readsProperty(formula, key);
  const related = Object.entries(definitions).flatMap(([name, definition]) =>
    namesIn(definition).includes(key) ? [definition.label || name] : [],
  );
  return [...calculatedBy(definitions, isSuch), ...related, ...placesOfFormulas(queries, isSuch)];
}

function calculatedBy(definitions: PropertyDefinitions, isSuch: IsSuch): readonly string[] {
  return Object.entries(definitions).flatMap(([name, definition]) => {
    const { expression = "", label } = definition;
    if (propertyKindOf(definition).source !== "formula") return [];
    return isSuch(compileFormula(expression, { mode: "property" }), expression) ? [label || name] : [];
  });
}

/** The places of queries with a condition that is such a formula. */
function placesOfFormulas(queries: readonly StoredQuery[], isSuch: IsSuch): readonly string[] {
  const found = queries.filter(({ query }) => {
    let isFound = false;
    walkQueryNodes(parseSearchQuery(query).expression, (node) => {
      if (node.type === "predicate") isFound ||= isSuch(compileFormula(node.expression), node.expression);
    });
    return isFound;
  });
  return [...new Set(found.map(({ place }) => place))];
}

function holdsText(formula: string, text: string): boolean {
  return [...formula.matchAll(/(["'])(.*?)\1/g)].some(([, , word]) => word?.replace(/^#/, "") === text);
}

function readsProperty({ dependencies, relations }: CompiledFormula, key: string): boolean {
  return dependencies.includes(key) || relations.some((relation) => namesIn(relation).includes(key));
}

function namesIn({ path = [], via, field }: Pick<PropertyDefinition, "path" | "via" | "field">) {
  return [path, via?.property, typeof field === "object" ? field?.key : field].flat();
}
