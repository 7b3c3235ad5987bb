import { watchPageHide } from "../kit/page-hide";
import { LiveDocRegistry } from "../vault/live/live-doc-registry";
import type { NoteSessionLease } from "./lease";
import { RefusedNotes } from "./refused-notes";
import { type AcquireOptions, createNoteSessionRegistry, type PausedNoteInput, type UnsavedNoteText } from "./registry";
import { createVaultPorts } from "./vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "./workspace-authority";

// The open notes of this window.

/** Who saves them: sync takes them over while it runs. */
export const liveDocs = new LiveDocRegistry(() => noteSessions.flush());

/** The one registry of the window. Views use `acquireNoteSession`. */
const noteSessions = createNoteSessionRegistry(
  createVaultPorts(liveDocs, new RefusedNotes(() => localStorage)),
  workspaceIdentityKey,
);

let savesWhenHidden = false;

/**
 * Opens a note of the current workspace, or joins those who have it open. Rejects with `NoteSessionAcquisitionError`
 * when it can't be opened.
 */
export async function acquireNoteSession(noteId: string, options: AcquireOptions = {}): Promise<NoteSessionLease> {
  if (!savesWhenHidden) watchPageHide(() => void noteSessions.flush());
  savesWhenHidden = true;
  return noteSessions.acquire(createSessionIdentity(noteId), options);
}

/** Makes every open note read-only, so that the vault can be closed, switched or moved. */
export function pauseNoteSessionInput(): PausedNoteInput {
  return noteSessions.pauseInput();
}

/** Saves what can be saved now. Never rejects. */
export function flushNoteSessions(): Promise<void> {
  return noteSessions.flush();
}

/** The open notes whose files don't have all of their text yet. */
export function unsavedNoteTexts(): readonly UnsavedNoteText[] {
  return noteSessions.unsavedTexts();
}

/** Saves the open locked notes, which can't be saved once they are closed. False when one of them isn't. */
export function flushLockedNoteSessions(): Promise<boolean> {
  return noteSessions.flushLocked();
}
