import type { SecretStore } from "../../platform/secrets/secret-store";
import { SHARE_KEY_BYTES } from "./crypto-primitives";
import type { SignedShareKeys } from "./workspace-metadata";

/** Keys of generations in use, and of one that is still being prepared. */
const ACTIVE = "share-key:";
const CANDIDATE = "share-key-candidate:";
/** The public key that signs them all. */
const OWNER = "share-owner-key:";

/** The keys of one share on this device, each generation's apart. They are lent, never given away. */
export class ShareGenerationKeyStore implements SignedShareKeys {
  constructor(
    private readonly secrets: SecretStore,
    readonly shareSpaceId: string,
    private readonly prefix: typeof ACTIVE | typeof CANDIDATE = ACTIVE,
  ) {}

  /** The keys that no generation uses yet. */
  candidates(): ShareGenerationKeyStore {
    return new ShareGenerationKeyStore(this.secrets, this.shareSpaceId, CANDIDATE);
  }

  /** Stores a copy. */
  async put(keyGeneration: number, key: Uint8Array): Promise<void> {
    if (!(key instanceof Uint8Array) || key.length !== SHARE_KEY_BYTES) {
      throw new TypeError("ShareGenerationKeyStore: invalid share key");
    }
    await this.secrets.put(this.entry(keyGeneration), key);
  }

  async has(keyGeneration: number): Promise<boolean> {
    const key = await this.read(keyGeneration);
    key?.fill(0);
    return key !== null;
  }

  /** The key is overwritten as soon as the work has ended. */
  async withKey<T>(keyGeneration: number, work: (key: Uint8Array) => Promise<T>): Promise<T> {
    const key = await this.read(keyGeneration);
    if (!key) throw new Error("ShareGenerationKeyStore: share key is unavailable");
    try {
      return await work(key);
    } finally {
      key.fill(0);
    }
  }

  /** The candidate becomes the generation's key. What was interrupted can be repeated. */
  async promote(keyGeneration: number): Promise<void> {
    const candidates = this.candidates();
    await candidates.withKey(keyGeneration, (key) => this.put(keyGeneration, key));
    await candidates.delete(keyGeneration);
  }

  delete(keyGeneration: number): Promise<void> {
    return this.secrets.delete(this.entry(keyGeneration));
  }

  async ownerKey(): Promise<string | null> {
    const key = await this.secrets.get(OWNER + this.shareSpaceId);
    return key && new TextDecoder().decode(key);
  }

  rememberOwnerKey(publicKeySpkiB64: string): Promise<void> {
    return this.secrets.put(OWNER + this.shareSpaceId, new TextEncoder().encode(publicKeySpkiB64));
  }

  private async read(keyGeneration: number): Promise<Uint8Array | null> {
    const key = await this.secrets.get(this.entry(keyGeneration));
    if (!key || key.length === SHARE_KEY_BYTES) return key;
    key.fill(0);
    throw new Error("ShareGenerationKeyStore: stored share key is malformed");
  }

  private entry(keyGeneration: number): string {
    return `${this.prefix}${keyGeneration}:${this.shareSpaceId}`;
  }
}
