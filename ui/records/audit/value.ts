/*
 * Copies an unknown value into a frozen JSON tree while enforcing limits on depth, size and count.
 * The walk shares one set of counters over the whole tree and stops at the first limit passed.
 * Only the finished copy is serialized, and its exact length is then measured and charged to the
 * note's budget if one is given. That budget adds up over all values of a record.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { compareText, isPlainObject } from "../../../shared/json/values";
import { invalid, PropertyAuditError } from "./audit-error";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import type { AuditValue } from "./types";

const LIMITS = PROPERTY_AUDIT_LIMITS.typedValue;

/** What a note's record may take up in memory while it is checked. */
export class AllocationBudget {
  private units = 0;

  /**
   * Strings cost their length, numbers their own amount and undefined nothing, so `charge(1,
   * "abc", undefined)` adds 4. Nothing is ever given back.
   */
  charge(...amounts: readonly (string | number | undefined)[]): void {
    for (const amount of amounts) this.units += typeof amount === "string" ? amount.length : (amount ?? 0);
    if (this.units > PROPERTY_AUDIT_LIMITS.note.maxAllocationUnits) {
      throw new PropertyAuditError(
        "property-audit-allocation-limit",
        "The note audit record exceeds the safe validation allocation.",
        "free-audit-capacity",
        "note.maxAllocationUnits",
      );
    }
  }
}

/** The one copy of a value that is equal, character by character, on every device. */
export function normalizePropertyAuditValue(value: unknown, budget?: AllocationBudget): AuditValue {
  const copy = copyValue(value, 0, { nodes: 0, entries: 0, codeUnits: 0, seen: new Set() });
  // The walk comes first because it rules out cycles and excessive depth before serialization. Its
  // running count leaves out quotes, commas and escapes, so the full text has to be measured again
  // here.
  const text = canonicalJson(copy);
  if (text.length > LIMITS.maxSerializedCodeUnits) {
    tooLarge("The complete serialized property value is too large to audit.", "maxSerializedCodeUnits");
  }
  if (utf8Length(text) > LIMITS.maxSerializedBytes) {
    tooLarge("The complete UTF-8 property value is too large to audit.", "maxSerializedBytes");
  }
  budget?.charge(text.length);
  return copy;
}

/**
 * Totals for the whole tree, not for one level. `[1, [2]]` comes to 4 nodes and 3 entries.
 */
interface Walk {
  nodes: number;
  entries: number;
  codeUnits: number;
  readonly seen: Set<object>;
}

/** Recursion ends at the greatest depth, whatever the value is. */
function copyValue(value: unknown, depth: number, walk: Walk): AuditValue {
  walk.nodes += 1;
  if (walk.nodes > LIMITS.maxNodes) tooMuch("value has too many JSON nodes", "maxNodes");
  // The root is at depth 0, so a value exactly at `maxDepth` is still accepted.
  if (depth > LIMITS.maxDepth) tooMuch("value is nested too deeply", "maxDepth");
  switch (typeof value) {
    case "boolean":
      return value;
    case "number":
      // JSON has one zero.
      return Number.isFinite(value) ? value + 0 : invalid("Audited numbers must be finite.");
    case "string":
      if (value.length > LIMITS.maxStringCodeUnits) {
        tooLarge("The complete property string is too large to audit.", "maxStringCodeUnits");
      }
      countCodeUnits(value, walk);
      return value;
    case "object":
      break;
    default:
      return invalid("Audited values must contain JSON scalars, arrays, or plain objects only.");
  }
  if (value === null) return null;
  // Objects stay in the set after their branch is done. A shared object is therefore refused as
  // well as a cycle: `[a, a]` fails if `a` is an object.
  if (walk.seen.has(value)) invalid("Audited values must be acyclic JSON trees.");
  walk.seen.add(value);
  if (Array.isArray(value)) {
    // The length is counted before the elements are visited, so a huge array is refused without
    // walking it.
    countEntries(value.length, walk);
    if (Object.getOwnPropertySymbols(value).length > 0) invalid("Audited arrays cannot contain symbol fields.");
    const dense = Object.keys(value).length === value.length && !value.some((_, index) => !(index in value));
    if (!dense) invalid("Audited arrays must be dense JSON arrays.");
    return Object.freeze(value.map((item) => copyValue(item, depth + 1, walk)));
  }
  if (!isPlainObject(value)) return invalid("Audited objects must be plain JSON objects.");
  if (Object.getOwnPropertySymbols(value).length > 0) invalid("Audited objects cannot contain symbol fields.");
  // Descriptors are read instead of the fields, so no getter runs and non-enumerable fields can be
  // noticed and refused.
  const members = Object.entries(Object.getOwnPropertyDescriptors(value));
  if (members.length > LIMITS.maxObjectKeys) tooMuch("object has too many keys", "maxObjectKeys");
  countEntries(members.length, walk);
  const copy: Record<string, AuditValue> = Object.create(null);
  // Walking the keys in text order makes the copy independent of the order in which the source was
  // built.
  for (const [key, member] of members.sort(([a], [b]) => compareText(a, b))) {
    if (!member.enumerable || !("value" in member)) {
      invalid("Audited objects must contain enumerable data fields only.");
    }
    if (!isValueKey(key)) invalid("Audited object keys must be bounded canonical text.");
    countCodeUnits(key, walk);
    copy[key] = copyValue(member.value, depth + 1, walk);
  }
  return Object.freeze(copy);
}

/**
 * Keys are refused, not repaired. An "é" written as "e" plus a combining accent fails because NFC
 * would join the two, and a tab fails as a control character.
 */
function isValueKey(key: string): boolean {
  const { maxCodeUnits, maxBytes } = PROPERTY_AUDIT_LIMITS.property;
  return (
    key !== "" &&
    key.length <= maxCodeUnits &&
    utf8Length(key) <= maxBytes &&
    key === key.normalize("NFC") &&
    !/\p{Cc}/u.test(key) &&
    !["__proto__", "constructor", "prototype"].includes(key)
  );
}

/**
 * Counts keys as well as string values. This is a lower bound of the serialized length, which lets
 * the walk stop early.
 */
function countCodeUnits(text: string, walk: Walk): void {
  walk.codeUnits += text.length;
  if (walk.codeUnits > LIMITS.maxSerializedCodeUnits) {
    tooLarge("The complete property value is too large to audit.", "maxSerializedCodeUnits");
  }
}

function countEntries(count: number, walk: Walk): void {
  walk.entries += count;
  if (walk.entries > LIMITS.maxContainerEntries) tooMuch("value has too many container entries", "maxContainerEntries");
}

/**
 * Used for text that is too long. Counts and depth go through `tooMuch`, which has a different
 * error code.
 */
function tooLarge(message: string, limit: string): never {
  throw new PropertyAuditError("property-audit-value-limit", message, undefined, `typedValue.${limit}`);
}

/**
 * `problem` completes the sentence, as in "value is nested too deeply".
 */
function tooMuch(problem: string, limit: string): never {
  const message = `The complete property ${problem} to audit safely.`;
  throw new PropertyAuditError("property-audit-allocation-limit", message, undefined, `typedValue.${limit}`);
}
