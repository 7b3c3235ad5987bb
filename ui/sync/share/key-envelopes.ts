/*
 * Seals a share's key, and the note that goes with an invitation, for one person's sharing key,
 * and opens both with the private half in `SharingKeyHandle`. Each side builds a context text by
 * itself from share, person and key identity, and hands it to the sealing or opening call. The two
 * texts have to agree byte for byte. A handle works until `close`; after that, both ways of
 * opening throw.
 */
import { bytesIn, filledTextUpTo, holding, isPositive, isText } from "../../../shared/account/checks";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import {
  isShareId,
  isShareKeyEnvelope,
  type ShareKeyEnvelope,
  type SharingKeyBundle,
  type SharingPublicKey,
} from "../../../shared/account/share-records";
import { type CryptoPrimitives, createCryptoPrimitives, SHARE_KEY_BYTES, TAG_BYTES } from "./crypto-primitives";
import { openAsPerson, type SealedForPerson, sealForPerson } from "./seal-for-person";
import { SharingKeyError } from "./sharing-key-error";

/** What a share's key is wrapped for. */
export interface ShareKeyContext {
  readonly shareSpaceId: string;
  readonly recipientUserId: string;
  readonly keyGeneration: number;
}

/**
 * The context's `recipientUserId` and the `userId` of `recipient` have to be the same person, or
 * wrapping throws.
 */
export interface ShareKeyToWrap extends ShareKeyContext {
  readonly primitives?: CryptoPrimitives;
  readonly shareKey: Uint8Array;
  readonly recipient: SharingPublicKey;
}

/** The owner's words that go with an invitation. */
export interface OfferNote {
  readonly folderName: string;
  readonly message: string;
}

export interface OfferNoteToSeal {
  readonly primitives?: CryptoPrimitives;
  readonly recipient: SharingPublicKey;
  readonly shareSpaceId: string;
  readonly note: OfferNote;
}

/**
 * The version lies readable beside the sealed parts, so that a note for another key can be turned
 * away before decrypting.
 */
interface SealedOfferNote extends SealedForPerson {
  readonly keyVersion: number;
}

/** Which key of a person something was sealed for. */
type KeyIdentity = Pick<SharingKeyBundle, "keyVersion" | "fingerprint">;

export function generateShareKey(primitives: CryptoPrimitives = createCryptoPrimitives()): Uint8Array {
  return primitives.randomBytes(SHARE_KEY_BYTES);
}

/** Seals a share's key so that one person alone gets it. */
export async function wrapShareKeyForRecipient(input: ShareKeyToWrap): Promise<ShareKeyEnvelope> {
  const { primitives = createCryptoPrimitives(), shareKey, recipient } = input;
  // Ids and generation are checked before anything is sealed, so no envelope is made that
  // `unwrapShareKey` would refuse for its context.
  const { shareSpaceId, recipientUserId, keyGeneration } = checked(input);
  if (shareKey.length !== SHARE_KEY_BYTES) throw new SharingKeyError("invalid-input", "A share’s key has 32 bytes.");
  // Without this, an envelope could name one person and be sealed with the key of another, and the
  // person named couldn't open it.
  if (recipient.userId !== recipientUserId) {
    throw new SharingKeyError("context-mismatch", "This sharing key belongs to somebody else.");
  }
  // `input` passes as the context here, and `recipient` gives the key version and fingerprint.
  // `unwrapShareKey` builds the same text from its own context and from the handle.
  const sealed = await sealForPerson(primitives, recipient, envelopeContext(input, recipient), shareKey);
  // The envelope has another name for the ciphertext; `unwrapShareKey` turns it back before
  // opening.
  const { ciphertextB64, ...parts } = sealed;
  return {
    formatVersion: 1,
    algorithm: "P256-HKDF-SHA256-AES256GCM",
    shareSpaceId,
    recipientUserId,
    recipientPublicKeyVersion: recipient.keyVersion,
    recipientKeyFingerprint: recipient.fingerprint,
    keyGeneration,
    ...parts,
    wrappedShareKeyB64: ciphertextB64,
  };
}

export async function sealOfferNote(input: OfferNoteToSeal): Promise<string> {
  const { primitives = createCryptoPrimitives(), recipient, shareSpaceId, note } = input;
  // The person comes from the key itself, so there are no two ids to compare. No generation goes
  // in: a note isn't tied to one.
  const context = offerContext({ shareSpaceId, recipientUserId: recipient.userId }, recipient);
  const plaintext = new TextEncoder().encode(JSON.stringify(note));
  const sealed: SealedOfferNote = {
    keyVersion: recipient.keyVersion,
    ...(await sealForPerson(primitives, recipient, context, plaintext)),
  };
  return JSON.stringify(sealed);
}

export interface SharingKeyHandleOptions {
  readonly primitives?: CryptoPrimitives;
}

/** The private half of this account's sharing key, while it is needed. The platform never gives out its bytes. */
export class SharingKeyHandle {
  readonly keyVersion: number;
  readonly fingerprint: string;
  readonly publicKeySpkiB64: string;
  private readonly primitives: CryptoPrimitives;

  /**
   * With null as the private key, the handle is closed from the start.
   */
  constructor(
    key: Pick<SharingKeyBundle, "keyVersion" | "fingerprint" | "publicKeySpkiB64">,
    private privateKey: CryptoKey | null,
    { primitives = createCryptoPrimitives() }: SharingKeyHandleOptions = {},
  ) {
    this.keyVersion = key.keyVersion;
    this.fingerprint = key.fingerprint;
    this.publicKeySpkiB64 = key.publicKeySpkiB64;
    this.primitives = primitives;
  }

