/**
 * Note ids by a key, in the order in which they came. Nearly all keys of an index, such as titles, have one note,
 * which then takes no set of its own.
 */
export class IdBuckets<Key> {
  private readonly buckets = new Map<Key, string | Set<string>>();

  add(key: Key, id: string): void {
    const bucket = this.buckets.get(key);
    if (bucket === undefined) this.buckets.set(key, id);
    else if (typeof bucket !== "string") bucket.add(id);
    else if (bucket !== id) this.buckets.set(key, new Set([bucket, id]));
  }

  delete(key: Key, id: string): void {
    const bucket = this.buckets.get(key);
    if (bucket === id) this.buckets.delete(key);
    else if (typeof bucket === "object" && bucket.delete(id) && bucket.size === 0) this.buckets.delete(key);
  }

  ids(key: Key): Iterable<string> {
    const bucket = this.buckets.get(key);
    return bucket === undefined ? [] : typeof bucket === "string" ? [bucket] : bucket;
  }

  clear(): void {
    this.buckets.clear();
  }
}
