import type { LiveDocs } from "../../vault/live/ports";
import type { NoteSessionLease } from "./lease";
import { type AcquireOptions, createNoteSessionRegistry, type PausedNoteInput } from "./registry";
import { createVaultPorts } from "./vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "./workspace-authority";

// The open notes of this window.

let liveDocs: LiveDocs | null = null;

/** The one registry of the window. Views use `acquireNoteSession`. */
const noteSessions = createNoteSessionRegistry(
  createVaultPorts(() => liveDocs),
  workspaceIdentityKey,
);

/**
 * Opens a note of the current workspace, or joins those who have it open. Rejects with `NoteSessionAcquisitionError`
 * when it can't be opened.
 */
export async function acquireNoteSession(noteId: string, options: AcquireOptions = {}): Promise<NoteSessionLease> {
  saveWhenHidden();
  return noteSessions.acquire(createSessionIdentity(noteId), options);
}

/** Makes every open note read-only, so that the vault can be closed, switched or moved. */
export function pauseNoteSessionInput(): PausedNoteInput {
  return noteSessions.pauseInput();
}

/** Tells note sessions where notes are held live. Without it, or with null, each session saves its note's file. */
export function provideLiveDocs(docs: LiveDocs | null): void {
  liveDocs = docs;
}

/** Saves the open locked notes, which can't be saved once they are closed. False when one of them isn't. */
export function flushLockedNoteSessions(): Promise<boolean> {
  return noteSessions.flushLocked();
}

let savesWhenHidden = false;

/** A window that goes out of sight may never come back. */
function saveWhenHidden(): void {
  if (savesWhenHidden || !globalThis.document) return;
  savesWhenHidden = true;
  const save = () => void noteSessions.flush();
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") save();
  });
  window.addEventListener("pagehide", save);
}