  /** Gives the share's key, which the caller overwrites after use. */
  async unwrapShareKey(envelope: ShareKeyEnvelope, context: ShareKeyContext): Promise<Uint8Array> {
    // Fetched first, so a closed handle fails before the envelope is looked at. A `close` during
    // the awaiting below doesn't stop this call, which has its own reference.
    const privateKey = this.deviceHandle();
    checked(context);
    // AES-GCM adds a tag to the ciphertext, so a wrapped key has exactly one right length: the
    // key's 32 bytes and the tag.
    if (!isShareKeyEnvelope(envelope) || bytesIn(envelope.wrappedShareKeyB64) !== SHARE_KEY_BYTES + TAG_BYTES) {
      throw new SharingKeyError("invalid-envelope", "This share’s key was wrapped in another way.");
    }
    const { recipientPublicKeyVersion, recipientKeyFingerprint, wrappedShareKeyB64 } = envelope;
    // Compared before opening, so that the caller hears of another sharing key and not just of a
    // failed decryption.
    if (recipientPublicKeyVersion !== this.keyVersion || recipientKeyFingerprint !== this.fingerprint) {
      throw new SharingKeyError("recipient-key-mismatch", "The share’s key was wrapped for another sharing key.");
    }
    // What the envelope says of itself has to be what the caller asked for: one of generation 3 is
    // refused when 4 is expected.
    const names = ["shareSpaceId", "recipientUserId", "keyGeneration"] as const;
    if (names.some((name) => envelope[name] !== context[name])) {
      throw new SharingKeyError("context-mismatch", "This is the key of another share.");
    }
    const sealed = { ...envelope, ciphertextB64: wrappedShareKeyB64 };
    try {
      return await openAsPerson(this.primitives, privateKey, envelopeContext(context, this), sealed);
    } catch (cause) {
      // An error that already has a code keeps it. Whatever else goes wrong becomes
      // "unwrap-failed", with its cause.
      if (cause instanceof SharingKeyError) throw cause;
      throw new SharingKeyError("unwrap-failed", "The share’s key doesn’t open.", { cause });
    }
  }

  /** Null for whatever can't be read: an invitation is shown without its words then. */
  async openOfferNote(
    sealedNote: string,
    context: Pick<ShareKeyContext, "shareSpaceId" | "recipientUserId">,
  ): Promise<OfferNote | null> {
    // Outside the `try` on purpose: a closed handle throws here, while an unreadable note gives
    // null.
    const privateKey = this.deviceHandle();
    try {
      const sealed: unknown = JSON.parse(sealedNote);
      if (!isSealedOfferNote(sealed) || sealed.keyVersion !== this.keyVersion) return null;
      const plaintext = await openAsPerson(this.primitives, privateKey, offerContext(context, this), sealed);
      // With `fatal`, bytes that aren't UTF-8 throw and end as null, instead of turning into
      // replacement characters.
      const note: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(plaintext));
      // Copies just the two known fields, so anything else in the sealed JSON goes no further.
      return isOfferNote(note) ? { folderName: note.folderName, message: note.message } : null;
    } catch {
      return null;
    }
  }

  /** The platform's key, for the device to keep. */
  deviceHandle(): CryptoKey {
    if (!this.privateKey) throw new SharingKeyError("key-handle-closed", "The sharing key was put away.");
    return this.privateKey;
  }

  /**
   * Drops this handle's reference only: a key that `deviceHandle` gave out before goes on working.
   * Closing twice does no harm.
   */
  close(): void {
    this.privateKey = null;
  }
}

const isSealedText = filledTextUpTo(ACCOUNT_LIMITS.maxShareMetaLength);
const isSealedOfferNote = holding<SealedOfferNote>({
  keyVersion: isPositive,
  ephemeralPublicKeySpkiB64: isSealedText,
  hkdfSaltB64: isSealedText,
  nonceB64: isSealedText,
  ciphertextB64: isSealedText,
});
const isOfferNote = holding<OfferNote>({ folderName: isText, message: isText });

function checked<T extends ShareKeyContext>(context: T): T {
  const { shareSpaceId, recipientUserId, keyGeneration } = context;
  if (isShareId(shareSpaceId) && isShareId(recipientUserId) && isPositive(keyGeneration)) return context;
  throw new SharingKeyError("invalid-input", "A share’s key needs its share, person and generation.");
}

// Wrapped keys lie on servers for years: neither of these texts may ever change.

function envelopeContext(context: ShareKeyContext, { keyVersion, fingerprint }: KeyIdentity): Uint8Array {
  // The order of the parts counts as much as their values. The first one differs from that of an
  // offer, so neither text can pass for the other.
  const { shareSpaceId, recipientUserId, keyGeneration } = context;
  return encode(["quimbel share key 1", shareSpaceId, recipientUserId, keyGeneration, keyVersion, fingerprint]);
}

function offerContext(
  { shareSpaceId, recipientUserId }: Pick<ShareKeyContext, "shareSpaceId" | "recipientUserId">,
  { keyVersion, fingerprint }: KeyIdentity,
): Uint8Array {
  return encode(["quimbel share offer 1", shareSpaceId, recipientUserId, keyVersion, fingerprint]);
}

function encode(parts: readonly (string | number)[]): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(parts));
}
