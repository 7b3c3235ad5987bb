import { type Check, holding, isPositive, isText } from "../../../shared/account/checks";
import type { ShareRoot } from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { sha256Hex } from "../../../shared/json/digest";
import { asPlainObject, jsonEqual } from "../../../shared/json/values";
import { emptyRecord, ownValue } from "../../note/properties/plain-data";
import type { SecretStore } from "../../platform/secrets/secret-store";
import { SHARE_KEYS_PATH } from "../../records/sync/constants";
import type { SyncHandle } from "../../records/sync/sync-handle";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { updateDocument } from "../../vault/data-layer/writing/vault-documents";
import { ShareGenerationKeyStore } from "./generation-keys";
import { createShareSigningKey, type ShareSigningKey } from "./generation-signature";
import { generateShareKey } from "./key-envelopes";
import { openRootMetadata, sealRootMetadata } from "./workspace-metadata";

export interface OwnerShareKeysPorts {
  readonly documents: Pick<VaultDataLayer, "reviseDocument">;
  readonly vault: Pick<SyncHandle, "encryptVaultSecret" | "decryptVaultSecret">;
  readonly secrets: SecretStore;
}

interface StoredGeneration {
  readonly keyGeneration: number;
  readonly sealedB64: string;
  /** By their fingerprints, the people besides the owner who may have it. */
  readonly knownTo?: unknown;
  /** Counts before the key is in use: the device that made it has given it to nobody yet, whomever `knownTo` names. */
  readonly isUngiven?: unknown;
}

/** By the digest of the key: two devices may have begun the same generation, and the server takes one of them. */
type StoredGenerations = Record<string, unknown>;

/**
 * The owner's side of a share's keys. A key lies in the vault before the server hears of it: no device that is lost, and
 * no server that answers with a key of its own, can come between the owner and the shared files.
 */
export class OwnerShareKeys {
  constructor(private readonly ports: OwnerShareKeysPorts) {}

  /** The keys that this device has of a share. */
  on(shareSpaceId: string): ShareGenerationKeyStore {
    return new ShareGenerationKeyStore(this.ports.secrets, shareSpaceId);
  }

  /** Makes what a new share begins with: the key that signs, and that of the first generation. */
  async create(shareSpaceId: string): Promise<void> {
    const signingKey = await createShareSigningKey();
    const { privateKeyPkcs8, publicKeySpkiB64 } = signingKey;
    const stored = { publicKeySpkiB64, sealedB64: await this.seal([shareSpaceId, "signing"], privateKeyPkcs8) };
    privateKeyPkcs8.fill(0);
    await this.update(shareSpaceId, (share) => {
      share["signing"] = stored;
    });
    await this.prepare(shareSpaceId, 1);
    await this.on(shareSpaceId).promote(1);
  }

  /**
   * Makes the key of a coming generation for the people with these fingerprints, and gives its SHA-256. It waits among the
   * candidates. One with which this device has begun is taken up again, unless somebody else may have that.
   */
  async prepare(shareSpaceId: string, keyGeneration: number, people: readonly string[] = []): Promise<string> {
    const candidates = this.on(shareSpaceId).candidates();
    const begun = await digestOf(candidates, keyGeneration);
    if (begun !== null && !(await this.isGivenToOthers(shareSpaceId, keyGeneration, people))) return begun;
    const key = generateShareKey();
    try {
      const digest = sha256Hex(key);
      const sealedB64 = await this.seal([shareSpaceId, keyGeneration], key);
      await this.updateGenerations(shareSpaceId, (generations) => {
        generations[digest] = { keyGeneration, sealedB64, isUngiven: true };
      });
      await candidates.put(keyGeneration, key);
      return digest;
    } finally {
      key.fill(0);
    }
  }

  /** Remembers who may have the key that was prepared. Belongs before it is wrapped for them. */
  async giveTo(shareSpaceId: string, keyGeneration: number, people: readonly string[]): Promise<void> {
    const digest = await digestOf(this.on(shareSpaceId).candidates(), keyGeneration);
    await this.updateGenerations(shareSpaceId, (generations) => {
      const stored = ownValue(generations, digest ?? "");
      if (!isStoredGeneration(stored)) return;
      const { isUngiven, knownTo, ...key } = stored;
      generations[digest!] = alsoKnownTo(isUngiven ? key : stored, people);
    });
  }

