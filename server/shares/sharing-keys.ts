import { createHash } from "node:crypto";
import type { SharingKeyState } from "../../shared/account/calls";
import type { RegisteredSharingKey } from "../../shared/account/share-calls";
import type { ShareKeyEnvelope, SharingKeyBundle, SharingPublicKey } from "../../shared/account/share-records";
import { CallError } from "../call-error";
import type { World } from "../ports";
import type { AccountRecords } from "../records/account-records";
import type { SharingKeyRecords, StoredSharingKey } from "../records/sharing-key-records";

export interface SharingKeysOptions {
  readonly records: SharingKeyRecords;
  readonly accounts: AccountRecords;
  readonly world: World;
  /** Others can invite somebody from now on, or have to do so anew. */
  onNewKey(userId: string): void;
}

/** The key pair of each account. Others wrap the keys of shares for its public half, and only its password opens it. */
export class SharingKeys {
  private readonly records: SharingKeyRecords;

  constructor(private readonly options: SharingKeysOptions) {
    this.records = options.records;
  }

  state(userId: string): SharingKeyState {
    const key = this.records.key(userId);
    if (!key) return "not-registered";
    return key.isLost === 1 ? "replacement-required" : "ready";
  }

  own(userId: string): RegisteredSharingKey {
    const key = this.records.key(userId);
    if (!key) throw new CallError("not_found", "This account has no sharing key yet.");
    return toRegistered(key);
  }

  /** Whoever hasn't shown that an address is theirs takes part in nothing. */
  register(userId: string, bundle: SharingKeyBundle): RegisteredSharingKey {
    const { accounts } = this.options;
    if ((accounts.byId(userId)?.emailVerifiedAt ?? null) === null) {
      throw new CallError("email_unverified", "Please confirm your e-mail address first.");
    }
    const existing = this.records.key(userId);
    if (existing && existing.bundle !== JSON.stringify(bundle)) {
      throw new CallError("state_changed", "This account has a sharing key already.");
    }
    return existing ? toRegistered(existing) : this.put(userId, bundle);
  }

  /** A new key in place of one that the account's new password doesn't open. */
  replace(userId: string, bundle: SharingKeyBundle): RegisteredSharingKey {
    const existing = this.records.key(userId);
    if (existing?.bundle === JSON.stringify(bundle)) return toRegistered(existing);
    if (existing?.isLost !== 1 || bundle.keyVersion !== existing.keyVersion + 1) {
      throw new CallError("state_changed", "The sharing key of this account isn't to be replaced.");
    }
    return this.put(userId, bundle);
  }

  /** The account has a new password. */
  markLost(userId: string): void {
    this.records.markLost(userId);
  }

  /** What others may wrap for; undefined without a key. */
  publicKey(userId: string): SharingPublicKey | undefined {
    const key = this.records.key(userId);
    if (!key) return undefined;
    const { keyVersion, publicKeySpkiB64, fingerprint } = JSON.parse(key.bundle) as SharingKeyBundle;
    return {
      formatVersion: 1,
      userId,
      keyVersion,
      algorithm: "ECDH-P256",
      encoding: "SPKI-DER",
      publicKeySpkiB64,
      fingerprint,
      createdAt: key.createdAt,
      replacedAt: null,
    };
  }

  /** Refuses an envelope that isn't for the newest key of somebody, or for another generation of another share. */
  checkEnvelope(
    envelope: ShareKeyEnvelope,
    expected: { readonly userId: string; readonly shareId: string; readonly generation: number },
  ): void {
    const key = this.records.key(expected.userId);
    const isRight =
      key !== undefined &&
      envelope.recipientUserId === expected.userId &&
      envelope.recipientPublicKeyVersion === key.keyVersion &&
      envelope.recipientKeyFingerprint === key.fingerprint &&
      envelope.shareSpaceId === expected.shareId &&
      envelope.keyGeneration === expected.generation;
    if (!isRight) throw new CallError("state_changed", "The folder's key was sealed for somebody else.");
  }

  private put(userId: string, bundle: SharingKeyBundle): RegisteredSharingKey {
    const { keyVersion, fingerprint, publicKeySpkiB64 } = bundle;
    const publicKey = Buffer.from(publicKeySpkiB64, "base64");
    if (createHash("sha256").update(publicKey).digest("hex") !== fingerprint) {
      throw new CallError("bad_request", "The fingerprint isn't that of the key.");
    }
    const createdAt = this.options.world.now();
    this.records.put({ userId, keyVersion, fingerprint, bundle: JSON.stringify(bundle), isLost: 0, createdAt });
    this.options.onNewKey(userId);
    return { bundle, createdAt };
  }
}

function toRegistered({ bundle, createdAt }: StoredSharingKey): RegisteredSharingKey {
  return { bundle: JSON.parse(bundle) as SharingKeyBundle, createdAt };
}
