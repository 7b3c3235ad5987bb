/*
 * Makes a P-256 key pair whose private half is sealed with AES-GCM under a key that Argon2id
 * derives from the password, and opens it again. Sealing and opening both take the derived key
 * from `withPasswordKey` and the authenticated context from `bindingOf`, so they have to agree on
 * each field that is bound. Opening checks the public half first, then decrypts, then imports the
 * private key into a handle.
 */
import { isPositive } from "../../../shared/account/checks";
import {
  isSharingKeyBundle,
  isSharingPublicKeyRecord,
  type SealedSharingPrivateKey,
  type SharingKeyBundle,
  type SharingPublicKey,
} from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import {
  ARGON2ID_DEFAULTS,
  type Argon2idParameters,
  isEnoughPasswordWork,
  PASSWORD_SALT_BYTES,
} from "../../records/locked-notes/password-derivation";
import { type CryptoPrimitives, createCryptoPrimitives, NONCE_BYTES } from "./crypto-primitives";
import { SharingKeyHandle } from "./key-envelopes";
import { fingerprintOf } from "./seal-for-person";
import { SharingKeyError } from "./sharing-key-error";

export interface SharingKeyOptions {
  readonly primitives?: CryptoPrimitives;
  /** One higher for each key that replaces another. */
  readonly keyVersion?: number;
  readonly kdfParams?: Argon2idParameters;
}

/** Makes an account's key pair for sharing. The server keeps it, and the account's password opens it. */
export async function generateSharingKeyBundle(
  password: string,
  { primitives = createCryptoPrimitives(), keyVersion = 1, kdfParams = ARGON2ID_DEFAULTS }: SharingKeyOptions = {},
): Promise<SharingKeyBundle> {
  // `checkPublicHalf` makes the same demand on the password work, so a bundle sealed with less
  // could not be opened later.
  if (!isPositive(keyVersion) || !isEnoughPasswordWork(kdfParams)) {
    throw new SharingKeyError("invalid-input", "A sharing key needs a version and a well protected password.");
  }
  const pair = await primitives.generateP256KeyPair();
  const publicKeySpkiB64 = toBase64(await primitives.exportPublicKeySpki(pair.publicKey));
  const salt = primitives.randomBytes(PASSWORD_SALT_BYTES);
  // AES-GCM must not meet the same key and nonce twice. A new salt and a new nonce for each bundle
  // see to that even if the password stays the same.
  const nonce = primitives.randomBytes(NONCE_BYTES);
  const { memMiB, iters, parallelism } = kdfParams;
  // The ciphertext is left out because this header is itself part of what the encryption
  // authenticates.
  const header: Omit<SealedSharingPrivateKey, "ciphertextB64"> = {
    formatVersion: 1,
    algorithm: "ARGON2ID-AES256GCM",
    plaintextEncoding: "PKCS8-DER",
    kdf: "Argon2id",
    kdfParams: { memMiB, iters, parallelism, version: 19 },
    saltB64: toBase64(salt),
    nonceB64: toBase64(nonce),
  };
  const open = {
    formatVersion: 1,
    keyVersion,
    algorithm: "ECDH-P256",
    publicKeyEncoding: "SPKI-DER",
    publicKeySpkiB64,
    fingerprint: fingerprintOf(publicKeySpkiB64),
  } as const;
  const privateKey = await primitives.exportPrivateKeyPkcs8(pair.privateKey);
  try {
    // Awaited within the `try`, since `finally` zeroes the private key bytes that the encryption
    // reads.
    const ciphertext = await withPasswordKey(primitives, password, header, (key) =>
      primitives.aes256GcmEncrypt(key, nonce, privateKey, bindingOf({ ...open, encryptedPrivateKey: header })),
    );
    return { ...open, encryptedPrivateKey: { ...header, ciphertextB64: toBase64(ciphertext) } };
  } finally {
    privateKey.fill(0);
  }
}

/** Opens the account's sharing key. Whoever gets it closes it after use. */
export async function unlockSharingKeyBundle(
  bundle: SharingKeyBundle,
  password: string,
  primitives: CryptoPrimitives = createCryptoPrimitives(),
): Promise<SharingKeyHandle> {
  const pkcs8 = await decryptSharingPrivateKey(bundle, password, primitives);
  try {
    // The import has to be finished before `finally` zeroes its input, hence the `await` in the
    // argument.
    return new SharingKeyHandle(bundle, await primitives.importPrivateKeyPkcs8(pkcs8), { primitives });
  } finally {
    pkcs8.fill(0);
  }
}

