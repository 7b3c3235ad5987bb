import { messageOf } from "../../../shared/error-message";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import { asDefined } from "../../note/properties/kinds";
import { ownValue } from "../../note/properties/plain-data";
import { compileFormula, failedFormula, formulaDependencies } from "./compile";
import type { CompiledFormula, FormulaOptions, FormulaResult, FormulaRow } from "./formula";

/** How many calculated properties may stand on each other. */
export const MAX_CALCULATED_DEPTH = 32;

export interface CalculationContext {
  readonly defs: PropertyDefinitions;
  /** What the note itself holds. */
  readonly getValue: (name: string) => unknown;
  readonly related?: FormulaRow["related"];
}

/** The value of a calculated property on one note. Others that it reads are worked out first, each once. */
export function evaluateCalculatedProperty(
  key: string | null | undefined,
  definition: PropertyDefinition,
  { defs, getValue, related }: CalculationContext,
  options: FormulaOptions = {},
): FormulaResult {
  const open: string[] = [];
  const finished = new Map<string, FormulaResult>();
  const row: FormulaRow = {
    getProp: (name) => {
      const other = ownValue(defs, name);
      if (!isFormulaProperty(other)) return asDefined(other, getValue(name)) ?? "";
      const result = evaluate(name, other);
      if (!result.ok) throw new Error(result.error);
      return result.value;
    },
    ...(related && { related }),
  };
  const evaluate = (name: string, { expression }: PropertyDefinition): FormulaResult => {
    if (open.includes(name)) throw new Error(`Circular calculated properties: ${[...open, name].join(" → ")}`);
    if (open.length >= MAX_CALCULATED_DEPTH) {
      throw new Error(`Calculated properties nest more than ${MAX_CALCULATED_DEPTH} deep`);
    }
    const known = finished.get(name);
    if (known) return known;
    const formula = compiledProperty(expression);
    open.push(name);
    try {
      const result = formula.ok ? formula.evaluate(row, { ...options, rethrow: true }) : failedFormula(formula.error);
      finished.set(name, result);
      return result;
    } finally {
      open.pop();
    }
  };
  try {
    return evaluate(key ?? UNNAMED, definition);
  } catch (error) {
    return failedFormula(messageOf(error));
  }
}

/** No property can have a line break in its name. */
const UNNAMED = "\n";

/** The names along which a calculated property comes back to itself, or null. */
export function findCalculatedPropertyCycle(
  key: string | null | undefined,
  expression: unknown,
  defs: PropertyDefinitions,
): string[] | null {
  // A property that led nowhere once leads nowhere again, from whichever side one comes.
  const clear = new Set<string>();
  const search = (text: unknown, path: readonly string[]): string[] | null => {
    for (const name of formulaDependencies(text)) {
      if (path.includes(name)) return [...path, name];
      const other = ownValue(defs, name);
      if (!isFormulaProperty(other) || clear.has(name)) continue;
      const cycle = search(other.expression, [...path, name]);
      if (cycle) return cycle;
      clear.add(name);
    }
    return null;
  };
  return search(expression, key ? [key] : []);
}

const compiled = new Map<string, CompiledFormula>();
const MAX_COMPILED = 500;

/** A table works out the same few formulas for each of its rows. */
export function compiledProperty(expression: unknown): CompiledFormula {
  const text = typeof expression === "string" ? expression : "";
  let formula = compiled.get(text);
  if (!formula) {
    formula = compileFormula(text, { mode: "property" });
    if (compiled.size >= MAX_COMPILED) compiled.clear();
    compiled.set(text, formula);
  }
  return formula;
}
