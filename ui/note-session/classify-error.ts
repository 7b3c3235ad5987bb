/*
 * Sorts any thrown value into a kind of acquisition error, so that callers can tell a missing
 * note, a refusal and a broken rule from the unexpected. An error that has its kind already keeps
 * it; others are judged by their code, message and name.
 */
import { NoteSessionAcquisitionError, type NoteSessionAcquisitionKind } from "./errors";

const KINDS_BY_CODE: Readonly<Record<string, NoteSessionAcquisitionKind>> = {
  "not-found": "missing-note",
  "note-not-found": "missing-note",
  unauthorized: "authorization",
  forbidden: "authorization",
  "authorization-denied": "authorization",
  "workspace-scope-changed": "authorization",
  "read-only": "authorization",
  "edited-elsewhere": "authorization",
  "outside-authorized-root": "authorization",
  "root-unavailable": "authorization",
  "origin-mismatch": "authorization",
  "invalid-path": "policy",
  "root-create-forbidden": "policy",
  "managed-root-forbidden": "policy",
  "cross-root-move": "policy",
  "owner-controlled-metadata": "policy",
  "duplicate-note-identity": "policy",
  "note-session.replaced": "policy",
};

export function classifyAcquisitionError(error: unknown): NoteSessionAcquisitionKind {
  if (error instanceof NoteSessionAcquisitionError) return error.kind;
  const { name, code, message } = partsOf(error);
  // Codes come from outside: without the own-key check, "constructor" would find an inherited
  // function instead of a kind.
  const byCode = Object.hasOwn(KINDS_BY_CODE, code) ? KINDS_BY_CODE[code] : undefined;
  // The message outranks other codes: "forbidden" with "Note not found: a.md" gives
  // "missing-note".
  if (byCode === "missing-note" || /note not found(\s+after update)?\s*:/i.test(message)) return "missing-note";
  // The name counts only without a known code: a WorkspacePolicyError with "read-only" is
  // "authorization".
  return byCode ?? (name === "WorkspacePolicyError" ? "policy" : "unexpected");
}

export function asAcquisitionError(error: unknown): NoteSessionAcquisitionError {
  if (error instanceof NoteSessionAcquisitionError) return error;
  return new NoteSessionAcquisitionError(classifyAcquisitionError(error), error);
}

function partsOf(error: unknown): { name: string; code: string; message: string } {
  // A thrown string isn't searched for words, and ends as "unexpected".
  const parts = typeof error === "object" && error !== null ? (error as Record<string, unknown>) : {};
  return {
    name: String(parts["name"] ?? ""),
    code: String(parts["code"] ?? ""),
    message: String(parts["message"] ?? ""),
  };
}
