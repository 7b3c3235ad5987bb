import type { LinkBindingRewrite, LinkRewriteProgress } from "../../../note/links/ports";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import type { PlanningKey } from "../../../note/types/builtins";
import type { UnsavedSource } from "../../../records/history/version-name";
import type { IndexChangeBatch } from "../../index/changes";
import type { AllHabitFields, NoteMeta } from "../../index/records";

/** Who makes a change. An editor adds its session, which then keeps one version of each note in History. */
export type ChangeOrigin = string | { readonly origin: string; readonly sessionId: string };

/** A note with its text. What the file doesn't hold is null, but for `title`, `created` and `updated`. */
export interface NoteRecord extends AllHabitFields, Readonly<Record<PlanningKey, unknown>> {
  readonly id: string;
  readonly type: string;
  readonly title: string | undefined;
  readonly content: string;
  readonly tags: readonly FrontmatterValue[];
  readonly created: FrontmatterValue | undefined;
  readonly updated: FrontmatterValue | undefined;
  readonly private: boolean;
  readonly status: FrontmatterValue;
  readonly priority: FrontmatterValue;
  readonly due: FrontmatterValue;
  readonly date: FrontmatterValue;
  readonly start: string | null;
  readonly end: string | null;
  readonly allDay: boolean | null;
  readonly attendees: readonly FrontmatterValue[];
  readonly habitQuantity: number | null;
  readonly habitUnit: string | null;
  readonly habitMode: string | null;
  readonly mealPlanning: NoteMeta["mealPlanning"] | null;
  readonly drawingFile: string | null;
  readonly inkFile: string | null;
  readonly filename: string;
  readonly subdir: string;
  readonly customProperties: NoteFrontmatter;
  readonly frontmatterKeys: readonly string[];
  /** The header as the file has it. */
  readonly frontmatter: NoteFrontmatter;
  /** The whole file. */
  readonly rawText: string;
}

/** A note file, read and taken apart. */
export interface NoteFileRead {
  /** Its properties. What stands within one is part of that, and is written with it. */
  readonly frontmatter: NoteFrontmatter;
  /** What is read from within them as if it were a property, too. */
  readonly inner: NoteFrontmatter;
  readonly content: string;
  /** The whole file, with a byte-order mark if it has one: what the next save patches. */
  readonly rawText: string;
  /** False when some bytes are no UTF-8: a save would destroy them. */
  readonly isUtf8: boolean;
  /** 0 when the storage tells no time. */
  readonly lastModified: number;
  readonly size: number;
}

/** A change that was worked out from what a note holds. */
export interface NoteRevision {
  readonly fields?: NoteFields;
  readonly body?: string;
  /** The body was made from the file's, so that no words of the file go. */
  readonly keepsText?: boolean;
  readonly linkBindingRewrites?: readonly LinkBindingRewrite[];
  /** When the note counts as changed, in place of now: an ISO time. */
  readonly updated?: string;
  /**
   * A text that the note's file gets whole, with its comments, its order and its spelling. `fields` are then all that its
   * header says, and none of the present one's stay.
   */
  readonly madeFrom?: string | undefined;
  /**
   * The person has just done this to the text by hand, as a tick in a preview: undo in an editor of the note takes it back.
   * What comes from elsewhere, or follows from something else, is none.
   */
  readonly isUndoStep?: boolean;
}

export interface UpdateOptions {
  /**
   * Works out the change from the file, in place of given fields and body, and anew when another program comes in
   * between. Null leaves the note as it is.
   */
  readonly revise?: (file: NoteFileRead) => NoteRevision | null;
  /** What the caller read in this same turn of the note's queue. */
  readonly preloadedNote?: { readonly meta: NoteMeta; readonly path: string; readonly note: NoteFileRead };
  /** Throws to call the update off. Runs on what was read, and again when the file has changed before it is written. */
  readonly precondition?: (meta: NoteMeta, frontmatter: NoteFrontmatter, body: string) => void;
  /** Keeps no version of the replaced text. Only for changes that lose no text. */
  readonly skipSnapshot?: boolean;
  /** Somebody is typing the body. */
  readonly isTyped?: boolean;
  readonly beforeWrite?: () => void;
  /** The write after `beforeWrite` has not happened: another program came first. */
  readonly onFileChanged?: () => void;
  /** What the file holds now, before anybody else hears of it. */
  readonly onWritten?: (bytes: Uint8Array<ArrayBuffer>) => void;
  /** Links of the note that were rewritten, so that their bindings follow. */
  readonly linkBindingRewrites?: readonly LinkBindingRewrite[];
  /** The import run or audited edit that the change belongs to. */
  readonly changeRunId?: string;
}

