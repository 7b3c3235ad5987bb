/** Beyond this, looking through a list takes longer than asking a set. */
const MAX_LIST_LENGTH = 24;

/**
 * Note ids by a key, in the order in which they came. Nearly all keys of an index, such as titles, have one note or a
 * few, and a set for each would take most of the time and space.
 */
export class IdBuckets<Key> {
  private readonly buckets = new Map<Key, string | string[] | Set<string>>();

  add(key: Key, id: string): void {
    const bucket = this.buckets.get(key);
    if (bucket === undefined) this.buckets.set(key, id);
    else if (typeof bucket === "string") {
      if (bucket !== id) this.buckets.set(key, [bucket, id]);
    } else if (!Array.isArray(bucket)) bucket.add(id);
    else if (!bucket.includes(id)) {
      bucket.push(id);
      if (bucket.length > MAX_LIST_LENGTH) this.buckets.set(key, new Set(bucket));
    }
  }

  /**
   * Adds an id that was not there before, or was added just now. It spares the look through a long list, in which most
   * of the time for building an index would go.
   */
  append(key: Key, id: string): void {
    const bucket = this.buckets.get(key);
    if (!Array.isArray(bucket) || bucket.length >= MAX_LIST_LENGTH) this.add(key, id);
    else if (bucket[bucket.length - 1] !== id) bucket.push(id);
  }

  delete(key: Key, id: string): void {
    const bucket = this.buckets.get(key);
    if (bucket === id) this.buckets.delete(key);
    else if (Array.isArray(bucket)) {
      // A new list, so that whoever goes through the old one misses nothing.
      const rest = bucket.filter((other) => other !== id);
      if (rest.length === 0) this.buckets.delete(key);
      else if (rest.length < bucket.length) this.buckets.set(key, rest);
    } else if (typeof bucket === "object" && bucket.delete(id) && bucket.size === 0) this.buckets.delete(key);
  }

  ids(key: Key): Iterable<string> {
    const bucket = this.buckets.get(key);
    return bucket === undefined ? [] : typeof bucket === "string" ? [bucket] : bucket;
  }

  clear(): void {
    this.buckets.clear();
  }
}
