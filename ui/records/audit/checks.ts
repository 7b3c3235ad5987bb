import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import {
  isAuditablePropertyKey,
  isInternalPropertyKey,
  isSecretLikePropertyKey,
} from "../../note/properties/property-keys";
import { forbidden, invalid, overRecordLimit } from "./audit-error";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import type { AuditMap, PropertyAuditEvent } from "./types";

// Each check gives its value back, or throws a `PropertyAuditError` that names the place by its label.

export type TextContract = "identifier" | "label" | "reference";

export function checkText(value: unknown, contract: TextContract, label: string): string {
  const { maxCodeUnits, maxBytes } = PROPERTY_AUDIT_LIMITS[contract];
  const sound =
    typeof value === "string" &&
    value !== "" &&
    value.length <= maxCodeUnits &&
    utf8Length(value) <= maxBytes &&
    value.isWellFormed() &&
    value === value.normalize("NFC") &&
    value === value.trim() &&
    !INVISIBLE.test(value) &&
    (contract !== "identifier" || IDENTIFIER.test(value));
  return sound ? value : invalid(`${label} exceeds the bounded ${contract} contract.`, contract);
}

/** The text closest to a name that people chose which can stand as a label; undefined when nothing remains. */
export function auditLabel(text: string): string | undefined {
  const clean = text.toWellFormed().normalize("NFC").replace(new RegExp(INVISIBLE, "gu"), " ").trim();
  const cut = clean.slice(0, PROPERTY_AUDIT_LIMITS.label.maxCodeUnits).replace(/[\ud800-\udbff]$/, "");
  return cut.trim() || undefined;
}

export function checkPropertyKey(key: unknown, label: string): string {
  if (typeof key !== "string" || !isAuditablePropertyKey(key) || !key.isWellFormed()) {
    return invalid(`${label} is not an auditable property key.`, "property");
  }
  if (isSecretLikePropertyKey(key) || isInternalPropertyKey(key)) {
    return forbidden(`${label} identifies an internal or secret-like property.`);
  }
  return key;
}

/** Notes come with ids of many forms. All that counts is that it can be written down and read again. */
export function checkNoteId(value: unknown, label: string): string {
  const sound = typeof value === "string" && value !== "" && value.length <= MAX_NOTE_ID_LENGTH && value.isWellFormed();
  return sound ? value : invalid(`${label} is not a note ID.`);
}
const MAX_NOTE_ID_LENGTH = 4_096;

export function checkTimestamp(value: unknown, label: string): string {
  if (typeof value !== "string" || !TIMESTAMP.test(value)) {
    return invalid(`${label} must be a UTC millisecond timestamp.`);
  }
  const time = new Date(value);
  // Some impossible days are read as the first of the next month.
  if (Number.isNaN(time.getTime()) || time.toISOString() !== value) {
    return invalid(`${label} must be a valid UTC timestamp.`);
  }
  return value;
}

export function checkGeneration(value: unknown, least: 0 | 1, label: string): number {
  if (Number.isSafeInteger(value) && (value as number) >= least) return value as number;
  return invalid(`${label} must be a ${least === 0 ? "non-negative" : "positive"} integer.`, "retention.generation");
}

export function checkKeepLatest(value: unknown, label: string): number {
  const { min, max } = PROPERTY_AUDIT_LIMITS.keepLatest;
  const sound = Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
  return sound ? (value as number) : invalid(`${label} must be an integer from ${min} to ${max}.`, "keepLatest");
}

/** Sorted and without repeats; with `primary`, it holds that policy too. */
export function checkPolicyIds(value: unknown, label: string, primary?: string): readonly string[] {
  if (!Array.isArray(value) || value.length === 0) return invalid(`${label} must be a non-empty policy ID list.`);
  if (value.length > PROPERTY_AUDIT_LIMITS.events.maxPoliciesPerProperty) {
    overRecordLimit(`${label} contains too many independent audit policies.`, "events.maxPoliciesPerProperty");
  }
  const ids = value.map((id, index) => checkText(id, "identifier", `${label}[${index}]`)).sort(compareText);
  if (new Set(ids).size !== ids.length) invalid(`${label} repeats a policy ID.`);
  if (primary !== undefined && !ids.includes(primary)) {
    invalid(`${label} must include the event's primary policy ID.`);
  }
  return Object.freeze(ids);
}

/** A map with no fields beside the named ones; `otherwise` is the message for anything else than a map. */
export function checkFields(value: unknown, fields: readonly string[], label: string, otherwise: string): PlainObject {
  if (!isPlainObject(value)) return invalid(otherwise);
  for (const name of Object.keys(value)) {
    if (!fields.includes(name))
      invalid(`${label} contains the unsupported field ${JSON.stringify(name.slice(0, 64))}.`);
  }
  return value;
}

/** Builds a map in code-unit order of its keys. */
export function auditMap<T>(entries: Iterable<readonly [string, T]>): AuditMap<T> {
  const map: Record<string, T> = Object.create(null);
  for (const [key, value] of [...entries].sort(([a], [b]) => compareText(a, b))) map[key] = value;
  return Object.freeze(map);
}

/** The order of everything that happened: by time, then by id. */
export function compareMoments(
  a: { readonly timestamp: string; readonly id: string },
  b: { readonly timestamp: string; readonly id: string },
): number {
  return compareText(a.timestamp, b.timestamp) || compareText(a.id, b.id);
}

export function sortEvents(events: readonly PropertyAuditEvent[]): readonly PropertyAuditEvent[] {
  return Object.freeze([...events].sort(compareMoments));
}

/** Whether two parts of records are the same to the last character of their stored text. */
export function identical(a: unknown, b: unknown): boolean {
  return a === b || (a !== undefined && b !== undefined && canonicalJson(a) === canonicalJson(b));
}

export function sameTexts(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((text, index) => text === b[index]);
}

const IDENTIFIER = /^[A-Za-z0-9][A-Za-z0-9._:-]*$/;
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/**
 * Characters that change how a text looks without being seen. The joiners are not among them: emoji and several
 * scripts are written with them.
 */
const INVISIBLE = /[\p{Cc}\u200b\u200e\u200f\u202a-\u202e\u2060-\u206f\ufeff]/u;