/** Properties to change. One given as undefined is removed. */
export type NoteFields = NoteFrontmatter;

/** What changes in a note, and who changes it. */
export interface NoteChange extends UpdateOptions, Pick<NoteRevision, "madeFrom"> {
  readonly fields?: NoteFields;
  readonly body?: string | undefined;
  readonly source: string;
  readonly origin?: string | undefined;
  /** History keeps only the first text that a session replaces. */
  readonly sessionId?: string | undefined;
  /** With it, the caller commits what changed. */
  readonly batch?: IndexChangeBatch | undefined;
}

export interface CreateNoteOptions {
  /** With it, the caller commits what changed. */
  readonly changeSet?: IndexChangeBatch;
  /** The import run that the note belongs to. */
  readonly changeRunId?: string;
  /** Writes over the file that the note has already, where the last try ended before anybody knew of it. */
  readonly reuseSameIdFile?: boolean;
  /** Fails where a file of this name is, in place of adding a number. */
  readonly failIfExists?: boolean;
  /** The name of its file, in place of one made of the title. */
  readonly filename?: string;
  /** The file of a note that this one is made from: where both headers say the same, it is written as it is there. */
  readonly madeFrom?: string | undefined;
  /** When the note's file went, if it had one: older links that name it mean it again. */
  readonly goneSince?: number;
  /** The note that is gone and had this text: whoever has it open goes on in the new one. */
  readonly replaces?: string;
  readonly progress?: LinkRewriteProgress;
}

export interface NewNoteFile {
  readonly id: string;
  readonly filename: string;
  readonly lastModified: number;
  readonly size: number;
  /** SHA-256 of the file. */
  readonly hash: string;
  /** The header that was written. */
  readonly fm: NoteFrontmatter;
}

/** A file name that nobody else in the application takes while it is used. */
export interface FreeFilename {
  readonly filename: string;
  readonly path: string;
  /** The note's own file is there. */
  readonly isOwnFile: boolean;
}

/** Who changes a note, as History and listeners are told. */
export interface ChangeAuthor {
  readonly source: string;
  readonly origin?: ChangeOrigin | undefined;
}

export interface NoteOperations {
  /** Null when there is no such note or it can't be read. A locked note fails with `NoteLockedError`. */
  get(noteId: string, options?: { readonly backgroundIo?: boolean }): Promise<NoteRecord | null>;
  /** Resolves once file, index and listeners know of the change. */
  update(
    noteId: string,
    fields: NoteFields,
    body?: string,
    source?: string,
    origin?: ChangeOrigin,
    options?: UpdateOptions,
  ): Promise<void>;
  /**
   * Changes a note from what it holds, with what is being typed in it: all that `revise` gives or nothing. Null leaves
   * the note as it is. `revise` runs again when another program comes in between. A file without an id is named by
   * "bare:" and its path, and gets none. The source stands for the origin unless there is one.
   */
  reviseNote(
    noteId: string,
    source: string,
    revise: (body: string, frontmatter: NoteFrontmatter) => NoteRevision | null,
    origin?: string,
  ): Promise<void>;
  /**
   * Changes properties of a note, locked or not, and nothing else in it. `revise` gets what the note holds, and runs again
   * when another program comes in between; undefined takes a property away. Values keep the kind that they have there.
   * Gives what stood in their places.
   */
  setValues(
    noteId: string,
    revise: (held: NoteFrontmatter) => NoteFields | null,
    by: ChangeAuthor,
  ): Promise<NoteFields>;
  /** `update` for code that has the note's turn already. What has to change in other notes is done after the turn. */
  _doUpdate(noteId: string, change: NoteChange): Promise<void>;
  /** Moves a note with all that belongs to it into the trash. */
  delete_(noteId: string, origin?: string): Promise<void>;
  /** The same for a caller that has the note's turn, and paused its text before. With a batch, the caller commits it. */
  _deleteInTurn(noteId: string, origin: string, changeSet?: IndexChangeBatch): Promise<void>;
  /** The core of every removal. The caller has the note's turn and records the note itself. */
  _trashNote(meta: NoteMeta, changeSet?: IndexChangeBatch, bytes?: Uint8Array): Promise<void>;

