/**
 * Gives each reason for refusing an owner's sharing action a code and the English sentence that
 * goes with it. The type of the codes is taken from the keys of this table, and the constructor
 * looks the message up here, so whoever throws passes a code and no text. A new key is thus a
 * valid code at once, while renaming one breaks type checking wherever the old code is still used.
 */
const MESSAGES = {
  "already-shared":
    "Another device has shared this folder meanwhile, or one inside or around it. Open “Share…” again to see who has it.",
  "share-in-share":
    "This would put a shared folder into another one, whose people would get its files, too. Stop sharing one of them first.",
  "invitee-unavailable": "This person hasn’t set up sharing yet.",
  "key-changed": "This person’s sharing key has changed. Compare the security codes before you go on.",
  "member-key-unconfirmed":
    "Somebody in this share has a new sharing key. Compare the security codes, and confirm it, before the folder gets a new key.",
  "member-removed": "Somebody who was removed from this share is still named as a member of it. Please try again.",
  "local-mapping-missing": "This vault doesn’t know the shared folder yet. It may still be on its way to this device.",
  "share-key-missing": "The key of the shared folder is still on its way to this device. Please try again in a minute.",
  "share-has-no-room": "The account server has no room for the shared folder under its new key.",
  "new-key-refused":
    "Somebody was removed from the shared folder, but the server keeps its old key in use. Nothing is sent there.",
  "share-key-replaced":
    "The server offers the shared folder with a key that somebody who has left still has. Nothing is sent there.",
} as const;

export type OwnerSharingErrorCode = keyof typeof MESSAGES;

/** Why an owner can't do something with a share now. */
export class OwnerSharingError extends Error {
  override readonly name = "OwnerSharingError";

  /**
   * `options` goes on to `Error` unchanged, so a `cause` given here stays reachable from the
   * error.
   */
  constructor(
    readonly code: OwnerSharingErrorCode,
    options?: ErrorOptions,
  ) {
    super(MESSAGES[code], options);
  }
}
