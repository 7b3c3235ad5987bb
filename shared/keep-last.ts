/** Puts an entry last, and forgets the first one of more than `max`. */
export function keepLast<Key, Value>(all: Map<Key, Value>, key: Key, value: Value, max: number): void {
  all.delete(key);
  all.set(key, value);
  if (all.size > max) all.delete(all.keys().next().value!);
}
