import { INK_NEEDS_DESKTOP } from "../../records/ink/errors";
import type { InkReadOnlyReason, InkSessionState, InkSessionStatus } from "../contracts/session";
import type { InkSurfaceMode } from "../contracts/surface";

export interface StatusLine {
  readonly text: string;
  /** Everything written is in the note's file, and nothing else is to be told. */
  readonly isSaved: boolean;
  /** There is nothing that eyes need to be told. */
  readonly isQuiet?: boolean;
}

export interface StatusSources {
  readonly mode: InkSurfaceMode;
  readonly session: InkSessionState | null;
  /** Why there is no ink, or why it can't be drawn or left. */
  readonly message: string | null;
  /** What just happened. */
  readonly notice: string | null;
  /** The surface shows whether the note is only read: it needn't say that this is a preview. */
  readonly hasReadingFlag: boolean;
  /** False in a browser, which shows ink and writes none. */
  readonly canWriteInk: boolean;
}

const SESSION_TEXTS: Readonly<Record<InkSessionStatus, string>> = {
  saved: "Saved",
  pending: "Saving…",
  saving: "Saving…",
  failed: "Not saved to the note yet. Your writing is kept, and saving is tried again.",
  conflict: "This handwriting was also changed elsewhere. Choose which writing stays.",
  "read-only": "Writing is paused",
};

const REASONS: Readonly<Record<InkReadOnlyReason, string>> = {
  "authority-lost": "another window took over, or the vault was closed",
  "lifecycle-changed": "the note was moved, deleted or restored",
  moving: "the note is being moved",
  inaccessible: "the note's files can't be reached",
  "writer-unavailable": "another window is writing in this vault",
  "not-ready": "the note's files aren't ready",
  "not-allowed": "you can read this note, but not change it",
  missing: "the note's handwriting is missing",
  pending: "the note's files are being moved",
  deleted: "the note was deleted",
  "invalid-owner": "the handwriting belongs to another note",
  corrupt: "the note's handwriting is damaged",
};

/** Texts for what reading a sheet answers instead of ink, and for a surface that can't draw. */
const MESSAGES: Readonly<Record<string, string>> = {
  loading: "Loading…",
  capacity: "There is too much handwriting in view to draw it all",
  missing: "The file with this note's handwriting is missing",
  pending: "The note's files are being moved",
  deleted: "This note was deleted",
  inaccessible: "The note's files can't be reached",
  "invalid-owner": "This file holds the handwriting of another note",
  corrupt: "This handwriting is damaged. Its file stays as it is.",
  unavailable: "This handwriting can't be shown",
};

const MODE_TEXTS: Readonly<Partial<Record<InkSurfaceMode, string>>> = {
  loading: "Opening…",
  editing: "Opening…",
  leaving: "Saving…",
};

const SYNC_PENDING = "Looking for other versions of this handwriting…";

export function messageFor(status: string): string {
  return Object.hasOwn(MESSAGES, status) ? MESSAGES[status]! : MESSAGES["unavailable"]!;
}

/** While a session is suspended, nothing can be written through it. */
export function isSuspended(session: InkSessionState | null): boolean {
  return session?.status === "read-only" || session?.status === "conflict";
}

/** Whether the latest writing is on this device alone: nobody looks at a page that was closed. */
export function isKeptHere({ status, choices }: InkSessionState): boolean {
  return status === "failed" || choices.length > 0;
}

/** What a surface says about itself in one line. */
export function statusLine(sources: StatusSources): StatusLine {
  const { mode, session, message, notice, hasReadingFlag, canWriteInk } = sources;
  if (session && isSuspended(session)) return { text: suspensionText(session, canWriteInk), isSaved: false };
  const told = message ?? notice;
  if (told !== null) return { text: told, isSaved: false };
  if (mode === "preview" && hasReadingFlag) return { text: "", isSaved: false, isQuiet: true };
  if (session) return { text: SESSION_TEXTS[session.status], isSaved: session.status === "saved" };
  return { text: MODE_TEXTS[mode] ?? "Ink preview", isSaved: false, isQuiet: mode === "preview" };
}

function suspensionText({ status, reason, error, conflict }: InkSessionState, canWriteInk: boolean): string {
  if (conflict?.reasons.some(({ code }) => code === "sync-pending")) return SYNC_PENDING;
  const text = SESSION_TEXTS[status];
  if (status !== "read-only" || !reason) return text;
  if (reason === "writer-unavailable" && !canWriteInk) return INK_NEEDS_DESKTOP;
  return `${text} (${REASONS[reason]}${error ? `: ${error.message}` : ""})`;
}
