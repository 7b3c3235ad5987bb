/*
 * Puts relations into words and reads a note type out of query text. One function builds a default
 * rollup name from the calculation, the reference property and the field. The other parses a
 * reference property's query and gives back a type when the top level of the query pins exactly
 * one.
 */
import type { PropertyDefinitions } from "../../note/properties/definition";
import { ownValue } from "../../note/properties/plain-data";
import { parseSearchQuery } from "../language/parse";
import type { SearchQueryNode } from "../language/query";
import { walkQueryNodes } from "../language/walk";
import type { RollupSpec } from "./spec";

/** The name of a rollup that nobody named. */
export function describeRollup(
  { via, calc, field }: Pick<RollupSpec, "via" | "calc" | "field">,
  defs: PropertyDefinitions,
): string {
  // An empty label falls back to the key too, because of `||`, so a name never ends in a blank
  // where a definition lacks a label.
  const labelOf = (key: string) => ownValue(defs, key)?.label || key;
  const property = labelOf(via.property);
  const name = field === undefined ? "" : field === "title" ? "Title" : labelOf(field);
  switch (calc) {
    case "count":
      return `Count (via ${property})`;
    case "countFilled":
      return `Count of ${name}`;
    case "sum":
      return `Sum of ${name}`;
    case "avg":
      return `Average ${name}`;
    case "min":
      return `Min ${name}`;
    case "max":
      return `Max ${name}`;
    case "earliest":
      return `Earliest ${name}`;
    case "latest":
      return `Latest ${name}`;
    case "percentChecked":
      return `% ${name} checked`;
    case "list":
      return `${name} (via ${property})`;
    case "uniqueList":
      return `Unique ${name} (via ${property})`;
    default:
      return property;
  }
}

/** The one note type that a reference property's query finds, or null when it finds several. */
export function referenceQueryType(queryText: unknown): string | null {
  const root = parseSearchQuery(typeof queryText === "string" ? queryText.trim() : "").expression;
  // Only terms that must hold together can pin a type, so an `and` is opened one level and another
  // root counts as a single term. "type:book tag:read" gives one type among its terms, hence
  // "book"; in "type:book OR type:film" no type stands at this level.
  const conjuncts = root?.type === "and" ? root.children : root ? [root] : [];
  const types = conjuncts.flatMap((node) => (node.type === "metadata" && node.field === "type" ? [node.value] : []));
  const [type] = types;
  // A type that stands deeper is one of several, or one that is left out.
  return type && types.length === 1 && countTypes(root) === 1 ? type : null;
}

function countTypes(root: SearchQueryNode | null): number {
  let count = 0;
  walkQueryNodes(root, (node) => {
    if (node.type === "metadata" && node.field === "type") count += 1;
  });
  return count;
}
