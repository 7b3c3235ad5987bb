import type { NoteFrontmatter } from "../../../note/text/records";
import type { PathMove } from "../../../records/workspace/navigation-paths";
import type { LockerStatus } from "../../locked/note-locker";
import type {
  LockEligibility,
  LockedNoteReadResult,
  LockedNoteWriteRequest,
  LockedNoteWriteResult,
  WrittenNoteText,
} from "../../locked/ports";
import type { NoteFields, NoteRecord } from "./notes";

/** Notes that only their owner can read, and the password that opens them. */
export interface LockedNoteOperations {
  getLockerStatus(): LockerStatus;
  setupLocker(password: string): Promise<LockerStatus>;
  unlockLocker(password: string): Promise<LockerStatus>;
  unlockLockerWithKey(key: Uint8Array): Promise<LockerStatus>;
  /** A copy of the key, which the caller wipes after use. */
  exportLockerKey(): Uint8Array;
  changeLockerPassword(oldPassword: string, newPassword: string): Promise<void>;
  onLockerChange(listener: (status: LockerStatus) => void): () => void;
  /** Forgets all keys. False when none was open. */
  lockAllNotes(): boolean;
  /** What is on its way into a note needs the keys. */
  lockedWritesSettled(): Promise<void>;

  getLockEligibility(noteId: string): Promise<LockEligibility>;
  /** Seals a note, and removes what the vault held of it in the clear. `copiesRemoved` says whether all of that went. */
  lockNote(noteId: string): Promise<{ readonly copiesRemoved: boolean }>;
  removeNoteLock(noteId: string): Promise<void>;
  readLockedNote(noteId: string): Promise<LockedNoteReadResult>;
  writeLockedNote(
    noteId: string,
    request: LockedNoteWriteRequest,
    options?: { readonly expectedRevision?: string | undefined },
  ): Promise<LockedNoteWriteResult>;
  /** Seals a text of a locked note that something else than its file keeps. */
  sealNoteText(noteId: string, text: string): Promise<string>;
  /** Writes a locked note again that another program has deleted. */
  recreateLockedNote(noteId: string, path: string, text: string): Promise<void>;
  /** Gives a locked note whose file is damaged a text again. The damaged file goes into the trash. */
  _replaceDamagedNote(noteId: string, text: string): Promise<void>;
  describeLockedNoteError(code: unknown): string | null;

  /** What a version of a note in History says; one that was kept of a locked note is opened. */
  readVersionText(noteId: string, filename: string): Promise<string>;
  /** The same of a text as it lies in a file, wherever that is. */
  openLockedText(text: string): Promise<string>;

  // For editors, which know no difference between an opened locked note and any other.

  /** As `get`, but opens a locked note. */
  getForEditor(noteId: string): Promise<NoteRecord | null>;
  /**
   * As `update`, but seals the text of a locked note. `precondition` gets what the note holds, and throws to call the
   * change off.
   */
  updateFromEditor(
    noteId: string,
    fields: NoteFields,
    body?: string,
    options?: { readonly precondition?: (body: string, frontmatter: NoteFrontmatter) => void },
  ): Promise<void>;
  /** Hears what a locked note holds after others have changed it, and null when it is gone. */
  watchLockedForEditor(
    noteId: string,
    listener: (note: WrittenNoteText | null, about?: { readonly internal: boolean }) => void,
  ): () => void;

  // For words that were moved out of a locked note, once undo has brought them back.

  /** Deletes a note that was made of them with all that the vault keeps of it. False when something is left. */
  deleteForGood(noteId: string, origin: string): Promise<boolean>;
  /** Takes them out of the versions of another note, in which they stood meanwhile. */
  forgetWords(noteId: string, words: string): Promise<void>;

  /** Writes down which of a locked note's files have moved. Its text follows when it is opened next. */
  _recordLockedAssetMoves(noteId: string, moves: readonly PathMove[]): Promise<void>;
}