async function decryptSharingPrivateKey(
  bundle: SharingKeyBundle,
  password: string,
  primitives: CryptoPrimitives,
): Promise<Uint8Array> {
  // Comes before the slow derivation, and lets a damaged bundle be told apart from a wrong
  // password.
  await checkPublicHalf(bundle, primitives);
  const sealed = bundle.encryptedPrivateKey;
  try {
    // Without `await`, a rejected decryption would pass by the `catch` below and reach the caller
    // unchanged.
    return await withPasswordKey(primitives, password, sealed, (key) =>
      primitives.aes256GcmDecrypt(
        key,
        fromBase64(sealed.nonceB64),
        fromBase64(sealed.ciphertextB64),
        bindingOf(bundle),
      ),
    );
  } catch (cause) {
    // Keeps the "invalid-input" that `withPasswordKey` throws for an empty password. Other
    // failures, such as a GCM tag that doesn't match, become "unlock-failed" with their cause.
    if (cause instanceof SharingKeyError) throw cause;
    throw new SharingKeyError("unlock-failed", "This password doesn’t open your sharing key.", { cause });
  }
}

async function checkPublicHalf(bundle: SharingKeyBundle, primitives: CryptoPrimitives): Promise<void> {
  // Only a bundle that passes each check returns from here. A failed condition and a throw, such
  // as from importing a malformed key, both end in the one error at the bottom. The shape is
  // checked first because the other conditions read its fields.
  try {
    if (
      isSharingKeyBundle(bundle) &&
      isEnoughPasswordWork(bundle.encryptedPrivateKey.kdfParams) &&
      fingerprintOf(bundle.publicKeySpkiB64) === bundle.fingerprint
    ) {
      await primitives.importPublicKeySpki(fromBase64(bundle.publicKeySpkiB64));
      return;
    }
  } catch {
    // Refused below.
  }
  throw new SharingKeyError("invalid-bundle", "The server’s copy of your sharing key is damaged.");
}

/** What others see of an account's key. */
export function toSharingPublicKeyRecord(
  {
    keyVersion,
    publicKeySpkiB64,
    fingerprint,
  }: Pick<SharingKeyBundle, "keyVersion" | "publicKeySpkiB64" | "fingerprint">,
  userId: string,
  createdAt = 0,
  replacedAt: number | null = null,
): SharingPublicKey {
  const record: SharingPublicKey = {
    formatVersion: 1,
    userId,
    keyVersion,
    algorithm: "ECDH-P256",
    encoding: "SPKI-DER",
    publicKeySpkiB64,
    fingerprint,
    createdAt,
    replacedAt,
  };
  // Checked once it is complete, so an unfit `userId` or time from the caller throws here and
  // doesn't get out in a record.
  if (isSharingPublicKeyRecord(record)) return record;
  throw new SharingKeyError("invalid-input", "A public key needs its account and time.");
}

async function withPasswordKey<T>(
  primitives: CryptoPrimitives,
  password: string,
  { saltB64, kdfParams }: Pick<SealedSharingPrivateKey, "saltB64" | "kdfParams">,
  work: (key: Uint8Array) => Promise<T>,
): Promise<T> {
  if (password === "") throw new SharingKeyError("invalid-input", "Enter the password of your account.");
  const { memMiB, iters, parallelism } = kdfParams;
  // The stored parameters carry a `version` as well. It isn't passed to the derivation, but
  // `bindingOf` includes it.
  const params = { memMiB, iters, parallelism };
  const key = await primitives.deriveArgon2id({ password, salt: fromBase64(saltB64), params });
  try {
    // `await` keeps the derived key intact until `work` has settled; a bare `return` would let
    // `finally` zero it while it is in use.
    return await work(key);
  } finally {
    key.fill(0);
  }
}

/**
 * Lets `bindingOf` take a bundle that has no ciphertext yet, as in sealing, and also a complete
 * one, as in opening.
 */
type Bound = Omit<SharingKeyBundle, "encryptedPrivateKey"> & {
  readonly encryptedPrivateKey: Omit<SealedSharingPrivateKey, "ciphertextB64">;
};

/** The private key opens only beside this public half, and with this much work. The text may never change. */
function bindingOf(bundle: Bound): Uint8Array {
  const { algorithm, plaintextEncoding, kdf, kdfParams, saltB64 } = bundle.encryptedPrivateKey;
  // Order and number of the parts matter, as both sides must produce the same bytes. JSON keeps
  // neighbours apart: 12 and 3 give `12,3`, while 1 and 23 give `1,23`. The public key enters
  // through its fingerprint, which `checkPublicHalf` has compared with the key before anything is
  // decrypted.
  const parts = [
    "quimbel sharing key 1",
    bundle.formatVersion,
    bundle.keyVersion,
    bundle.algorithm,
    bundle.publicKeyEncoding,
    plaintextEncoding,
    bundle.fingerprint,
    algorithm,
    kdf,
    kdfParams.memMiB,
    kdfParams.iters,
    kdfParams.parallelism,
    kdfParams.version,
    saltB64,
  ];
  return new TextEncoder().encode(JSON.stringify(parts));
}
