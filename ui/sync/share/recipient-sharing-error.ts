/*
 * Gives each reason why a recipient can't join or go on in a shared folder a code and a sentence,
 * and carries both in one error class. Whoever raises it picks only the code; the constructor
 * looks up the sentence. A failed acceptance comes with the server's own code, which an ordered
 * list of patterns turns into one of these. An error that fits no pattern stays as it is.
 */
import type { AccountError } from "../account/account-error";

/** Why somebody can't join a shared folder, or go on in it, with a sentence for them. */
const MESSAGES = {
  "sign-in-required": "Sign in with the account that the folder is shared with.",
  "verification-required": "Confirm your e-mail address first: the link is in the e-mail that you got.",
  "sharing-key-not-registered": "Set up sharing first, under Settings → Sharing.",
  "sharing-key-recovery-required":
    "Your password was replaced, so your sharing key has to be, too. Do that under Settings → Sharing.",
  "password-required": "Enter the password of your account.",
  "unlock-failed": "This isn’t the password of your account. Check it and try again.",
  "approval-required": "This account still waits to be let in.",
  "invite-account-mismatch": "This invitation is for another account. Sign in with the address that it went to.",
  "invite-expired": "This invitation has expired. Ask for a new one.",
  "invite-revoked-or-used": "This invitation is no longer good. Ask for a new one.",
  "membership-invalid": "You are no longer in this share.",
  "wrapping-invalid": "The key of this folder doesn’t fit yet. Please try again in a minute.",
  "rotation-pending": "The shared folder is getting a new key. Please try again in a minute.",
  "control-invalid": "The server’s description of this folder can’t be trusted. Nothing was opened.",
  "setup-expired": "The shared folder has changed meanwhile. Please start again.",
} as const;

/**
 * Derived from the keys of the table, so a new reason needs only an entry there, and a misspelt
 * code doesn't compile.
 */
export type RecipientSharingErrorCode = keyof typeof MESSAGES;

export class RecipientSharingError extends Error {
  override readonly name = "RecipientSharingError";

  constructor(
    readonly code: RecipientSharingErrorCode,
    options?: ErrorOptions,
  ) {
    super(MESSAGES[code], options);
  }
}

/** What the server's codes for a failed acceptance mean, by what they contain. The first that fits counts. */
const ACCEPT_FAILURES: readonly (readonly [RegExp, RecipientSharingErrorCode])[] = [
  [/waitlist/, "approval-required"],
  [/email|invitee|mismatch/, "invite-account-mismatch"],
  [/expired/, "invite-expired"],
  [/revoked|accepted|used|unavailable|not[_-]found|(?:invite|membership)[_-]conflict/, "invite-revoked-or-used"],
  [/state_changed/, "rotation-pending"],
];

/**
 * Returns the error for the caller to throw. One without a text as its code comes back as the same
 * object.
 */
export function toShareAcceptError(error: unknown): unknown {
  const { code } = error as Partial<AccountError>;
  // A code like `invitee_not_found` fits the second pattern and the fourth. The second stands
  // earlier, so it becomes "invite-account-mismatch".
  const found = ACCEPT_FAILURES.find(([pattern]) => typeof code === "string" && pattern.test(code));
  return found ? new RecipientSharingError(found[1], { cause: error }) : error;
}
