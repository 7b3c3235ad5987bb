import { fromBase64, toBase64 } from "../../../shared/base64";

/** The mobile bridge's secure storage of text values. */
export interface SecureStoragePlugin {
  get(request: { key: string }): Promise<{ value: string }>;
  set(request: { key: string; value: string }): Promise<unknown>;
  remove(request: { key: string }): Promise<unknown>;
}

/** Keeps a device's secrets in the secure storage of its system. */
export class MobileSecretStore {
  constructor(private readonly storage: SecureStoragePlugin) {}

  /** The stored bytes; null when there are none, or none that can be read. */
  async get(key: string): Promise<Uint8Array | null> {
    try {
      const { value } = await this.storage.get({ key });
      return fromBase64(value);
    } catch {
      return null;
    }
  }

  async put(key: string, bytes: Uint8Array): Promise<void> {
    await this.storage.set({ key, value: toBase64(bytes) });
  }

  async delete(key: string): Promise<void> {
    await this.storage.remove({ key }).catch(() => {});
  }
}
