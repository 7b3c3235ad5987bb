import { hasOwn, isPlainObject, type PlainObject } from "../../../shared/json/values";

/** What gives an entry of a registry, such as a tag, its colours. */
const COLOUR_KEYS = ["color", "bg", "colors"] as const;

/**
 * Gives the entries of a registry file the colours back that an older version of the application dropped when it
 * wrote the file. An entry that still says anything of its colour is left alone.
 */
export function preserveColourKeysOnMerge(earlier: Uint8Array | null | undefined, next: Uint8Array): Uint8Array {
  if (!earlier?.length || next.length === 0) return next;
  const before = readObject(earlier);
  const after = readObject(next);
  const carried = before && after && carryColourKeys(before, after);
  return carried ? new TextEncoder().encode(JSON.stringify(carried, null, 2)) : next;
}

function carryColourKeys(earlier: Readonly<PlainObject>, next: Readonly<PlainObject>): PlainObject | null {
  const rebuilt = new Map<string, PlainObject>();
  for (const [name, entry] of Object.entries(next)) {
    const before = hasOwn(earlier, name) ? earlier[name] : undefined;
    if (!isPlainObject(entry) || !isPlainObject(before) || hasOwn(entry, "color")) continue;
    if (typeof before["color"] !== "string" || before["color"] === "") continue;
    const missing = COLOUR_KEYS.filter((key) => !hasOwn(entry, key) && hasOwn(before, key));
    rebuilt.set(name, { ...entry, ...Object.fromEntries(missing.map((key) => [key, before[key]])) });
  }
  if (rebuilt.size === 0) return null;
  return Object.fromEntries(Object.entries(next).map(([name, entry]) => [name, rebuilt.get(name) ?? entry]));
}

function readObject(bytes: Uint8Array): PlainObject | null {
  try {
    const value: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isPlainObject(value) ? value : null;
  } catch {
    return null;
  }
}
