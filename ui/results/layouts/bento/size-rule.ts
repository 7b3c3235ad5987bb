import type { PropertyDefinitions } from "../../../note/properties/definition";
import { propertyKindOf } from "../../../note/properties/kinds";
import { listPropertyOptionValues } from "../../../note/properties/list-options";
import { ownValue, valueNamed } from "../../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../../note/properties/services";
import { PRIORITIES, TASK_STATUSES } from "../../../note/types/builtins";
import { numberOf } from "../../../search/dates/match";
import { displayText, isEmptyValue } from "../../../search/formulas/values";
import type { ViewRow } from "../../contract/columns";
import { CARD_SIZE_BUDGETS, CARD_SIZES, type CardSize } from "../constants";

/** What decides how large cards are. It is worked out once for all rows. */
export type BentoSizeRule =
  /** How much a card shows. */
  | { readonly mode: "content"; readonly key: null }
  /** The rank of a number among those of all rows. */
  | { readonly mode: "number"; readonly key: string; readonly values: readonly number[] }
  /** The place of a choice among the others. The first choice is the largest. */
  | { readonly mode: "selection"; readonly key: string; readonly options: readonly string[] };

const BY_CONTENT: BentoSizeRule = { mode: "content", key: null };

export function bentoSizeRule(
  rows: readonly ViewRow[],
  givenKey: unknown,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): BentoSizeRule {
  const key = canonicalKey(givenKey);
  if (!key) return BY_CONTENT;
  if (key === "priority") return { mode: "selection", key, options: PRIORITIES };
  if (key === "status") return { mode: "selection", key, options: TASK_STATUSES };
  const definition = key.startsWith("custom:") ? ownValue(defs, key.slice("custom:".length)) : undefined;
  if (propertyKindOf(definition).hasOptions)
    return { mode: "selection", key, options: listPropertyOptionValues(definition) };
  const numbers = rows.flatMap((row) => numberOf(rawValue(row, key)) ?? []);
  const values = [...new Set(numbers)].sort((a, b) => a - b);
  return values.length > 0 ? { mode: "number", key, values } : BY_CONTENT;
}

/** How large the card of a row is. Rows without a usable value go by what they show. */
export function bentoSize(row: ViewRow, budget: number, rule: BentoSizeRule): CardSize {
  const last = CARD_SIZES.length - 1;
  const sizeAt = (share: number) => CARD_SIZES[Math.round(share * last)]!;
  if (rule.mode === "number") {
    const number = numberOf(rawValue(row, rule.key));
    const rank = number === null ? -1 : rule.values.indexOf(number);
    if (rank >= 0) return sizeAt(rule.values.length > 1 ? rank / (rule.values.length - 1) : 0.5);
  }
  if (rule.mode === "selection") {
    const value = displayText(firstOf(rawValue(row, rule.key)));
    const named = SIZE_NAMES.get(value.trim().toLowerCase());
    if (named) return named;
    const index = rule.options.indexOf(value);
    if (index >= 0) return sizeAt(rule.options.length > 1 ? 1 - index / (rule.options.length - 1) : 0.5);
  }
  const step = CARD_SIZE_BUDGETS.findIndex((limit) => budget < limit);
  return CARD_SIZES[step < 0 ? last : step]!;
}

/** Values that say a size by themselves. */
const SIZE_NAMES: ReadonlyMap<string, CardSize> = new Map([
  ["s", "sm"],
  ["small", "sm"],
  ["m", "md"],
  ["medium", "md"],
  ["l", "lg"],
  ["large", "lg"],
  ["xl", "xl"],
  ["extra large", "xl"],
]);

const PLAIN_KEYS: ReadonlySet<string> = new Set([
  "icon",
  "type",
  "tags",
  "status",
  "priority",
  "due",
  "repeat",
  "created",
  "updated",
]);

/** A field as columns name it: any plain name that is not built in is that of a property. */
export function canonicalKey(key: unknown): string | null {
  if (typeof key !== "string" || key === "" || key === "title") return null;
  return /^(?:custom|derived):/.test(key) || PLAIN_KEYS.has(key) ? key : `custom:${key}`;
}

export function rawValue(row: ViewRow, key: string): unknown {
  if (key.startsWith("custom:")) return valueNamed(row.custom, key.slice("custom:".length));
  if (key.startsWith("derived:")) return ownValue(row.derived, key.slice("derived:".length))?.value;
  const value = (row as unknown as Readonly<Record<string, unknown>>)[key];
  return isEmptyValue(value) ? undefined : value;
}

function firstOf(value: unknown): unknown {
  return Array.isArray(value) ? value[0] : value;
}
