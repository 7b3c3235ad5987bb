/** Keeps the secrets of this device, encrypted. Callers overwrite secret bytes with zeros once they need them no more. */
export interface SecretStore {
  get(key: string): Promise<Uint8Array | null>;
  /** Stores a copy. */
  put(key: string, bytes: Uint8Array): Promise<void>;
  delete(key: string): Promise<void>;
}
