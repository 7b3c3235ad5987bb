import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { copyPlain, emptyRecord, ownValue } from "../properties/plain-data";
import { BUILTIN_OVERRIDES_KEY, REGISTRY_RESERVED_PREFIX } from "./builtins";
import type { BuiltinTypeOverrides, NoteTypeDefinitions, TypePropertyEntry } from "./note-type";
import { copyHeaderOptions, DEFINITION_KEYS, inertMembers, OVERRIDE_KEYS, PROPERTY_ENTRY_KEYS } from "./registry-file";

/**
 * The bytes of the registry file for these types. What the previous document held beside them and nobody here
 * understands stays in it, for the newer version or the plug-in that wrote it. Without `overrides` the previous
 * ones stay.
 */
export function serializeNoteTypeRegistry(
  definitions: NoteTypeDefinitions,
  previous: Readonly<PlainObject> | null,
  overrides?: BuiltinTypeOverrides,
): Uint8Array<ArrayBuffer> {
  const root = emptyRecord<unknown>();
  for (const [name, value] of Object.entries(previous ?? {})) {
    if (!name.startsWith(REGISTRY_RESERVED_PREFIX)) continue;
    if (name !== BUILTIN_OVERRIDES_KEY || !overrides) root[name] = copyPlain(value);
  }
  if (overrides) {
    const merged = mergeBuiltinOverridesForWrite(ownValue(previous, BUILTIN_OVERRIDES_KEY), overrides);
    if (merged) root[BUILTIN_OVERRIDES_KEY] = merged;
  }
  for (const [name, definition] of Object.entries(definitions)) {
    root[name] = writeKnownMembers(ownValue(previous, name), definition as unknown as PlainObject, DEFINITION_KEYS);
  }
  return new TextEncoder().encode(JSON.stringify(root, null, 2));
}

/** The overrides as the file holds them, or null when nothing is overridden. */
export function mergeBuiltinOverridesForWrite(previous: unknown, overrides: BuiltinTypeOverrides): PlainObject | null {
  const merged = emptyRecord<unknown>();
  for (const [type, override] of Object.entries(overrides)) {
    if (!OVERRIDE_KEYS.some((key) => override[key] !== undefined)) continue;
    const before = isPlainObject(previous) ? ownValue(previous, type) : undefined;
    merged[type] = writeKnownMembers(before, override as PlainObject, OVERRIDE_KEYS);
  }
  return Object.keys(merged).length > 0 ? merged : null;
}

/** A record with what the earlier one held beside the known members, followed by the new values of those. */
function writeKnownMembers(before: unknown, next: Readonly<PlainObject>, known: readonly string[]): PlainObject {
  const earlier = isPlainObject(before) ? before : {};
  const record = inertMembers(earlier, known) ?? emptyRecord<unknown>();
  for (const key of known) {
    const value = ownValue(next, key);
    if (value === undefined) continue;
    record[key] =
      key === "properties" && Array.isArray(value) ? writePropertyEntries(ownValue(earlier, key), value) : value;
  }
  return record;
}

function writePropertyEntries(before: unknown, entries: readonly TypePropertyEntry[]): PlainObject[] {
  const earlier = Array.isArray(before) ? before.filter(isPlainObject) : [];
  return entries.map((entry) => {
    const same = earlier.find((candidate) => candidate["key"] === entry.key) ?? {};
    const record = inertMembers(same, PROPERTY_ENTRY_KEYS) ?? emptyRecord<unknown>();
    record["key"] = entry.key;
    if (entry.create !== undefined) record["create"] = entry.create;
    return Object.assign(record, copyHeaderOptions(entry));
  });
}