  /** Puts a text into a note's History that isn't in its file, such as one that another program overwrote. */
  keepNoteVersion(noteId: string, text: string, source: string): Promise<void>;
  /**
   * Keeps the note as it is now, with what is being typed in it, as a version of its own: also when its History holds
   * the same text. Whoever undoes a change finds it by its `source`. A given `body` stands in place of the present one.
   * Gives the body that it kept.
   */
  keepPresentVersion(noteId: string, source: string, body?: string): Promise<string>;
  /**
   * The same for what is being typed in a note whose file can't take it, and for what that was typed into. Of each, only
   * the last text of a `run` stays. True if a member's own copy of the note has the text as well: `copyOutsideOf`.
   */
  keepUnsavedText(noteId: string, text: string, run: object, source?: UnsavedSource): Promise<boolean>;
  /** Where a member has their own copy of a note that is no longer shared. It gets what they still type there. */
  copyOutsideOf(noteId: string): string | null;
  /** Whether a note that is gone was only moved by its owner, to where others don't have it. */
  isUnshared(noteId: string): boolean;
  _snapshotNote(noteId: string, meta: NoteMeta, source: string, text?: string, options?: SnapshotRule): Promise<void>;
  _snapshotNoteForSession(
    noteId: string,
    meta: NoteMeta,
    source: string,
    sessionId: string,
    text?: string,
    options?: SnapshotRule,
  ): Promise<void>;
  /** Keeps the text of a file beside the note, such as ".blocks.json". */
  _snapshotSidecar(noteId: string, meta: NoteMeta, source: string, suffix: string, tag: string): Promise<void>;
  _versionRetentionDays(): number;

  /** Creates a note and gives its id. Without a folder it goes where notes of its type go. */
  create(
    type: string,
    fields: NoteFields,
    body?: string,
    subdir?: string,
    origin?: string,
    options?: CreateNoteOptions,
  ): Promise<string>;
  /** The same for a caller that has the turn of links. */
  _createNote: NoteOperations["create"];
  /**
   * Where a new note goes: into the folder that somebody wants for it, or the one that the vault's settings and types
   * name. What members make always lies in the shared folder that they have open, since nothing else here is anybody's.
   */
  getSubdirForType(type: string, wanted?: string | null): string;
  /** Writes a new note's file. The caller has the turn of the new id and puts the note into the index. */
  _writeNewNote(
    type: string,
    fields: NoteFields,
    body: string,
    subdir: string,
    options?: Pick<CreateNoteOptions, "failIfExists" | "filename" | "madeFrom" | "reuseSameIdFile">,
  ): Promise<NewNoteFile>;
  /** Gives a Markdown file of another program an id, and leaves all else in it as it is. */
  _adoptBareFile(path: string, subdir: string, filename: string, changeSet?: IndexChangeBatch): Promise<string>;
  _registerMarkdownPathPropertyDefinitions(path: string): Promise<readonly string[]>;

  /** Gives the note's file the name of a new title. True when a file with the same note id was replaced there. */
  _renameFile(noteId: string, meta: NoteMeta, newTitle: string): Promise<boolean>;
  _reconcileSameIdCollider(noteId: string, path: string, ownUpdated: string): Promise<boolean>;
  /** The files beside a note that belong to it, by their endings. */
  _readAttachedSidecars(meta: NoteMeta): Promise<Map<string, Uint8Array>>;
  _moveSidecarTo(
    meta: NoteMeta,
    folder: string,
    filename: string,
    suffix: string,
    bytes: Uint8Array,
    changeSet?: IndexChangeBatch,
  ): Promise<void>;
  /** Gives the path where the drawing is now. */
  _moveDrawingFile(
    meta: NoteMeta,
    folder: string,
    filename: string,
    bytes: Uint8Array,
    changeSet?: IndexChangeBatch,
  ): Promise<string>;

  /**
   * Runs `write` with a free name for a note file, and again with the next one when the storage says that it is
   * taken after all: create the file with `fs.writeNew`. The file of the note given by its id counts as free.
   */
  _withFreeFilename<T>(
    subdir: string,
    filename: string,
    options: { readonly noteId?: string; readonly failIfExists?: boolean },
    write: (name: FreeFilename) => Promise<T>,
  ): Promise<T>;
}

export interface SnapshotRule {
  /** True unless given: then a version that can't be kept fails the call. */
  readonly requireSnapshot?: boolean;
}
