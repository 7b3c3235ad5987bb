/*
 * Judges a raw relation against the property definitions and makes a sound one ready to evaluate.
 * `checkRelationSpec` first has the shape normalised, then tests references, field, calculation
 * and filter in turn and stops at the first problem. `resolveDerivedSpec` passes through that
 * check, turns a refusal into null and adds the field, the source types and the calculated
 * properties that the field's formula needs. The result can then be evaluated without the
 * definitions of the vault.
 */
import type { PropertyDefinition, PropertyDefinitions, StoredPropertyType } from "../../note/properties/definition";
import { isDerivedProperty, isFormulaProperty } from "../../note/properties/derived";
import { propertyKindOf } from "../../note/properties/kinds";
import { copyPlain, ownValue, recordFrom } from "../../note/properties/plain-data";
import { isBuiltinProperty } from "../../note/types/builtins";
import { formulaDependencies } from "../formulas/compile";
import { hasQueryError, parseSearchQuery } from "../language/parse";
import type { ParsedSearchQuery, SearchQueryNode } from "../language/query";
import { walkQueryNodes } from "../language/walk";
import { VALUE_KINDS } from "../value-kinds";
import { normaliseRelationSpec } from "./normalise";
import { fieldValueType, relationField } from "./note-fields";
import type { RelationField, RelationSpec, ResolvedSpec, RollupCalculation } from "./spec";

export type RelationProblem =
  | "invalid-spec"
  | "hop-not-reference"
  | "terminal-derived"
  | "via-not-reference"
  | "field-derived"
  | "calc-field-mismatch"
  | RollupFilterProblem;

export type RelationCheck =
  | { readonly ok: true; readonly spec: RelationSpec }
  | { readonly ok: false; readonly error: RelationProblem; readonly key?: string };

/** Whether a relation makes sense with these properties, and if not, which of them is at fault. */
export function checkRelationSpec(raw: unknown, defs: PropertyDefinitions): RelationCheck {
  // Shape comes first, so the checks below can count on trimmed names, a path of at least two and
  // a known calculation.
  const spec = normaliseRelationSpec(raw);
  const refuse = (error: RelationProblem, key?: string) =>
    ({ ok: false, error, ...(key !== undefined && { key }) }) as const;
  const isReference = (key: string) => propertyKindOf(ownValue(defs, key)).refersTo === "note";
  // A built-in name wins over a definition with the same key, so such a field never counts as
  // derived.
  const isDerived = (key: string) => !isBuiltinProperty(key) && isDerivedProperty(ownValue(defs, key));
  if (!spec) return refuse("invalid-spec");
  if (spec.kind === "lookup") {
    // The last name is the field to read and need not be a reference. For the path Name, Owner the
    // hop Name is text, so Name is reported.
    const wrongHop = spec.path.slice(0, -1).find((key) => !isReference(key));
    if (wrongHop !== undefined) return refuse("hop-not-reference", wrongHop);
    const terminal = spec.path.at(-1)!;
    return isDerived(terminal) ? refuse("terminal-derived", terminal) : { ok: true, spec };
  }
  const { via, field, calc, filter } = spec;
  if (!isReference(via.property)) return refuse("via-not-reference", via.property);
  // A count has no field after normalising and goes straight on to the filter.
  if (field !== undefined) {
    if (isDerived(field)) return refuse("field-derived", field);
    if (!fitsValues(calc, fieldValueType(relationField(field, defs)))) return refuse("calc-field-mismatch", field);
  }
  const checked = validateRollupFilter(filter);
  return checked.ok ? { ok: true, spec } : refuse(checked.error);
}

/**
 * The calculations that at least one kind of value lists among its totals. Those that no kind
 * lists are open to any field.
 */
const OF_SOME_KINDS: ReadonlySet<string> = new Set(Object.values(VALUE_KINDS).flatMap(({ totals = [] }) => totals));

/** Whether something can be worked out of values of a kind. A property that nobody defined may hold anything. */
export function fitsValues(calc: RollupCalculation, type: StoredPropertyType | null): boolean {
  // Sum over the text property Name is refused: some kind lists sum, but text doesn't. Over a
  // property without a definition it passes, and values that don't fit are dealt with when the
  // rollup is reduced.
  return type === null || !OF_SOME_KINDS.has(calc) || (VALUE_KINDS[type].totals ?? []).some((total) => total === calc);
}

