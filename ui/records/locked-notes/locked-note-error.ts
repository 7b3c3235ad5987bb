const MESSAGES = {
  tampered: "This note was changed outside Quimbel and can't be opened.",
  "wrong-locker": "This note was locked with a different locker password.",
  locked: "This note is locked.",
  "unsupported-version": "This note was locked by a newer version of Quimbel. Update the app to open it.",
  malformed: "This locked note is damaged and can't be opened.",
} as const;

export type LockedNoteErrorCode = keyof typeof MESSAGES;

/** A locked note could not be read or written. */
export class LockedNoteError extends Error {
  override readonly name = "LockedNoteError";
  constructor(
    readonly code: LockedNoteErrorCode,
    message: string = MESSAGES[code],
  ) {
    super(message);
  }
}

/** What to tell the person, or null for a code of somebody else. */
export function describeLockedNoteError(code: unknown): string | null {
  return typeof code === "string" && Object.hasOwn(MESSAGES, code) ? MESSAGES[code as LockedNoteErrorCode] : null;
}

/** Whether the file of a locked note is damaged, so that no key opens it. */
export function isDamagedNoteError(error: unknown): boolean {
  return error instanceof LockedNoteError && (error.code === "tampered" || error.code === "malformed");
}
