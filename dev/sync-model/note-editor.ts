/*
 * Runs the application's own note sessions on the data layer of a model device. The registry gets
 * ports that read, save and watch files through that layer, while one record of private texts is
 * told of what was read or saved and is asked before a save. The identity of an open note follows
 * its file through moves. Several other ports give fixed answers or do nothing.
 */
import type { NoteFrontmatter } from "../../ui/note/text/records";
import type { NoteSessionPorts } from "../../ui/note-session/ports";
import { PrivateTexts } from "../../ui/note-session/private-texts";
import type { NoteSessionIdentity } from "../../ui/note-session/records";
import { createNoteSessionRegistry, type NoteSessionRegistry } from "../../ui/note-session/registry";
import type { DataLayerInternals } from "../../ui/vault/data-layer/internals";
import type { VaultIndexChangeEvent } from "../../ui/vault/index/changes";
import { fileChangesOf, newKeysOf } from "../../ui/vault/index/file-changes";
import type { FileKey } from "../../ui/vault/index/records";

const WRITABLE = { status: "writable", readOnly: false, reason: null } as const;
const CAPABILITIES = { wholeBodyEdits: true, scopedEdits: true };
const nothing = () => {};

/** Names a file as long as its text is open, also one that can't be saved when its editor is closed. */
export class OpenNote implements NoteSessionIdentity {
  constructor(
    private readonly data: DataLayerInternals,
    private key: FileKey,
  ) {}

  /**
   * Reading it also updates the stored key. If the data layer no longer has the file, the last key
   * stays, so an open text keeps its name after a deletion.
   */
  get noteId(): FileKey {
    // A file without an id gets one with the first text that is saved.
    this.key = this.data.getFile(this.key)?.id ?? this.key;
    return this.key;
  }

  follow(event: VaultIndexChangeEvent): void {
    this.key = newKeysOf(event).get(this.key) ?? this.key;
  }
}

/** The open notes of a device, as the application's own sessions keep them. */
export function createNoteEditors(data: DataLayerInternals, now: () => number): NoteSessionRegistry {
  // Goes with each save and is compared in the watcher, so that a session's own save isn't read
  // back as a change from outside.
  const origin = "note-session";
  const privateTexts = new PrivateTexts();
  const read = async (noteId: string, identity: NoteSessionIdentity) => {
    const record = await data.getForEditor(noteId);
    if (!record) throw new Error(`Note not found: ${noteId}`);
    privateTexts.takeIn(identity, record);
    return { content: record.content, frontmatter: {} };
  };
  const ports: NoteSessionPorts = {
    isLive: () => false,
    registerFileReferenceBodySource: () => nothing,
    // The id is read anew in both callbacks, since a file without an id has another key after a
    // move.
    registerFileBackedSession: (identity, session) =>
      privateTexts.register(
        identity,
        session,
        () => read(identity.noteId, identity),
        (given) => data.registerFileBackedReferenceSession(identity.noteId, given),
      ),
    getAuthority: () => WRITABLE,
    subscribeAuthority: () => nothing,
    isNoteLocked: () => false,
    getFileBackedCapability: () => CAPABILITIES,
    readFileBackedNote: read,
    async updateFileBackedNote(noteId, body, identity, { isKnown }) {
      const precondition = (_meta: unknown, header: NoteFrontmatter, fileBody: string) => {
        privateTexts.requireKnown(identity, header, fileBody, isKnown);
      };
      // Only after the update has succeeded is the text noted as saved; if the check or the write
      // fails, the line below isn't reached.
      await data.update(noteId, {}, body, "manual", { origin, sessionId: "s" }, { precondition });
      privateTexts.saved(identity, body);
    },
    watchFileBackedNote: (noteId, callback, identity) =>
      data.onVaultChange((event) => {
        // A file without an id goes by another one after each move.
        if (identity instanceof OpenNote) identity.follow(event);
        const own = identity.noteId;
        // One event can hold several changes of the same file, and the last one decides: deleted
        // and then made again, it is read, not reported as gone.
        const change = fileChangesOf(event).findLast(({ id }) => id === own);
        if (change?.kind === "deleted") callback(null, { internal: false });
        else if (event.fullReset || (change && change.origin !== origin))
          read(noteId, identity).then(callback, nothing);
      }),
    keepNoteVersion: (noteId, { text }) => data.keepNoteVersion(noteId, text, "external-change"),
    keepUnsavedText: async (noteId, body, _, run) => void (await data.keepUnsavedText(noteId, body, run)),
    keepLastWords: nothing,
    getOpenTitle: () => null,
    reportUnsavedNote: () => nothing,
    reportKeptInHistory: nothing,
    createRetry: (retry) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const stop = () => clearTimeout(timer);
      return {
        wait() {
          // A second wait replaces the first, so at most one retry is pending.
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
