/** What the system's own errors mean to somebody who only wants to keep a note. */
const SYSTEM_ERRORS: Readonly<Record<string, string>> = {
  EACCES: "The system doesn't allow it.",
  EDQUOT: "Your share of the disk is full.",
  EIO: "The disk doesn't work as it should.",
  ENAMETOOLONG: "The name is too long.",
  ENOSPC: "The disk is full.",
  EPERM: "The system doesn't allow it.",
  EROFS: "The disk can only be read.",
};

/** What an error says. Whatever else was thrown speaks for itself. */
export function messageOf(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown };
  const known = typeof code === "string" ? SYSTEM_ERRORS[code] : undefined;
  return known ?? ((error instanceof Error && error.message) || String(error));
}
