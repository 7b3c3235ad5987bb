/*
 * Wraps WebCrypto in a small set of operations on plain bytes: P-256 key agreement, HKDF,
 * AES-256-GCM, SHA-256 and Argon2id, the last of which comes from outside. The factory checks once
 * that the platform offers cryptography. Bad lengths and counts are refused here as
 * `SharingKeyError`, while failures of the platform itself reach the caller unchanged.
 */
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import { derivePasswordKey } from "../../vault/locked/password-key";
import { SharingKeyError } from "./sharing-key-error";

type Bytes = Uint8Array<ArrayBuffer>;

export const SHARE_KEY_BYTES = 32;
export const NONCE_BYTES = 12;
export const TAG_BYTES = 16;
/**
 * The whole shared x coordinate of P-256, which is 32 bytes. It is raw key agreement output, to be
 * put through a key derivation before it serves as a key.
 */
const AGREED_BITS = 256;

const ECDH: EcKeyImportParams = { name: "ECDH", namedCurve: "P-256" };

/** The platform's cryptography, as the keys of shares need it. What fails in there is passed on as it is. */
export interface CryptoPrimitives {
  randomBytes(count: number): Bytes;
  /** For agreeing on secrets. */
  generateP256KeyPair(): Promise<CryptoKeyPair>;
  exportPublicKeySpki(key: CryptoKey): Promise<Bytes>;
  exportPrivateKeyPkcs8(key: CryptoKey): Promise<Bytes>;
  importPublicKeySpki(spki: Uint8Array): Promise<CryptoKey>;
  /** The key never leaves the platform again. */
  importPrivateKeyPkcs8(pkcs8: Uint8Array): Promise<CryptoKey>;
  deriveP256Secret(privateKey: CryptoKey, publicKey: CryptoKey): Promise<Bytes>;
  deriveHkdfSha256(input: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): Promise<Bytes>;
  deriveArgon2id: DerivePasswordKey;
  /** The tag of 16 bytes stands behind the ciphertext. */
  aes256GcmEncrypt(key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array, bound: Uint8Array): Promise<Bytes>;
  aes256GcmDecrypt(key: Uint8Array, nonce: Uint8Array, ciphertext: Uint8Array, bound: Uint8Array): Promise<Bytes>;
  sha256(bytes: Uint8Array): Promise<Bytes>;
}

export interface CryptoPrimitiveOptions {
  readonly platform?: Partial<Pick<Crypto, "subtle" | "getRandomValues">>;
  readonly argon2id?: DerivePasswordKey;
}

export function createCryptoPrimitives({
  platform = globalThis.crypto,
  argon2id = derivePasswordKey,
}: CryptoPrimitiveOptions = {}): CryptoPrimitives {
  // `subtle` is missing in browser pages that are not a secure context, so this is checked before
  // any operation is handed out.
  const subtle = platform?.subtle;
  if (!subtle || !platform.getRandomValues) refuse("This device offers no cryptography.");
  const aes = (key: Uint8Array, usage: "encrypt" | "decrypt") => {
    // WebCrypto would also import 16 bytes, and quietly use AES-128 with them.
    if (key.length !== SHARE_KEY_BYTES) refuse(`A key must have ${SHARE_KEY_BYTES} bytes.`);
    return subtle.importKey("raw", owned(key), "AES-GCM", false, [usage]);
  };
  // Decryption must be given the same nonce and the same `bound` bytes as encryption, or it
  // rejects. The tag length is in bits here: 8 * 16 = 128.
  const gcm = (nonce: Uint8Array, bound: Uint8Array) => ({
    name: "AES-GCM",
    iv: owned(nonce),
    additionalData: owned(bound),
    tagLength: 8 * TAG_BYTES,
  });
  return {
    randomBytes(count) {
      if (!Number.isSafeInteger(count) || count < 1) refuse("Random bytes need a count.");
      // The platform fills at most 65,536 bytes in one call and throws beyond that.
      return platform.getRandomValues!(new Uint8Array(count));
    },
    // Extractable, as the private half has to be exported once to be sealed. A private key that
    // comes back through `importPrivateKeyPkcs8` is not, and exporting that one rejects.
    generateP256KeyPair: () => subtle.generateKey(ECDH, true, ["deriveBits"]),
    exportPublicKeySpki: async (key) => new Uint8Array(await subtle.exportKey("spki", key)),
    exportPrivateKeyPkcs8: async (key) => new Uint8Array(await subtle.exportKey("pkcs8", key)),
    // An ECDH public key takes no usages: WebCrypto rejects the import if the list names one.
    importPublicKeySpki: (spki) => subtle.importKey("spki", owned(spki), ECDH, false, []),
    importPrivateKeyPkcs8: (pkcs8) => subtle.importKey("pkcs8", owned(pkcs8), ECDH, false, ["deriveBits"]),
    deriveP256Secret: async (privateKey, publicKey) =>
      new Uint8Array(await subtle.deriveBits({ name: "ECDH", public: publicKey }, privateKey, AGREED_BITS)),
    async deriveHkdfSha256(input, salt, info, length) {
      const key = await subtle.importKey("raw", owned(input), "HKDF", false, ["deriveBits"]);
      const params = { name: "HKDF", hash: "SHA-256", salt: owned(salt), info: owned(info) };
      // `length` counts bytes and the platform wants bits, so 32 becomes 256. HKDF with SHA-256
      // yields at most 255 * 32 = 8,160 bytes.
      return new Uint8Array(await subtle.deriveBits(params, key, length * 8));
    },
    deriveArgon2id: argon2id,
    // The key is imported first, and the nonce, the bound bytes and the plaintext are read only
    // after that. A caller must leave them unchanged until the promise settles. A nonce must not
    // be used twice with one key.
    aes256GcmEncrypt: async (key, nonce, plaintext, bound) =>
      new Uint8Array(await subtle.encrypt(gcm(nonce, bound), await aes(key, "encrypt"), owned(plaintext))),
    aes256GcmDecrypt: async (key, nonce, ciphertext, bound) =>
      new Uint8Array(await subtle.decrypt(gcm(nonce, bound), await aes(key, "decrypt"), owned(ciphertext))),
    sha256: async (bytes) => new Uint8Array(await subtle.digest("SHA-256", owned(bytes))),
  };
}

/**
 * Returning `never` lets the compiler treat what was checked before the call as present
 * afterwards.
 */
function refuse(message: string): never {
  throw new SharingKeyError("invalid-input", message);
}

/** The platform's cryptography takes no shared memory, and none of our bytes lie in it. */
function owned(bytes: Uint8Array): Bytes {
  // Only the type changes. No copy is made, so later changes to the caller's array show through
  // here.
  return bytes as Bytes;
}
