import { cloneJson } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import { isAuditablePropertyKey } from "../../note/properties/property-keys";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { BUILTIN_META_KEYS } from "../../note/types/builtins";
import { canonicalNoteType } from "../../note/types/type-names";
import { isEventTime } from "./event-time";
import type { NoteMeta } from "./records";

/** The properties that records hold in fields of their own, in the order in which every list of values has them. */
export const builtInNoteMetaFields: readonly string[] = [...BUILTIN_META_KEYS];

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

/** By which notes are found under their single-valued properties: one key for each property. */
export function scalarPropertyBucketKeys(meta: NoteMeta): Map<string, string> {
  const keys = new Map<string, string>();
  if (meta.private) return keys;
  for (const key of builtInNoteMetaFields) {
    const bucket = scalarBucketKey(meta[key as keyof NoteMeta]);
    if (bucket !== null) keys.set(key, bucket);
  }
  for (const [key, value] of Object.entries(meta.custom ?? {})) {
    const bucket = scalarBucketKey(value);
    // A custom type takes the place of "note", so that notes are found under the type they name.
    if (bucket !== null && isAuditablePropertyKey(key)) keys.set(key, bucket);
  }
  return keys;
}

/** Keeps the number 1, the text "1" and `true` apart. Null for what is no single value. */
export function scalarBucketKey(value: unknown): string | null {
  if (typeof value === "string") return `s${value}`;
  if (typeof value === "boolean") return `b${value}`;
  if (typeof value === "number" && Number.isFinite(value)) return `n${value}`;
  return null;
}

function normalizePropertyValue(value: unknown): FrontmatterValue {
  if (value === undefined || value === null) return null;
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  return cloneJson(value) as FrontmatterValue;
}
