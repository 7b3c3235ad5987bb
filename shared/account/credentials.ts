import { hkdf } from "@noble/hashes/hkdf.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { fromBase64, toBase64 } from "../base64";
import { isEmail, isText } from "./checks";

/*
 * The password opens more than the account, so it never leaves the device. The server gets a proof of it, and of a
 * vault's key a credential: neither leads back to what it was made of.
 */

export const PASSWORD_LENGTH = { least: 10, most: 256 } as const;
export const MIN_PASSPHRASE_LENGTH = 12;

/** How a password is stretched, by the version that stands in its proof. A new version comes with higher costs. */
export const PASSWORD_STRETCHING = { 1: { memMiB: 64, iters: 3, parallelism: 1 } } as const;
export const PASSWORD_PROOF_VERSION = 1;

/** The one form of an address, in which it is stored, compared and made into a salt. */
export function normalizeEmail(email: string): string {
  return email.trim().normalize("NFC").toLowerCase();
}

/** The salt with which the password of an account is stretched. Devices have nothing but the address to make it of. */
export function passwordSalt(email: string): Uint8Array {
  return sha256(utf8ToBytes(`quimbel password salt\n${normalizeEmail(email)}`));
}

/** What the server gets in place of a password: of the password's Argon2id, 32 bytes long. */
export function passwordProof(stretched: Uint8Array, version: number = PASSWORD_PROOF_VERSION): string {
  return `${version}.${toUrlText(derive(stretched, "quimbel password proof"))}`;
}

/**
 * The proofs that a call brought, by their version. When costs rise, one sign-in sends those of both versions with a
 * space between, and the server keeps the newer one.
 */
export function readPasswordProofs(password: string): ReadonlyMap<number, string> {
  return new Map(password.split(" ").map((proof) => [Number.parseInt(proof, 10), proof]));
}

export function isPasswordProofs(value: unknown): value is string {
  return isText(value) && /^[1-9]\d?\.[A-Za-z0-9_-]{43}(?: [1-9]\d?\.[A-Za-z0-9_-]{43})?$/.test(value);
}

/** Shows that a device has a vault's key, without giving it away: the `vaultKey` of calls and frames. */
export function vaultCredential(vaultKey: Uint8Array): string {
  return toUrlText(derive(vaultKey, "quimbel vault credential"));
}

/** All that the server keeps of a credential. */
export function vaultKeyHash(credential: string): string {
  return bytesToHex(sha256(utf8ToBytes(credential)));
}

/**
 * The token of a link that resets a password. The new password is stretched with the account's address, so the token
 * carries it.
 */
export function resetToken(email: string, secret: string): string {
  return `${toUrlText(utf8ToBytes(email))}.${secret}`;
}

export interface ResetLink {
  readonly token: string;
  readonly email: string;
}

/** Reads what somebody copied from the e-mail, the whole link or its token alone. */
export function readResetLink(text: string): ResetLink | null {
  const token = text.trim().replace(/^.*#/s, "");
  const [, address] = /^([A-Za-z0-9_-]+)\.[A-Za-z0-9_-]+$/.exec(token) ?? [];
  if (address === undefined) return null;
  try {
    const email = new TextDecoder("utf-8", { fatal: true }).decode(fromUrlText(address));
    return isEmail(email) ? { token, email } : null;
  } catch {
    return null;
  }
}

function derive(secret: Uint8Array, label: string): Uint8Array {
  return hkdf(sha256, secret, undefined, utf8ToBytes(label), 32);
}

function toUrlText(bytes: Uint8Array): string {
  return toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}

function fromUrlText(text: string): Uint8Array {
  const padding = "=".repeat((4 - (text.length % 4)) % 4);
  return fromBase64(text.replaceAll("-", "+").replaceAll("_", "/") + padding);
}
