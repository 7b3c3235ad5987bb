import { NoteFileChangedError } from "../../ui/note-session/errors";
import type { NoteSessionPorts } from "../../ui/note-session/ports";
import { createNoteSessionRegistry, type NoteSessionRegistry } from "../../ui/note-session/registry";
import type { DataLayerInternals } from "../../ui/vault/data-layer/internals";
import { fileChangesOf } from "../../ui/vault/index/file-changes";

const WRITABLE = { status: "writable", readOnly: false, reason: null } as const;
const CAPABILITIES = { wholeBodyEdits: true, scopedEdits: true };
const nothing = () => {};

/** The open notes of a device, as the application's own sessions keep them. */
export function createNoteEditors(data: DataLayerInternals, now: () => number): NoteSessionRegistry {
  const origin = "note-session";
  const read = async (noteId: string) => {
    const record = await data.getForEditor(noteId);
    if (!record) throw new Error(`Note not found: ${noteId}`);
    return { content: record.content, frontmatter: {} };
  };
  const ports: NoteSessionPorts = {
    isLive: () => false,
    registerFileReferenceBodySource: () => nothing,
    registerFileBackedSession: ({ noteId }, session) => data.registerFileBackedReferenceSession(noteId, session),
    getAuthority: () => WRITABLE,
    subscribeAuthority: () => nothing,
    isNoteLocked: () => false,
    getFileBackedCapability: () => CAPABILITIES,
    readFileBackedNote: read,
    updateFileBackedNote: (noteId, body, _, { isKnown }) => {
      const precondition = (_meta: unknown, _frontmatter: unknown, fileBody: string) => {
        if (!isKnown(fileBody)) throw new NoteFileChangedError(fileBody);
      };
      return data.update(noteId, {}, body, "manual", { origin, sessionId: "s" }, { precondition });
    },
    watchFileBackedNote: (noteId, callback, identity) =>
      data.onVaultChange((event) => {
        // A file without an id goes by another one after each move.
        const own = identity.noteId;
        const change = fileChangesOf(event).findLast(({ id }) => id === own);
        if (change?.kind === "deleted") callback(null, { internal: false });
        else if (event.fullReset || (change && change.origin !== origin)) read(noteId).then(callback, nothing);
      }),
    keepNoteVersion: (noteId, { text }) => data.keepNoteVersion(noteId, text, "external-change"),
    keepUnsavedText: (noteId, body, _, run) => data.keepUnsavedText(noteId, body, run),
    keepLastWords: nothing,
    getOpenTitle: () => null,
    reportUnsavedNote: () => nothing,
    reportKeptInHistory: nothing,
    createRetry: (retry) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const stop = () => clearTimeout(timer);
      return {
        wait() {
          stop();
          timer = setTimeout(retry, 15_000);
        },
        stop,
      };
    },
    persistenceDebounceMs: 1000,
    persistenceMaxWaitMs: 1500,
    now,
    setTimer: (work, ms) => setTimeout(work, ms),
    clearTimer: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
  };
  return createNoteSessionRegistry(ports);
}
