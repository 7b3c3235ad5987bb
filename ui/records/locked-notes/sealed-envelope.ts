/** Bytes of the nonce that every envelope begins with. */
const NONCE_LENGTH = 12;
/** Bytes of the tag that it ends with. */
const TAG_LENGTH = 16;

export interface SealOptions {
  /** Replaces the secure random source. */
  readonly randomBytes?: (count: number) => Uint8Array;
}

/**
 * Encrypts bytes so that only the same key opens them and any change shows: a fresh nonce, then the AES-GCM
 * ciphertext with its tag. `additionalData` is protected as well but not stored; whoever opens the envelope
 * has to know it.
 */
export async function sealEnvelope(
  key: Uint8Array,
  plaintext: Uint8Array,
  additionalData?: Uint8Array,
  { randomBytes = secureRandomBytes }: SealOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const aesKey = await usableKey(key);
  const drawn: unknown = randomBytes(NONCE_LENGTH);
  if (!(drawn instanceof Uint8Array) || drawn.length !== NONCE_LENGTH) {
    throw new Error(`envelope random source must return ${NONCE_LENGTH} bytes`);
  }
  const sealed = await crypto.subtle.encrypt(parameters(owned(drawn), additionalData), aesKey, owned(plaintext));
  const envelope = new Uint8Array(NONCE_LENGTH + sealed.byteLength);
  envelope.set(drawn);
  envelope.set(new Uint8Array(sealed), NONCE_LENGTH);
  return envelope;
}

/** Gives the bytes back, or throws: on another key, other additional data or a single changed bit. */
export async function openEnvelope(
  key: Uint8Array,
  envelope: Uint8Array,
  additionalData?: Uint8Array,
): Promise<Uint8Array<ArrayBuffer>> {
  if (envelope.length < NONCE_LENGTH + TAG_LENGTH) throw new Error("envelope too short");
  const aesKey = await usableKey(key);
  const nonce = new Uint8Array(envelope.subarray(0, NONCE_LENGTH));
  const sealed = owned(envelope.subarray(NONCE_LENGTH));
  return new Uint8Array(await crypto.subtle.decrypt(parameters(nonce, additionalData), aesKey, sealed));
}

interface UsableKey {
  readonly sum: number;
  readonly aesKey: Promise<CryptoKey>;
}

/** Whoever seals a vault's notes uses one key for all: taking it in costs as much as sealing one of them. */
const usableKeys = new WeakMap<Uint8Array, UsableKey>();

function usableKey(key: Uint8Array): Promise<CryptoKey> {
  const known = usableKeys.get(key);
  // Bytes that were wiped meanwhile are another key.
  const sum = sumOf(key);
  if (known?.sum === sum) return known.aesKey;
  const aesKey = crypto.subtle.importKey("raw", owned(key), "AES-GCM", false, ["encrypt", "decrypt"]);
  usableKeys.set(key, { sum, aesKey });
  return aesKey;
}

function sumOf(bytes: Uint8Array): number {
  return bytes.reduce((sum, byte) => (Math.imul(sum, 31) + byte) | 0, 0);
}

function parameters(iv: Uint8Array<ArrayBuffer>, additionalData?: Uint8Array): AesGcmParams {
  return { name: "AES-GCM", iv, ...(additionalData && { additionalData: owned(additionalData) }) };
}

/** Drawn for many envelopes at once: the browser clears away one piece of memory far sooner than hundreds. */
let drawnAhead = new Uint8Array(0);

function secureRandomBytes(count: number): Uint8Array {
  if (drawnAhead.length < count) drawnAhead = crypto.getRandomValues(new Uint8Array(256 * count));
  const drawn = drawnAhead.subarray(0, count);
  drawnAhead = drawnAhead.subarray(count);
  return drawn;
}

/** The platform's cryptography takes no shared memory, and none of our bytes lie in it. */
function owned(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return bytes as Uint8Array<ArrayBuffer>;
}
