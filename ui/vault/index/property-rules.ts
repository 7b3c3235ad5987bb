import { cloneJson } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import { isAuditablePropertyKey } from "../../note/properties/property-keys";
import { writtenReferences } from "../../note/properties/references";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { BUILTIN_META_KEYS } from "../../note/types/builtins";
import { canonicalNoteType } from "../../note/types/type-names";
import type { RelationChange } from "./changes";
import { isEventTime } from "./event-time";
import type { NoteMeta } from "./records";

/** The properties that records hold in fields of their own, in the order in which every list of values has them. */
export const builtInNoteMetaFields: readonly string[] = [...BUILTIN_META_KEYS];

const MAX_ID_LENGTH = 200;

/** Keys of a header that are no properties. */
const RESERVED_KEYS: ReadonlySet<string> = new Set(["id", "locked", "lockedAssets", "lockedKey"]);

/**
 * Whether an entry of a note's header counts among its custom properties. Times of events that can't be read, and
 * types that aren't built in, do: they would be lost to every list otherwise.
 */
export function isCustomPropertyEntry(key: string, value: unknown): boolean {
  switch (key) {
    case "id":
      return false;
    case "type":
      return typeof value === "string" && value.trim() !== "" && canonicalNoteType(value) === null;
    case "start":
    case "end":
      return value !== null && value !== undefined && !isEventTime(value);
    case "allDay":
      return value !== null && value !== undefined && typeof value !== "boolean";
    default:
      return !BUILTIN_META_KEYS.has(key);
  }
}

/** A note's property values for programs: the built-in ones in their order, then the others sorted by key. */
export function collectNotePropertyValues(
  meta: NoteMeta,
  frontmatter?: NoteFrontmatter,
): Map<string, FrontmatterValue> {
  const values = new Map<string, FrontmatterValue>();
  const put = (key: string, value: unknown) => {
    const normal = normalizePropertyValue(value);
    if (normal !== null) values.set(key, normal);
  };
  for (const key of builtInNoteMetaFields) {
    put(key, frontmatter ? ownValue(frontmatter, key) : meta[key as keyof NoteMeta]);
  }
  const customKeys = new Set(Object.keys(meta.custom ?? {}));
  for (const key of Object.keys(frontmatter ?? {})) {
    if (!BUILTIN_META_KEYS.has(key) && !RESERVED_KEYS.has(key)) customKeys.add(key);
  }
  for (const key of [...customKeys].sort()) {
    if (!isAuditablePropertyKey(key)) continue;
    put(key, frontmatter && Object.hasOwn(frontmatter, key) ? frontmatter[key] : ownValue(meta.custom, key));
  }
  return values;
}

/** A single value, by which notes are found. The number 1, the text "1" and `true` are three. */
export type ScalarValue = string | number | boolean;

export function scalarOf(value: unknown): ScalarValue | null {
  if (typeof value === "string" || typeof value === "boolean") return value;
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

/**
 * The single value of a property, null when it has none. A custom value stands before the built-in one: notes of a
 * custom type are found under that type, not under "note".
 */
export function scalarPropertyOf(meta: NoteMeta, key: string): ScalarValue | null {
  const custom = scalarOf(ownValue(meta.custom, key));
  if (custom !== null && isAuditablePropertyKey(key)) return custom;
  return BUILTIN_META_KEYS.has(key) ? scalarOf(meta[key as keyof NoteMeta]) : null;
}

/**
 * What a note's properties may point to, by property: ids, and links as they are written. Which properties are references
 * can change at any time, so every short text counts.
 */
function relationTargetsOf(meta: NoteMeta | null): ReadonlyMap<string, readonly string[]> {
  const targets = new Map<string, readonly string[]>();
  for (const [key, value] of Object.entries(meta?.custom ?? {})) {
    const written = typeof value === "string" || Array.isArray(value) ? writtenReferences(value) : [];
    const short = written.filter(({ length }) => length <= MAX_ID_LENGTH);
    if (short.length > 0) targets.set(key, short);
  }
  return targets;
}

/** What of that a change of the note changed. */
export function diffRelationTargets(before: NoteMeta | null, after: NoteMeta | null): RelationChange[] {
  const [old, current] = [relationTargetsOf(before), relationTargetsOf(after)];
  return [...new Set([...old.keys(), ...current.keys()])].flatMap((property) => {
    const [was, is] = [old.get(property) ?? [], current.get(property) ?? []];
    const gone = was.filter((target) => !is.includes(target));
    const come = is.filter((target) => !was.includes(target));
    return (gone.length > come.length ? gone : come).map((_, at) => ({
      property,
      oldTarget: gone[at] ?? null,
      newTarget: come[at] ?? null,
    }));
  });
}

function normalizePropertyValue(value: unknown): FrontmatterValue {
  if (value === undefined || value === null) return null;
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  return cloneJson(value) as FrontmatterValue;
}
