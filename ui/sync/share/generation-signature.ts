/*
 * Creates a P-256 key pair for a share, signs a generation's key with it, and checks such
 * signatures. Signing and checking build their bytes through the same `signedText`, so a signature
 * holds only when share, generation number and key hash agree on both sides. The check uses the
 * public key that comes with the signature: whose key that is, the caller has to compare.
 */
import { fromBase64, toBase64 } from "../../../shared/base64";
import { sha256Hex } from "../../../shared/json/digest";

/*
 * The owner signs the key of each generation. Whoever joined remembers the public key, so that a server can't slip
 * somebody else's key into a share.
 */

const ECDSA: EcKeyImportParams = { name: "ECDSA", namedCurve: "P-256" };
const SIGNATURE: EcdsaParams = { name: "ECDSA", hash: "SHA-256" };

/** What a share's generations are signed with. */
export interface ShareSigningKey {
  readonly privateKeyPkcs8: Uint8Array;
  readonly publicKeySpkiB64: string;
}

export interface SignedGeneration {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
  readonly shareKey: Uint8Array;
}

export interface GenerationSignature {
  readonly publicKeySpkiB64: string;
  readonly signatureB64: string;
}

export async function createShareSigningKey(): Promise<ShareSigningKey> {
  // Extractable, because both halves are exported right after; a key that isn't would make
  // `exportKey` reject.
  const { privateKey, publicKey } = await crypto.subtle.generateKey(ECDSA, true, ["sign", "verify"]);
  const [pkcs8, spki] = await Promise.all([
    crypto.subtle.exportKey("pkcs8", privateKey),
    crypto.subtle.exportKey("spki", publicKey),
  ]);
  return { privateKeyPkcs8: new Uint8Array(pkcs8), publicKeySpkiB64: toBase64(new Uint8Array(spki)) };
}

export async function signGeneration(
  { privateKeyPkcs8, publicKeySpkiB64 }: ShareSigningKey,
  generation: SignedGeneration,
): Promise<GenerationSignature> {
  const key = await crypto.subtle.importKey("pkcs8", new Uint8Array(privateKeyPkcs8), ECDSA, false, ["sign"]);
  const signature = await crypto.subtle.sign(SIGNATURE, key, signedText(generation));
  return { publicKeySpkiB64, signatureB64: toBase64(new Uint8Array(signature)) };
}

export async function isGenerationSigned(
  { publicKeySpkiB64, signatureB64 }: GenerationSignature,
  generation: SignedGeneration,
): Promise<boolean> {
  try {
    const key = await crypto.subtle.importKey("spki", fromBase64(publicKeySpkiB64), ECDSA, false, ["verify"]);
    return await crypto.subtle.verify(SIGNATURE, key, fromBase64(signatureB64), signedText(generation));
  } catch {
    // A key that doesn't import ends here and reads as unsigned, just like a signature that
    // doesn't match.
    return false;
  }
}

/** Signatures lie on servers for years: the text may never change. */
function signedText({ shareSpaceId, keyGeneration, shareKey }: SignedGeneration): Uint8Array<ArrayBuffer> {
  // The key goes in only as its hash. JSON keeps the parts apart, so no two different lists give
  // the same text.
  const parts = ["quimbel share generation 1", shareSpaceId, keyGeneration, sha256Hex(shareKey)];
  return new TextEncoder().encode(JSON.stringify(parts));
}
