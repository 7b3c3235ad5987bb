import type { LastWords } from "../../shared/fs/last-words";
import type { NoteFrontmatter } from "../note/text/records";
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import type { NoteSessionAuthority, NoteSessionCapabilities, NoteSessionIdentity } from "./records";

/** What note sessions need of the vault, of live documents and of the platform. */
export interface NoteSessionPorts {
  /** Whether sync saves the notes. */
  isLive(): boolean;
  registerFileReferenceBodySource(identity: NoteSessionIdentity, source: NoteReferenceBodySource): () => void;
  /** Lets the data layer work on the file of an open note. */
  registerFileBackedSession(identity: NoteSessionIdentity, session: FileBackedBodySession): () => void;

  getAuthority(identity: NoteSessionIdentity): NoteSessionAuthority;
  subscribeAuthority(identity: NoteSessionIdentity, listener: (authority: NoteSessionAuthority) => void): () => void;
  isNoteLocked(noteId: string, identity: NoteSessionIdentity): boolean;

  /** The title, also of a note that is gone by now. Null for a locked one. */
  getOpenTitle(identity: NoteSessionIdentity): string | null;

  getFileBackedCapability(noteId: string, identity: NoteSessionIdentity): NoteSessionCapabilities;
  readFileBackedNote(noteId: string, identity: NoteSessionIdentity): Promise<FileBackedNote>;
  updateFileBackedNote(
    noteId: string,
    body: string,
    identity: NoteSessionIdentity,
    options: FileBackedWriteOptions,
  ): Promise<void>;
  /** Hears the note, with its properties, after changes of others: `internal` if by this application. Null once it is deleted. */
  watchFileBackedNote(
    noteId: string,
    callback: (note: Partial<FileBackedNote> | null, about?: { readonly internal?: boolean }) => void,
    identity: NoteSessionIdentity,
  ): () => void;
  /** Puts a text that another program has overwritten into the note's version history. */
  keepNoteVersion(noteId: string, lost: LostText, identity: NoteSessionIdentity): Promise<void>;
  /**
   * Puts the newest text of a note that its file can't take where a crash doesn't reach it. It takes the place of the one
   * that was kept in the same `run` before. `base` is the text that it was made from, unless the run has that already.
   */
  keepUnsavedText(
    noteId: string,
    body: string,
    identity: NoteSessionIdentity,
    run: object,
    base: string | null,
  ): Promise<void>;
  /** Has the newest text written should this window end before the next save. Null once it is saved. */
  keepLastWords(words: UnsavedWords | null, identity: NoteSessionIdentity): void;
  /** Tells the person that a closed note has text that isn't saved. The answer takes the message back. */
  reportUnsavedNote(note: UnsavedNote): () => void;
  /** Tells that the last text of a closed note is in its History, as its file may not or can't be written. */
  reportKeptInHistory(identity: NoteSessionIdentity, error: Error): void;

  /** Tries again what the disk has refused. To be told to wait after each failure. */
  createRetry(retry: () => void): { wait(): void; stop(): void };

  readonly persistenceDebounceMs: number;
  readonly persistenceMaxWaitMs: number;
  /** In milliseconds. */
  now(): number;
  setTimer(callback: () => void, delayMs: number): unknown;
  clearTimer(timer: unknown): void;
}

/** The newest text of a note, with those that its file may hold. */
export type UnsavedWords = Pick<LastWords, "before" | "writing" | "typed">;

/** A text that is in no file any more. */
export interface LostText {
  readonly text: string;
  /** What another program has written in its place. */
  readonly replacedBy?: string;
}

export interface FileBackedNote {
  readonly content: string;
  readonly frontmatter: NoteFrontmatter;
}

export interface UnsavedNote {
  readonly identity: NoteSessionIdentity;
  readonly error: Error;
  getText(): string;
  retry(): void;
}

export interface FileBackedWriteOptions {
  /**
   * Whether the session has taken in what the file holds now. If not, nothing is written, and the answer rejects
   * with `NoteFileChangedError`.
   */
  readonly isKnown: (fileBody: string) => boolean;
  /** Creates the note anew if it was deleted. */
  readonly recreate: boolean;
}

/** The open body as the index of references reads it. */
export interface NoteReferenceBodySource {
  getSnapshot(): NoteReferenceSnapshot;
  subscribeRevision(listener: () => void): () => void;
  /** Inserts what `planner` makes of the current body, and gives its value. */
  applyEdit<T>(options: NoteInsertionOptions, planner: (body: string) => NoteInsertionPlan<T>): T;
}

export interface NoteReferenceSnapshot {
  readonly body: string;
  readonly revision: string;
  /** The same object until the body changes. */
  readonly revisionGuard: object;
}

export interface NoteInsertionOptions {
  readonly origin?: unknown;
  /** A guard of the body that the edit was made for: another revision refuses it. */
  readonly revisionGuard?: object;
}

export interface NoteInsertionPlan<T> {
  readonly value: T;
  readonly insert?: { readonly offset: number; readonly text: string };
}
