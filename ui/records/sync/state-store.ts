/**
 * What a device remembers of its syncs, outside every vault: texts, numbers, lists, records and bytes under a scope,
 * which is a vault's or a share's id, and a key. Values come and go as copies.
 */
export interface SyncStateStore {
  /** Undefined when there is none. */
  get(scope: string, key: string): Promise<unknown>;
  /** Everything whose key begins with `prefix`, by UTF-16 code units, read many at a time. */
  entries(scope: string, prefix: string): AsyncIterable<readonly [key: string, value: unknown]>;
  /** How many there are, for whoever tells how far the reading is. Missing where nobody asks. */
  count?(scope: string, prefix: string): Promise<number>;
  /** All or nothing, on the disk once it resolves. Undefined deletes. */
  write(scope: string, changes: ReadonlyMap<string, unknown>): Promise<void>;
}
