import { hkdf } from "@noble/hashes/hkdf.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import {
  MIN_PASSPHRASE_LENGTH,
  PASSWORD_LENGTH,
  PASSWORD_PROOF_VERSION,
  PASSWORD_STRETCHING,
  passwordProof,
  passwordSalt,
} from "../../../shared/account/credentials";
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import type { AuthSession } from "../../records/sync/auth-session";
import { AccountError } from "./account-error";

/** What is made of a password. */
export interface ProvenPassword {
  /** The server gets it in place of the password. */
  readonly proof: string;
  /** It stays on this device, which knows the password again by it. */
  readonly mark: string;
}

export async function provePassword(
  email: string,
  password: string,
  derive: DerivePasswordKey,
): Promise<ProvenPassword> {
  const params = PASSWORD_STRETCHING[PASSWORD_PROOF_VERSION];
  const stretched = await derive({ password, salt: passwordSalt(email), params });
  try {
    return { proof: passwordProof(stretched), mark: markOf(stretched) };
  } finally {
    stretched.fill(0);
  }
}

/** So short that whoever has the device still has thousands of likely passwords to choose from. */
const MARK_BYTES = 2;

function markOf(stretched: Uint8Array): string {
  return bytesToHex(hkdf(sha256, stretched, undefined, utf8ToBytes("quimbel password mark"), MARK_BYTES));
}

/**
 * Why nobody should protect a vault by a passphrase, which keeps it from whoever has the server's disk. Nothing of it
 * leaves the device.
 */
export async function problemOfPassphrase(
  passphrase: string,
  { email, passwordMark }: Pick<AuthSession, "email" | "passwordMark">,
  derive: DerivePasswordKey,
): Promise<"too-short" | "common" | "account-password" | null> {
  if (passphrase.length < MIN_PASSPHRASE_LENGTH) return "too-short";
  if (isCommonPassword(email ?? "", passphrase)) return "common";
  if (email === undefined || passwordMark === undefined) return null;
  return (await provePassword(email, passphrase, derive)).mark === passwordMark ? "account-password" : null;
}

/** The server never sees a password, so that only the device can refuse a bad one. */
export function checkNewPassword(email: string, password: string): void {
  if (password.length < PASSWORD_LENGTH.least) {
    throw refusal("password_too_short", `Password must be at least ${PASSWORD_LENGTH.least} characters.`);
  }
  if (password.length > PASSWORD_LENGTH.most) throw refusal("password_too_long", "Password is too long.");
  if (isCommonPassword(email, password)) {
    throw refusal(
      "password_breached",
      "This password appears in a list of common leaked passwords. Please choose a different one.",
    );
  }
}

function refusal(code: string, message: string): AccountError {
  return new AccountError("AccountBadRequestError", code, message);
}

/** What most of the leaked passwords of this length are made of, apart from digits and signs around it. */
const COMMON_WORDS = new Set(
  `abc abcabc abcdef abcdefg abcdefgh abcdefghij access admin administrator adobe azerty azertyuiop baseball basketball
   batman bonjour butterfly changeme charlie chocolate computer cookie daniel default dragon easy facebook flower football
   freedom google hallo hello hottie iloveu iloveyou internet jesus jordan killer letmein liverpool login
   loveyou lovely manchester master michael monkey mustang mynoob ninja nothing passw passwd password passwort pass
   photoshop pokemon princess purple qazwsx qazwsxedc qwaszx qwer qwert qwerty qwertyui qwertyuiop qwertyuiopasdfghjkl
   samsung secret shadow snoopy soccer starwars summer sunshine superman test trustno unknown welcome whatever winter
   zaqxsw zxcvbn zxcvbnm asdf asdfgh asdfghjkl asdfasdf quimbel`.split(/\s+/),
);
const RUNS = ["01234567890123456789", "98765432109876543210", "abcdefghijklmnopqrstuvwxyz", "1q2w3e4r5t6y7u8i9o0p"];

function isCommonPassword(email: string, password: string): boolean {
  const lower = password.normalize("NFKC").toLowerCase();
  // "aaaaaaaaaa", "1212121212", "abc123abc123"
  if (/^(.{1,6})\1+.?$/u.test(lower)) return true;
  if (RUNS.some((run) => run.includes(lower))) return true;
  if (lower === email.toLowerCase() || lower === email.toLowerCase().split("@")[0]) return true;
  const plain = lower.replaceAll("@", "a").replaceAll("$", "s").replaceAll("0", "o");
  return [lower, plain].some((text) => COMMON_WORDS.has(text.replace(/^[^\p{L}]+|[^\p{L}]+$/gu, "")));
}
