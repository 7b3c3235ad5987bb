// Records read from files a person or another program wrote. Any text can be a key in them, `constructor` and
// `__proto__` included, so they are built without a prototype and asked only for what they own.

import { isPlainObject } from "../../../shared/json/values";

export { deepFreeze } from "../../../shared/json/values";

export type PlainRecord<T = unknown> = Readonly<Record<string, T>>;

/** An empty record in which every key is just a key. */
export function emptyRecord<T>(): Record<string, T> {
  return Object.create(null) as Record<string, T>;
}

export function recordFrom<T>(entries: Iterable<readonly [string, T]>): Record<string, T> {
  const record = emptyRecord<T>();
  for (const [key, value] of entries) record[key] = value;
  return record;
}

/** The value a record itself holds under the key, and never one it inherits. */
export function ownValue<T>(record: PlainRecord<T> | null | undefined, key: string): T | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

/**
 * The key under which a record holds a property. Some computers write an accent as a sign of its own, so `größe` may
 * stand there in another form than the one asked for.
 */
export function heldName(record: PlainRecord | null | undefined, name: string): string {
  if (!record || Object.hasOwn(record, name) || /^[\0-\x7f]*$/.test(name)) return name;
  const composed = name.normalize("NFC");
  for (const key in record) if (key.normalize("NFC") === composed) return key;
  return name;
}

/** A name as those compare it who take "Größe" and "größe" for one, however a computer put its letters together. */
export function lowerCaseName(name: string): string {
  const lower = name.toLowerCase();
  return /^[\0-\x7f]*$/.test(lower) ? lower : lower.normalize("NFC");
}

/** What a record holds for a property, in whichever form its name is written there. */
export function valueNamed<T>(record: PlainRecord<T> | null | undefined, name: string): T | undefined {
  return ownValue(record, heldName(record, name));
}

/** A copy that shares nothing with the original. */
export function copyPlain<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyPlain) as T;
  if (value instanceof Date) return new Date(value) as T;
  if (!isPlainObject(value)) return value;
  return recordFrom(Object.entries(value).map(([key, item]) => [key, copyPlain(item)] as const)) as T;
}

/** Whether lists and maps nest deeper than `levels`. Walks level by level, so no input can exhaust the stack. */
export function isDeeperThan(value: unknown, levels: number): boolean {
  let level: unknown[] = [value];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > levels) return true;
    level = level.flatMap((item) => (typeof item === "object" && item !== null ? Object.values(item) : []));
  }
  return false;
}
