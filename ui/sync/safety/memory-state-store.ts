import { compareText } from "../../../shared/json/values";
import type { SyncStateStore } from "../../records/sync/state-store";

/** The state of syncs for a run that leaves nothing behind: tests, and devices that are only played. */
export class MemorySyncStateStore implements SyncStateStore {
  private readonly scopes = new Map<string, Map<string, unknown>>();

  async get(scope: string, key: string): Promise<unknown> {
    return structuredClone(this.scopes.get(scope)?.get(key));
  }

  async *entries(scope: string, prefix: string): AsyncGenerator<readonly [string, unknown]> {
    const keys = [...(this.scopes.get(scope)?.keys() ?? [])].filter((key) => key.startsWith(prefix)).sort(compareText);
    for (const key of keys) {
      const value = this.scopes.get(scope)?.get(key);
      if (value !== undefined) yield [key, structuredClone(value)];
    }
  }

  async write(scope: string, changes: ReadonlyMap<string, unknown>): Promise<void> {
    const copies = structuredClone(changes);
    const records = this.scopes.get(scope) ?? new Map<string, unknown>();
    this.scopes.set(scope, records);
    for (const [key, value] of copies) {
      if (value === undefined) records.delete(key);
      else records.set(key, value);
    }
  }

  /** Loses the records of a scope whose keys begin like this. */
  forget(scope: string, prefix: string): void {
    const records = this.scopes.get(scope);
    for (const key of [...(records?.keys() ?? [])]) if (key.startsWith(prefix)) records!.delete(key);
  }

  /** A second store with the same state, as of a device that is set back to it later. */
  copy(): MemorySyncStateStore {
    const copy = new MemorySyncStateStore();
    for (const [scope, records] of this.scopes) copy.scopes.set(scope, structuredClone(records));
    return copy;
  }
}