  /** Whether anybody but these people may have the key with which this device has begun a coming generation. */
  async isGivenToOthers(shareSpaceId: string, keyGeneration: number, people: readonly string[]): Promise<boolean> {
    const begun = await digestOf(this.on(shareSpaceId).candidates(), keyGeneration);
    const stored = begun === null ? null : await this.find(shareSpaceId, begun);
    return stored !== null && !stored.isUngiven && !knowing(stored).every((one) => people.includes(one));
  }

  /** Remembers that somebody may have every key that the share has had so far, and those that were begun. */
  letKnow(shareSpaceId: string, fingerprint: string): Promise<void> {
    return this.updateGenerations(shareSpaceId, (generations) => {
      for (const [digest, stored] of Object.entries(generations)) {
        if (isStoredGeneration(stored)) generations[digest] = alsoKnownTo(stored, [fingerprint]);
      }
    });
  }

  /** Whether anybody but these people may have the key that this device uses for a generation. */
  async isKnownToOthers(shareSpaceId: string, keyGeneration: number, people: readonly string[]): Promise<boolean> {
    if (await this.isReplaced(shareSpaceId, keyGeneration)) return true;
    const digest = await digestOf(this.on(shareSpaceId), keyGeneration);
    const stored = digest === null ? null : await this.find(shareSpaceId, digest);
    return stored !== null && !knowing(stored).every((one) => people.includes(one));
  }

  /** Whoever may have any of the share's keys. */
  async everybody(shareSpaceId: string): Promise<ReadonlySet<string>> {
    const stored = Object.values(asPlainObject((await this.read(shareSpaceId))["generations"]));
    return new Set(stored.filter(isStoredGeneration).flatMap(knowing));
  }

  private async find(shareSpaceId: string, digest: string): Promise<StoredGeneration | null> {
    const stored = ownValue(asPlainObject((await this.read(shareSpaceId))["generations"]), digest);
    return isStoredGeneration(stored) ? stored : null;
  }

  /**
   * Has this device use the key with which a root was sealed: the one that the server's generation really has. False
   * when the vault holds none that opens it; it may still be on its way from another device.
   */
  async install(root: ShareRoot): Promise<boolean> {
    const { shareSpaceId, keyGeneration } = root;
    const keys = this.on(shareSpaceId);
    const share = await this.read(shareSpaceId);
    const signer = readSigning(share)?.publicKeySpkiB64;
    for (const stored of Object.values(asPlainObject(share["generations"]))) {
      if (!isStoredGeneration(stored) || stored.keyGeneration !== keyGeneration) continue;
      const key = await this.open([shareSpaceId, keyGeneration], stored.sealedB64);
      try {
        const lent = { withKey: <T>(_: number, work: (key: Uint8Array) => Promise<T>) => work(key) };
        const opened = await openRootMetadata(lent, root).catch(() => null);
        if (!opened || opened.publicKeySpkiB64 !== signer) continue;
        await keys.put(keyGeneration, key);
        return true;
      } finally {
        key.fill(0);
      }
    }
    return false;
  }

  /** Seals the name of a root with a key of this device. */
  async sealRoot(
    root: Omit<ShareRoot, "encryptedMetadataB64">,
    name: string,
    keys: ShareGenerationKeyStore = this.on(root.shareSpaceId),
  ): Promise<string> {
    const signing = readSigning(await this.read(root.shareSpaceId));
    if (!signing)
      throw new Error("The key that signs this share is missing. It may still be on its way to this device.");
    const privateKeyPkcs8 = await this.open([root.shareSpaceId, "signing"], signing.sealedB64);
    const signingKey: ShareSigningKey = { privateKeyPkcs8, publicKeySpkiB64: signing.publicKeySpkiB64 };
    try {
      return await sealRootMetadata(keys, root, name, signingKey);
    } finally {
      privateKeyPkcs8.fill(0);
    }
  }

  /** The public key that signs the share's keys. All members remember it. Null if the vault doesn't have it yet. */
  async signer(shareSpaceId: string): Promise<string | null> {
    return readSigning(await this.read(shareSpaceId))?.publicKeySpkiB64 ?? null;
  }

