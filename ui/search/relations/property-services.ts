/*
 * Bundles formula and relation functions into two objects whose shapes are declared with the note
 * properties, so that code can use them through those types. It also turns a derived result into
 * the text to show.
 */
import type { PropertyCalculations } from "../../note/properties/field-context";
import type { DerivedResult, RelationEngine } from "../../note/properties/relation-engine";
import { evaluateCalculatedProperty } from "../formulas/calculated";
import { terminalValueType } from "./columns";
import { collectFormulaRelations, createDerivedValueResolver } from "./formula-relations";
import { normaliseResolvedSpec } from "./normalise";
import { resolveDerivedSpec } from "./resolve";
import type { DerivedValue } from "./spec";

/** What a note's properties need of formulas. */
export const propertyCalculations: PropertyCalculations = { evaluateCalculatedProperty, createDerivedValueResolver };

/** What a note's properties need of lookups and rollups. */
export const relationEngine: RelationEngine = {
  resolveDerivedSpec,
  collectFormulaRelations,
  derivedDisplayText,
  // A relation that can't be read counts as text, so callers get a type in any case.
  derivedValueType(relation) {
    const resolved = normaliseResolvedSpec(relation);
    return resolved ? terminalValueType(resolved) : "text";
  },
};

/**
 * Empty, absent and unknown results all give "", and so does an "ok" result that carries no
 * display text.
 */
export function derivedDisplayText(result: DerivedResult | undefined): string {
  if (result?.status === "missing") return "Missing file";
  if (result?.status === "unreadable") return "Not shared";
  return result?.status === "ok" ? ((result as Partial<DerivedValue>).display ?? "") : "";
}
