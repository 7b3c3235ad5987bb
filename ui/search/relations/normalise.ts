/*
 * Turns unknown data into relation specs, or null. The first reader checks shape and trims names,
 * without asking whether the properties exist. The second starts from that result and adds what a
 * resolved spec carries besides: definitions, source types and the field, dropping parts that
 * don't have the right form. Both build new objects from the fields they know, so other keys don't
 * get through.
 */
import { isPlainObject } from "../../../shared/json/values";
import { withoutFalseColors } from "../../note/properties/color";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { recordFrom } from "../../note/properties/plain-data";
import { isBuiltinProperty } from "../../note/types/builtins";
import { isTypeName } from "../../note/types/type-names";
import { isRollupCalculation } from "../formulas/compile";
import { MAX_LOOKUP_HOPS } from "./limits";
import type { RelationField, RelationSpec, ResolvedSpec } from "./spec";

/** Reads a lookup or rollup from a formula, a definition or a file. Null when it isn't one. */
export function normaliseRelationSpec(raw: unknown): RelationSpec | null {
  if (!isPlainObject(raw)) return null;
  const { kind, path, via, calc, field, filter } = raw;
  if (kind === "lookup") {
    const names = Array.isArray(path) ? path.map(nameOf) : [];
    // The path is its hops plus the field at the end, so with five hops allowed it has two to six
    // names. A part that isn't a string became "" and spoils the whole path.
    const isSound = names.length >= 2 && names.length <= MAX_LOOKUP_HOPS + 1 && !names.includes("");
    return isSound ? { kind, path: names } : null;
  }
  if (kind !== "rollup" || !isPlainObject(via) || !isRollupCalculation(calc)) return null;
  const property = nameOf(via["property"]);
  const key = nameOf(isPlainObject(field) ? field["key"] : field);
  // A count needs no field, and one that is given is left out below. The other calculations are
  // refused without one.
  if (property === "" || (calc !== "count" && key === "")) return null;
  // A source type that isn't a valid type name is dropped, and the rollup stands without it.
  const sourceType = nameOf(via["sourceType"]).toLowerCase();
  const condition = nameOf(filter);
  return {
    kind,
    via: { property, ...(isTypeName(sourceType) && { sourceType }) },
    ...(condition !== "" && { filter: condition }),
    calc,
    ...(calc !== "count" && { field: key }),
  };
}

function nameOf(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** Reads a resolved relation that was stored or sent, without the definitions of the vault. */
export function normaliseResolvedSpec(raw: unknown): ResolvedSpec | null {
  const spec = normaliseRelationSpec(raw);
  if (!spec || !isPlainObject(raw)) return null;
  const { calculatedDefs, terminal, field, via } = raw;
  const defs = isPlainObject(calculatedDefs) ? definitionsIn(calculatedDefs) : {};
  const carried = Object.keys(defs).length > 0 ? { calculatedDefs: defs } : {};
  if (spec.kind === "lookup") {
    const key = spec.path.at(-1)!;
    return { kind: "lookup", path: spec.path, terminal: fieldFrom(key, terminal), ...carried };
  }
  const { property, sourceType } = spec.via;
  // The list of types may stand inside `via` or beside it; the one inside wins.
  const listed = isPlainObject(via) && Array.isArray(via["sourceTypes"]) ? via["sourceTypes"] : raw["sourceTypes"];
  const descendants = Array.isArray(listed)
    ? listed.filter((type) => typeof type === "string" && isTypeName(type))
    : [];
  // Descendants matter only together with a source type, which comes first. The set drops repeats,
  // so "task" with ["task", "bug"] gives ["task", "bug"].
  return {
    kind: "rollup",
    via: { property, ...(sourceType !== undefined && { sourceType }) },
    sourceTypes: sourceType === undefined ? [] : [...new Set([sourceType, ...(descendants as string[])])],
    filter: spec.filter ?? "",
    calc: spec.calc,
    field: spec.field === undefined ? null : fieldFrom(spec.field, field),
    ...carried,
  };
}

function fieldFrom(key: string, raw: unknown): RelationField {
  const builtin = isBuiltinProperty(key);
  const def = isPlainObject(raw) && isPlainObject(raw["def"]) ? raw["def"] : null;
  // A built-in field never carries a definition, even when the data brings one along, which is the
  // rule that `relationField` follows too.
  return { key, builtin, def: builtin || !def ? null : (withoutFalseColors(def) as PropertyDefinition) };
}

function definitionsIn(raw: Readonly<Record<string, unknown>>): PropertyDefinitions {
  const sound = Object.entries(raw).filter(([, def]) => isPlainObject(def));
  return recordFrom(sound.map(([key, def]) => [key, withoutFalseColors(def) as PropertyDefinition] as const));
}
