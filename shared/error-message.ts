/** What the system's own errors mean to somebody who only wants to keep a note. */
const SYSTEM_ERRORS: Readonly<Record<string, string>> = {
  EACCES: "The system doesn't allow it.",
  EAI_AGAIN: "There is no network.",
  EBUSY: "Another program is using the file.",
  ECONNREFUSED: "Nobody answers at that address.",
  ECONNRESET: "The connection broke off.",
  EDQUOT: "Your share of the disk is full.",
  EFBIG: "The file is too large for this disk.",
  EHOSTUNREACH: "There is no network.",
  EIO: "The disk doesn't work as it should.",
  EISDIR: "There is a folder where a file should be.",
  EMFILE: "Too many files are open.",
  ENAMETOOLONG: "The name is too long.",
  ENETUNREACH: "There is no network.",
  ENOENT: "A file or folder is no longer there.",
  ENOSPC: "The disk is full.",
  ENOTFOUND: "There is no network, or no such address.",
  ENOTDIR: "There is a file where a folder should be.",
  EPERM: "The system doesn't allow it.",
  EROFS: "The disk can only be read.",
  ETIMEDOUT: "No answer came in time.",
  ERR_FS_FILE_TOO_LARGE: "The file is too large.",
};

/** What an error says. Whatever else was thrown speaks for itself. */
export function messageOf(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown };
  const known = typeof code === "string" ? SYSTEM_ERRORS[code] : undefined;
  return known ?? ((error instanceof Error && error.message) || String(error));
}

/** What could not be done, then why: nobody can do anything about "The system doesn't allow it." alone. */
export function failureMessage(what: string, error: unknown): string {
  const why = messageOf(error);
  const begins = why.startsWith(what.replace(/\.$/, ""));
  return begins ? why : `${what.replace(/(?<![.!?…])$/, ".")} ${why}`;
}
