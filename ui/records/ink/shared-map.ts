/** So many entries may differ from the shared ones before they are copied. */
const MAX_EDITS = 64;

/**
 * A map that never changes. One that is made from another shares its entries, so that an edit of a page with thousands
 * of words costs no copy of what is known of them.
 */
export class SharedMap<Value> implements ReadonlyMap<string, Value> {
  private constructor(
    private readonly shared: ReadonlyMap<string, Value>,
    /** Later entries; undefined for those that are gone. */
    private readonly edits: ReadonlyMap<string, Value | undefined>,
    readonly size: number,
  ) {}

  static of<Value>(entries: ReadonlyMap<string, Value>): SharedMap<Value> {
    return entries instanceof SharedMap ? entries : new SharedMap(entries, new Map(), entries.size);
  }

  /** The same map with some entries set, or taken out with undefined. */
  with(changes: ReadonlyMap<string, Value | undefined>): SharedMap<Value> {
    if (changes.size === 0) return this;
    if (this.edits.size + changes.size > MAX_EDITS) {
      const entries = new Map(this.shared);
      for (const [key, value] of [...this.edits, ...changes]) {
        if (value === undefined) entries.delete(key);
        else entries.set(key, value);
      }
      return SharedMap.of(entries);
    }
    const edits = new Map(this.edits);
    let { size } = this;
    for (const [key, value] of changes) {
      size += Number(value !== undefined) - Number(this.has(key));
      edits.set(key, value);
    }
    return new SharedMap(this.shared, edits, size);
  }

  get(key: string): Value | undefined {
    if (this.edits.size > 0 && this.edits.has(key)) return this.edits.get(key);
    return this.shared.get(key);
  }

  has(key: string): boolean {
    return this.get(key) !== undefined;
  }

  *entries(): MapIterator<[string, Value]> {
    for (const entry of this.shared) if (!this.edits.has(entry[0])) yield entry;
    for (const [key, value] of this.edits) if (value !== undefined) yield [key, value];
  }

  [Symbol.iterator](): MapIterator<[string, Value]> {
    return this.entries();
  }

  *keys(): MapIterator<string> {
    for (const [key] of this) yield key;
  }

  *values(): MapIterator<Value> {
    for (const [, value] of this) yield value;
  }

  forEach(visit: (value: Value, key: string, map: ReadonlyMap<string, Value>) => void): void {
    for (const [key, value] of this) visit(value, key, this);
  }
}
