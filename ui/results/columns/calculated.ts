/*
 * Works out a calculated property for one row by handing evaluateCalculatedProperty the
 * definitions, a lookup of the row's values by name and, where there is one, a resolver of derived
 * values.
 */
import { datedValue } from "../../../shared/day-keys";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { valueNamed } from "../../note/properties/plain-data";
import { evaluateCalculatedProperty } from "../../search/formulas/calculated";
import type { FormulaResult } from "../../search/formulas/formula";
import { createDerivedValueResolver } from "../../search/relations/formula-relations";
import type { ViewRow } from "../contract/columns";

const OWN_FIELDS = [
  "title",
  "type",
  "status",
  "priority",
  "due",
  "date",
  "start",
  "end",
  "allDay",
  "created",
  "updated",
  "tags",
] as const satisfies readonly (keyof ViewRow)[];
type OwnField = (typeof OWN_FIELDS)[number];

/** The value of a calculated property in a row. */
export function computeCalculatedValue(
  row: ViewRow,
  definition: PropertyDefinition,
  name: string | null,
  defs: PropertyDefinitions,
): FormulaResult {
  const related = createDerivedValueResolver(row.id, { defs, row });
  // Names in OWN_FIELDS come from the row itself by way of datedValue, others from row.custom, so
  // "due" starts from row.due. Null or undefined becomes an empty string.
  const getValue = (key: string) =>
    (OWN_FIELDS.includes(key as OwnField) ? datedValue(key, row[key as OwnField], row) : valueNamed(row.custom, key)) ??
    "";
  return evaluateCalculatedProperty(name, definition, { defs, getValue, ...(related && { related }) });
}
