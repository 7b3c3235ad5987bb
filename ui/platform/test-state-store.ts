/*
 * Keeps values in a map under vault and key, copied on the way in and out, so that changing an
 * object afterwards leaves the stored value alone.
 */
import type { IStateStore } from "./state-store";

/** A device's store that ends with the test. */
export class MemoryStateStore implements IStateStore {
  readonly values = new Map<string, unknown>();

  async get(vaultId: string, key: string): Promise<unknown> {
    return structuredClone(this.values.get(`${vaultId} ${key}`));
  }

  async put(vaultId: string, key: string, value: unknown): Promise<void> {
    this.values.set(`${vaultId} ${key}`, structuredClone(value));
  }

  async delete(vaultId: string, key: string): Promise<void> {
    this.values.delete(`${vaultId} ${key}`);
  }

  async keep(vaultId: string, key: string, value: unknown): Promise<unknown> {
    // Nothing waits between check and write, so the first of two simultaneous calls wins.
    if (!this.values.has(`${vaultId} ${key}`)) await this.put(vaultId, key, value);
    return this.get(vaultId, key);
  }
}
