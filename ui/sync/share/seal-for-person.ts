/*
 * Encrypts bytes so that the holder of one P-256 private key can open them, and opens such bytes
 * again. Sealing makes a new key pair, agrees on a secret between that and the recipient's public
 * key, and derives a key for AES from it; opening gets the same secret from the other two halves.
 * Salt, nonce and the new public key travel with the ciphertext. The context doesn't, so whoever
 * opens has to know it already.
 */
import { isSharingPublicKeyRecord, type SharingPublicKey } from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { sha256Hex } from "../../../shared/json/digest";
import { type CryptoPrimitives, NONCE_BYTES, SHARE_KEY_BYTES } from "./crypto-primitives";
import { SharingKeyError } from "./sharing-key-error";

/** Bytes that the private half of one public key opens, and nothing else. */
export interface SealedForPerson {
  readonly ephemeralPublicKeySpkiB64: string;
  readonly hkdfSaltB64: string;
  readonly nonceB64: string;
  readonly ciphertextB64: string;
}

const SALT_BYTES = 32;

/** Seals bytes for the owner of a public key. They open only where `context` is the same. */
export async function sealForPerson(
  primitives: CryptoPrimitives,
  recipient: SharingPublicKey,
  context: Uint8Array,
  plaintext: Uint8Array,
): Promise<SealedForPerson> {
  const publicKey = await importRecipientKey(primitives, recipient);
  // Only the public half gets into the result. Without the private half, whoever sealed the bytes
  // can't agree on the same secret later.
  const ephemeral = await primitives.generateP256KeyPair();
  const salt = primitives.randomBytes(SALT_BYTES);
  const nonce = primitives.randomBytes(NONCE_BYTES);
  // The context is used twice, for deriving the key and in the encryption, so a different one
  // fails when opening.
  const [spki, ciphertext] = await Promise.all([
    primitives.exportPublicKeySpki(ephemeral.publicKey),
    withAgreedKey(primitives, ephemeral.privateKey, publicKey, { salt, context }, (key) =>
      primitives.aes256GcmEncrypt(key, nonce, plaintext, context),
    ),
  ]);
  return {
    ephemeralPublicKeySpkiB64: toBase64(spki),
    hkdfSaltB64: toBase64(salt),
    nonceB64: toBase64(nonce),
    ciphertextB64: toBase64(ciphertext),
  };
}

/** Throws, whatever is wrong with it. */
export async function openAsPerson(
  primitives: CryptoPrimitives,
  privateKey: CryptoKey,
  context: Uint8Array,
  sealed: SealedForPerson,
): Promise<Uint8Array> {
  const [salt, nonce] = [fromBase64(sealed.hkdfSaltB64), fromBase64(sealed.nonceB64)];
  // `sealForPerson` makes no other sizes, so these are turned away before any key is imported or
  // derived.
  if (salt.length !== SALT_BYTES || nonce.length !== NONCE_BYTES) {
    throw new SharingKeyError("invalid-envelope", "What was sealed has parts of another size.");
  }
  const ephemeral = await primitives.importPublicKeySpki(fromBase64(sealed.ephemeralPublicKeySpkiB64));
  const ciphertext = fromBase64(sealed.ciphertextB64);
  return withAgreedKey(primitives, privateKey, ephemeral, { salt, context }, (key) =>
    primitives.aes256GcmDecrypt(key, nonce, ciphertext, context),
  );
}

/** What people compare to know that a key is really that of the other person. */
export function fingerprintOf(publicKeySpkiB64: string): string {
  return sha256Hex(fromBase64(publicKeySpkiB64));
}

/** Refuses keys that were replaced, and those that aren't what their fingerprint says. */
async function importRecipientKey(primitives: CryptoPrimitives, recipient: SharingPublicKey): Promise<CryptoKey> {
  const isUsable =
    isSharingPublicKeyRecord(recipient) &&
    recipient.replacedAt === null &&
    fingerprintOf(recipient.publicKeySpkiB64) === recipient.fingerprint;
  if (!isUsable) throw new SharingKeyError("invalid-public-key", "This person’s sharing key isn’t valid any more.");
  try {
    return await primitives.importPublicKeySpki(fromBase64(recipient.publicKeySpkiB64));
  } catch (cause) {
    throw new SharingKeyError("invalid-public-key", "This person’s sharing key can’t be read.", { cause });
  }
}

async function withAgreedKey<T>(
  primitives: CryptoPrimitives,
  privateKey: CryptoKey,
  publicKey: CryptoKey,
  { salt, context }: { readonly salt: Uint8Array; readonly context: Uint8Array },
  work: (key: Uint8Array) => Promise<T>,
): Promise<T> {
  const secret = await primitives.deriveP256Secret(privateKey, publicKey);
  // Declared out here so that `finally` can reach it. It stays null if the derivation fails.
  let key: Uint8Array | null = null;
  try {
    key = await primitives.deriveHkdfSha256(secret, salt, context, SHARE_KEY_BYTES);
    // The `await` is needed: with the bare promise returned, `finally` would overwrite the key
    // with zeros while `work` may still be using it.
    return await work(key);
  } finally {
    secret.fill(0);
    key?.fill(0);
  }
}
