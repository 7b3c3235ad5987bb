import type { LinkBinding } from "../../note/links/records";
import type { NoteFrontmatter } from "../../note/text/records";
import type { LockerKey } from "../../records/locked-notes/locked-note";
import type { NoteMeta } from "../index/records";
import type { PresentLinks } from "./link-titles";

/** What the service of locked notes needs of the vault. */
export interface LockedNotesPort extends PresentLinks {
  readonly fs: { read(path: string): Promise<Uint8Array>; stat(path: string): Promise<{ modifiedAt: number } | null> };
  /** Gives copies of keys. Whoever asks wipes them. */
  readonly session: { require(keyId?: string): LockerKey };
  getMeta(noteId: string): NoteMeta | null;
  assertRead(meta: NoteMeta): void;
  assertMutable(meta: NoteMeta): void;
  withNoteLock<T>(noteId: string, work: () => Promise<T>): Promise<T>;
  isOpenInEditor(noteId: string): boolean;
  hasAttachedSidecar(meta: NoteMeta): Promise<boolean>;
  /** Whether two devices changed the note, and nobody has chosen yet. Both versions lie beside it, for all to read. */
  isInConflict(meta: NoteMeta): boolean;
  /** Another file that holds the note as well, for all to read, such as one that was copied in a file manager. */
  findReadableCopy(noteId: string): Promise<string | null>;
  isPersonalWorkspace(): boolean;
  /** What the types of notes name as their templates. */
  typeTemplateRefs(): Promise<ReadonlySet<string>>;
  /** The text of a note with the names that its properties have by now. */
  followPropertyNames(text: string): Promise<string>;
  /** The file of the vault that a link of the note leads to. */
  resolveAssetPath(reference: string, noteId: string): Promise<string | null>;
  collectLinkBindings(noteId: string): Promise<readonly LinkBinding[]>;
  /** What each link of a text is tied to: what is `known`, or else the note that it names now. */
  bindLinks(noteId: string, body: string, known: readonly LinkBinding[]): Promise<readonly LinkBinding[]>;
  dropLinkBindings(noteId: string): Promise<void>;
  restoreLinkBindings(bindings: readonly LinkBinding[]): Promise<void>;
  /** Keeps the text of a file in History. Of what is typed on and on, only the first. */
  snapshot(noteId: string, meta: NoteMeta, source: string, text: string, isTyping?: boolean): Promise<void>;
  /** Writes a note's file, unless it holds another text than `replaced` by now, and brings the index in line. */
  commit(noteId: string, meta: NoteMeta, bytes: Uint8Array, replaced: string): Promise<void>;
  /**
   * Removes what the vault holds of the note in the clear, beside its file. False when something is left. Once
   * `promise` was called, a start does it, should this one end before.
   */
  readonly copies: {
    promise(noteId: string, path: string): Promise<void>;
    remove(noteId: string, path: string): Promise<boolean>;
  };
}

export type LockRefusal =
  | "already-locked"
  | "not-personal-workspace"
  | "built-in-type"
  | "template"
  | "type-template"
  | "has-sidecar"
  | "in-conflict"
  | "has-copy"
  | "open-in-editor";

export type LockEligibility =
  { readonly ok: true } | { readonly ok: false; readonly reason: LockRefusal; readonly message: string };

/** A locked note, opened. */
export interface LockedNoteText {
  readonly frontmatter: NoteFrontmatter;
  readonly content: string;
}

/** With the text that both were read from. */
export interface WrittenNoteText extends LockedNoteText {
  readonly rawText: string;
}

export interface LockedNoteReadResult extends WrittenNoteText {
  readonly linkBindings: readonly LinkBinding[];
  readonly lockedAssets: readonly string[];
  readonly lastModified: number;
  /** Names this text; to be given back with the next write. */
  readonly revision: string;
}

export interface LockedNoteRequest extends LockedNoteText {
  /** A text that the note gets whole, with its comments, its order and its spelling, in place of what it holds. */
  readonly madeFrom?: string | undefined;
}

export type LockedNoteWriteRequest = LockedNoteRequest | ((current: LockedNoteText) => LockedNoteRequest);

export interface LockedNoteWriteOptions {
  /** What the writer has seen. The write is refused when the note holds something else. */
  readonly expectedRevision?: string | undefined;
  readonly linkBindings?: readonly LinkBinding[];
  readonly clearAssetMoves?: boolean;
  /** The files that the text shows, if the writer knows. */
  readonly lockedAssets?: readonly string[];
  /** An editor saves what is being typed, again and again. */
  readonly isTyping?: boolean;
}

export interface LockedNoteWriteResult {
  readonly written: boolean;
  readonly revision: string;
}

/** The note may not be locked. */
export class LockEligibilityError extends Error {
  override readonly name = "LockEligibilityError";
  constructor(
    readonly reason: LockRefusal,
    message: string,
  ) {
    super(message);
  }
}

/** An editor still holds the note. */
export class LockedNoteBusyError extends Error {
  override readonly name = "LockedNoteBusyError";
}

/** The note changed since the writer read it. Nothing was written. */
export class LockedNoteConflictError extends Error {
  override readonly name = "LockedNoteConflictError";
  constructor() {
    super("This locked note was changed elsewhere. Nothing was written.");
  }
}