export type RollupFilterProblem = "rollup-filter-invalid" | "rollup-filter-not-metadata";

export type RollupFilterCheck =
  | { readonly ok: true; readonly ast: SearchQueryNode | null; readonly parsed?: ParsedSearchQuery }
  | { readonly ok: false; readonly error: RollupFilterProblem };

/** A rollup's filter is a query that the index answers alone: no note is read for it, nor the note it stands in. */
export function validateRollupFilter(text: unknown): RollupFilterCheck {
  const query = typeof text === "string" ? text.trim() : "";
  // No filter at all is sound, and the null tree says so; text that isn't a string is treated the
  // same way.
  if (query === "") return { ok: true, ast: null };
  const parsed = parseSearchQuery(query);
  if (hasQueryError(parsed)) return { ok: false, error: "rollup-filter-invalid" };
  let needsText = false;
  walkQueryNodes(parsed.expression, (node) => {
    const { type } = node;
    // A title is refused only with the "=" operator; title terms with other operators pass.
    if (type === "text" || type === "phrase" || type === "link" || (type === "title" && node.op === "="))
      needsText = true;
  });
  return needsText ? { ok: false, error: "rollup-filter-not-metadata" } : { ok: true, ast: parsed.expression, parsed };
}

export interface ResolveOptions {
  /** The types that descend from one. */
  readonly sourceTypesFor?: (type: string) => readonly string[];
}

/** Makes a relation ready to evaluate, with copies of the definitions that it needs. Null when it makes no sense. */
export function resolveDerivedSpec(
  raw: unknown,
  defs: PropertyDefinitions,
  { sourceTypesFor }: ResolveOptions = {},
): ResolvedSpec | null {
  const checked = checkRelationSpec(raw, defs);
  if (!checked.ok) return null;
  const { spec } = checked;
  if (spec.kind === "lookup") {
    const terminal = copyField(relationField(spec.path.at(-1)!, defs));
    return { kind: "lookup", path: spec.path, terminal, ...calculatedDefsFor(terminal, defs) };
  }
  const { via, calc, filter = "" } = spec;
  const { sourceType } = via;
  // The type itself comes first, then its descendants. Without `sourceTypesFor` the type stands
  // alone, and the set below drops a repeat if the type is listed among its own descendants.
  const sourceTypes = sourceType === undefined ? [] : [sourceType, ...(sourceTypesFor?.(sourceType) ?? [])];
  const field = spec.field === undefined ? null : copyField(relationField(spec.field, defs));
  return {
    kind: "rollup",
    via,
    sourceTypes: [...new Set(sourceTypes)],
    filter,
    calc,
    field,
    ...(field && calculatedDefsFor(field, defs)),
  };
}

function copyField(field: RelationField): RelationField {
  // A null definition stays null, as for built-in fields and properties that nobody defined.
  return { ...field, def: field.def && copyPlain(field.def) };
}

/** The calculated properties from which the field is worked out, each once. */
function calculatedDefsFor(
  { def }: RelationField,
  defs: PropertyDefinitions,
): { readonly calculatedDefs?: PropertyDefinitions } {
  // A field without a formula depends on nothing, so the spec gets no `calculatedDefs` key at all.
  if (!isFormulaProperty(def)) return {};
  const found = new Map<string, PropertyDefinition>();
  const open = [def];
  // Works through formulas until none is open. For a field with `prop('Inner') + 1`, Inner is
  // stored and its own expression is searched next.
  for (let next = open.pop(); next; next = open.pop()) {
    for (const name of formulaDependencies(next.expression)) {
      const other = ownValue(defs, name);
      // The check on `found` also ends circles: two properties that name each other are each
      // stored once, and the loop stops.
      if (!isFormulaProperty(other) || found.has(name)) continue;
      found.set(name, copyPlain(other));
      open.push(other);
    }
  }
  return found.size > 0 ? { calculatedDefs: recordFrom(found) } : {};
}
