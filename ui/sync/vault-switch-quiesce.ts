/*
 * Holds input, puts sync to rest and saves what is still pending, in that order, so that a window
 * can leave its vault. The caller gets back the way to undo the first two steps. The ports keep
 * the order of steps apart from the real editor and sync, so that a test can pass in its own.
 */
import { unsavedProperties } from "../editor/pane/unsaved-properties";
import { commitTypedValues } from "../editor/properties/focused-control";
import { pauseNoteSessionInput } from "../note-session/note-sessions";
import { flushOpenDocuments } from "../note-session/open-documents";
import type { SyncHandle } from "../records/sync/sync-handle";
import { getGlobalSyncHandle } from "./sync-handle";

export interface QuiescePorts {
  pauseNoteSessionInput(): { flush(): Promise<void>; resume(): void | Promise<void> };
  getSyncHandle(): Pick<SyncHandle, "suspendForAppBackground" | "resumeFromAppBackground" | "flushLiveDocs"> | null;
}

const WINDOW: QuiescePorts = {
  pauseNoteSessionInput() {
    commitTypedValues();
    const notes = pauseNoteSessionInput();
    const flush = async () =>
      void (await Promise.all([notes.flush(), unsavedProperties.flush(), flushOpenDocuments()]));
    // Only the flush is widened; letting input in again stays with the note sessions.
    return { ...notes, flush };
  },
  getSyncHandle: getGlobalSyncHandle,
};

/**
 * Brings everything that was typed to disk and holds further input, so that the window can go to another vault. Call
 * `resume` only when it stays after all.
 */
export async function quiesceForVaultSwitch(ports: QuiescePorts = WINDOW): Promise<{ resume(): Promise<void> }> {
  const notes = ports.pauseNoteSessionInput();
  const sync = ports.getSyncHandle();
  const resume = async () => {
    await notes.resume();
    await sync?.resumeFromAppBackground();
  };
  try {
    await sync?.suspendForAppBackground();
    await notes.flush();
    await sync?.flushLiveDocs();
  } catch (error) {
    // A failing resume is swallowed here, so that the caller hears the error that stopped the
    // switch.
    await resume().catch(() => {});
    throw error;
  }
  return { resume };
}