  /** Whether the share has had newer keys than this one since. Devices may still hold it, also those of former members. */
  async isReplaced(shareSpaceId: string, keyGeneration: number): Promise<boolean> {
    const { generations, newest } = await this.read(shareSpaceId);
    // Where two devices changed the keys at once, one that was forgotten may be back.
    if (isPositive(newest) && newest > keyGeneration) return true;
    const stored = Object.values(asPlainObject(generations)).filter(isStoredGeneration);
    return stored.length > 0 && stored.every((one) => one.keyGeneration > keyGeneration);
  }

  /** This generation is in use: forgets the keys of those before it, which never may be again. */
  forgetBefore(shareSpaceId: string, keyGeneration: number): Promise<void> {
    return this.update(shareSpaceId, (share) => {
      const isLeft = (stored: unknown) => !isStoredGeneration(stored) || stored.keyGeneration >= keyGeneration;
      const left = Object.entries(asPlainObject(share["generations"])).filter(([, stored]) => isLeft(stored));
      share["generations"] = Object.fromEntries(left);
      share["newest"] = Math.max(keyGeneration, isPositive(share["newest"]) ? share["newest"] : 0);
    });
  }

  /** For a share that is no more. */
  forget(shareSpaceId: string): Promise<void> {
    return updateDocument(this.ports.documents, SHARE_KEYS_PATH, (document) => {
      const changed = Object.hasOwn(document, shareSpaceId);
      delete document[shareSpaceId];
      return { changed, value: undefined };
    });
  }

  private read(shareSpaceId: string): Promise<Readonly<Record<string, unknown>>> {
    return updateDocument(this.ports.documents, SHARE_KEYS_PATH, (document) => ({
      changed: false,
      value: asPlainObject(ownValue(document, shareSpaceId)),
    }));
  }

  private updateGenerations(shareSpaceId: string, change: (generations: StoredGenerations) => void): Promise<void> {
    return this.update(shareSpaceId, (share) => {
      const generations: StoredGenerations = { ...asPlainObject(share["generations"]) };
      change(generations);
      share["generations"] = generations;
    });
  }

  private update(shareSpaceId: string, change: (share: Record<string, unknown>) => void): Promise<void> {
    return updateDocument(this.ports.documents, SHARE_KEYS_PATH, (document) => {
      const before = ownValue(document, shareSpaceId);
      const share = Object.assign(emptyRecord<unknown>(), before);
      change(share);
      document[shareSpaceId] = share;
      return { changed: !jsonEqual(before, share), value: undefined };
    });
  }

  private async seal(name: readonly [string, string | number], key: Uint8Array): Promise<string> {
    return toBase64(await this.ports.vault.encryptVaultSecret(bindingOf(name), key));
  }

  private open(name: readonly [string, string | number], sealedB64: string): Promise<Uint8Array> {
    return this.ports.vault.decryptVaultSecret(bindingOf(name), fromBase64(sealedB64));
  }
}

const isStoredGeneration: Check<StoredGeneration> = holding<Omit<StoredGeneration, "knownTo" | "isUngiven">>({
  keyGeneration: isPositive,
  sealedB64: isText,
});

function knowing({ knownTo }: StoredGeneration): readonly string[] {
  return Object.keys(asPlainObject(knownTo));
}

function alsoKnownTo(stored: StoredGeneration, people: readonly string[]): StoredGeneration {
  return { ...stored, knownTo: Object.fromEntries([...knowing(stored), ...people].map((one) => [one, true])) };
}

async function digestOf(keys: ShareGenerationKeyStore, keyGeneration: number): Promise<string | null> {
  return (await keys.has(keyGeneration)) ? keys.withKey(keyGeneration, async (key) => sha256Hex(key)) : null;
}

interface StoredSigningKey {
  readonly publicKeySpkiB64: string;
  readonly sealedB64: string;
}

const isStoredSigningKey = holding<StoredSigningKey>({ publicKeySpkiB64: isText, sealedB64: isText });

function readSigning(share: Readonly<Record<string, unknown>>): StoredSigningKey | null {
  const { signing } = share;
  return isStoredSigningKey(signing) ? signing : null;
}

/** A key opens only as what it was sealed as. The text may never change. */
function bindingOf([shareSpaceId, use]: readonly [string, string | number]): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(["quimbel own share key 1", shareSpaceId, use]));
}
