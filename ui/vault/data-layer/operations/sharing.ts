import type { ShareLinkDocument } from "../../../note/links/share-link-bindings";
import type { FileMark } from "../../../records/sync/manifest";
import type { ShareRefusal } from "../../../records/sync/share-refusals";
import type { FileKey } from "../../index/records";
import type { ReferenceSourceFormat } from "../../references/records";

/** What would leave with folders that somebody is about to share. */
export interface ShareContentPreview {
  readonly noteCount: number;
  /** All other files, also those that belong to notes, such as a canvas. */
  readonly assetCount: number;
  /** Those of them that lie elsewhere, and come along because notes in the folders show them. */
  readonly comingAlong: readonly string[];
  /** Those that no note shows. A private one may have left them as it was deleted. */
  readonly unshown: readonly string[];
  readonly bytes: number;
  /** How many notes of other programs get an id, a title and dates on their way. */
  readonly adoptedCount: number;
  /** What stays on the owner's own devices. */
  readonly heldBack: readonly { readonly path: string; readonly code: ShareRefusal }[];
}

/** A file that notes of a shared folder show, and that lies elsewhere: the others find nothing in its place. */
export interface ShownFile {
  readonly path: string;
  readonly size: number;
  /** What shows it there: notes, and files beside them. */
  readonly sources: readonly string[];
  /** Whether it has to stay where it is, so that the others get a copy. */
  readonly isNeededHere: boolean;
}

/** A note that others may see from now on, or no longer. */
export interface AudienceChange {
  readonly note: FileKey;
  /** Where it was when others may have seen it; null if it was its owner's alone. */
  readonly from: string | null;
  /** Whether another device of the owner did it, which then sees to the rest. */
  readonly isElsewhere?: boolean;
}

export interface WrittenHow {
  /** The origin of the change. Without one, the owner is known to have made it. */
  readonly by?: string;
  readonly isTyping?: boolean | undefined;
}

export interface ShownFiles {
  /** Those that may go to others. */
  readonly files: readonly ShownFile[];
  readonly heldBack: ShareContentPreview["heldBack"];
  readonly left: readonly LeftFile[];
  /** Notes with a canvas that stays for now. What only that shows comes along once it may leave. */
  readonly waiting: ReadonlySet<FileKey>;
}

export interface MissingFiles {
  readonly files: readonly string[];
  /** Whether there may be more: what came from elsewhere into a note may be the owner's, and the computer where it was typed knows. */
  readonly mayBeMore: boolean;
}

/** One that can't come along now, and why. */
export interface LeftFile {
  readonly path: string;
  readonly error: unknown;
}

/** Knows who else is at work on the files of shared folders. */
export interface SharePresenceProvider {
  /** Their names, of which one may come twice. */
  editorsOf(path: string): readonly string[];
  onChange(listener: () => void): () => void;
}

/** What a note says, or a file beside it, as it is about to leave. */
export interface NoteText {
  readonly path: string;
  readonly bytes: Uint8Array;
  /** What the others have of it. */
  readonly before?: Uint8Array;
  /** Its owner has just let others see it, with all that it shows but for what others have named in it. */
  readonly isPublished?: boolean;
}

/** What sync remembers of a file that somebody asks about. */
export interface KnownFile {
  readonly mark?: FileMark | undefined;
  /** It has only just come: the note that shows it may be yet to be saved. */
  readonly isNew?: boolean;
  /** Whether it is new, and holds the very same as a private one. Asked only if no note shows it. */
  isCopyOfSecret?(): Promise<boolean>;
  /** What others have of it so far. Missing where nothing is about to leave. */
  sentBefore?(): Promise<Uint8Array | null>;
  /** Whether others than this person have written in a note here. What it shows may be their idea. */
  isByOthers?(notePath: string): boolean;
  /** What the others have of it. Null if nobody here knows that. */
  sharedContent?(): Promise<Uint8Array | null>;
  /** Whether the others have the note at a path, under this id. */
  isWithOthers?(path: string, noteId: string): boolean;
}

/** Tells which files notes mean whose names other ones have on this device. Paths are those of the vault. */
export interface MeantFiles {
  /** Where a file lies here that a note means by a path. Null if it means the one that lies there. */
  fileMeantBy(notePath: string, path: string): string | null;
  /** The paths at which notes look for a file. None for one that has its own name here. */
  namesInNotes(path: string): readonly string[];
  /** Has a file of others leave a path to one that comes back there, if only its owner had that. False if it stays. */
  leaveName(path: string, contentHash: string): Promise<boolean>;
}

/** Remembers which files are their owner's alone, wherever they go. Sync does, with all else that it knows of them. */
export interface FileMarks {
  /** The folders that others have, too. */
  readonly sharedFolders: readonly string[];
  markOf(path: string): Promise<FileMark | undefined>;
  /** What lies at a path, or is about to be written there with this content, is its owner's alone from now on. */
  keepSecret(path: string, contentHash?: string): Promise<void>;
  readonly meant?: MeantFiles;
}

/** What leaves the vault for people with whom folders are shared, and what comes from them. */
export interface SharingOperations {
  /**
   * The bytes of a file of this vault that may go to the members of the folders `roots`; null for a deletion. Throws a
   * `ShareAdmissionError` for a file that has to stay. A note without an id gets one, and can go then.
   */
  prepareOwnerSharePublication(
    path: string,
    bytes: Uint8Array | null,
    roots: readonly string[],
    known?: KnownFile,
  ): Promise<Uint8Array | null>;
  /**
   * Whether a file of the folders `roots` may be taken in from one of their members. They may bring what the owner could have
   * published, and still show notes there that the owner has taken back. What another device of the owner sent may show any
   * note.
   */
  acceptsFromMember(path: string, bytes: Uint8Array, roots: readonly string[], isByOwner?: boolean): Promise<boolean>;
  /**
   * Whether a file that is no note, such as a picture, is its owner's alone where the folders `roots` are shared: it is
   * marked so, or private or locked notes show it and no note there does. What others have already never is. Fails with an
   * `UndecidedError` while nobody can tell. Without `roots`, all folders here that are shared.
   */
  isSecretFile(path: string, roots?: readonly string[], known?: KnownFile): Promise<boolean>;
  /**
   * All files of the vault that are no notes and that private and locked notes alone show, also where nothing is shared. Those of
   * which nobody can tell now are among them.
   */
  findPrivateFiles(): Promise<ReadonlySet<string>>;
  /**
   * Whether a file lies in a folder that others have, who don't have the file: a private note may have left it. False if it is
   * put on a canvas that they see.
   */
  _isUnseenByOthers(path: string, canvas?: FileKey): Promise<boolean>;
  /** The files that stand in a note, and in no other one that others see: they are private with it. */
  findFilesOnlyIn(noteId: FileKey): Promise<readonly string[]>;
  /** To be called before a file is written that is made of another one, such as a copy: it is as secret as that. */
  keepAsSecret(path: string, source: string, bytes: Uint8Array): Promise<void>;
  /** The same before a deleted file comes back. A file of others that has its name by now gets another one here. */
  _leaveNameTo(path: string, bytes: Uint8Array): Promise<void>;
  /**
   * The files that the text of a note, or its canvas, shows and that are no notes, by their paths: with true where they stand in it, and
   * with false where only links lead to them. What belongs to a saved web page is shown with that.
   */
  filesShownIn(notePath: string, text: Uint8Array): Promise<ReadonlyMap<string, boolean>>;
  /**
   * The file that a note means by the path of another one: where that is its owner's alone, others have theirs under its name,
   * and a note that they see shows it to everybody.
   */
  fileMeantBy(notePath: string, path: string): string;
  /** The paths at which notes look for a file that has another name here. */
  namesInNotes(path: string): readonly string[];
  /** The path of the note that names a file as its drawing or handwriting, which needn't lie beside it. */
  findNoteOf(path: string): string | null;
  /** Null as long as nothing here syncs. */
  setFileMarks(marks: FileMarks | null): void;
  /** Whether a path lies in the folder that collects what the owner captures. That is never shared. */
  isPersonalInbox(path: string): boolean;
  /** Whether the people with whom folders are shared have a note, too, as far as that is known right now. */
  isForOthers(key: FileKey): boolean;
  /** Looks at all files of the folders as their publication would, and changes nothing. */
  previewOwnerShare(
    roots: readonly string[],
    options?: { readonly signal?: AbortSignal; readonly onProgress?: (files: number) => void },
  ): Promise<ShareContentPreview>;
  /**
   * Has the files that notes of a folder show from elsewhere in the vault come along into its attachments. To be called before
   * the folder is shared, once its owner has agreed. Fails where the disk is full.
   */
  bringShownFiles(folder: string, files?: ReadonlySet<string>): Promise<void>;
  /** The files that come along if others move into a shared folder, since notes among these show them. */
  findFilesComingAlong(paths: readonly string[], sharedFolder: string): Promise<readonly string[]>;
  /** The files that are missing in a folder for everybody else, since it was shared before such files came along. */
  findMissingFiles(folder: string): Promise<MissingFiles>;
  /**
   * To be told of what somebody else has made of a file, before it is written here. What others name in notes from elsewhere in the
   * vault doesn't come along, whatever its owner does with these notes later.
   */
  heedMembersText(path: string, bytes: Uint8Array): Promise<void>;
  /**
   * To be told of a file that turns out to be private. Others may have named it before it was there, in notes that they have
   * written in.
   */
  heedPrivateFile(path: string, isByOthers: (notePath: string) => boolean): Promise<void>;
  /**
   * Whether others have named this private file in a note: wherever their words go, its owner hasn't chosen it. `changed` names
   * it, and was there before: a line in it that stands in none of their notes is its owner's word, unless theirs have moved.
   */
  isOthersWish(path: string, changed?: NoteText): Promise<boolean>;
  /** Whether there may be a note with an id that the index doesn't know. Whoever is told so asks again. */
  _mayNoteBeThere(noteId: string): boolean;
  /** To be called before a note is written that was for its owner's eyes alone: a crash must not part it from its files. */
  _foreseeAudience(note: FileKey): Promise<void>;
  /** Has the same done for what the owner has just named in a note, or in a file beside it. `before` is the text until then. */
  _takeOwnText(note: FileKey, format: ReferenceSourceFormat, before: string, how: WrittenHow): void;
  /** Has the same done for notes that others can see from now on, and undone for those that they no longer can. */
  _takeAudienceChanges(changes: readonly AudienceChange[]): Promise<void>;
  /** Where links inside the folders lead, without a word of what isn't shared. */
  buildOwnerShareScopeLinkProjection(roots: readonly string[]): Promise<{ readonly document: ShareLinkDocument }>;

  /** `prepareOwnerSharePublication` for a member, who publishes to the folders of the open workspace. */
  prepareSharedWorkspacePublication(
    path: string,
    bytes: Uint8Array | null,
    known?: KnownFile,
  ): Promise<Uint8Array | null>;
  /** Whether a file beside a shared note may be taken in from another member. */
  validateSharedIncomingSidecar(path: string, bytes: Uint8Array): boolean;
  /** Takes in where the owner says that links lead. */
  applyOwnerShareLinkProjection(bytes: Uint8Array): Promise<void>;

  /** Null for a vault that nobody else sees. */
  setSharePresenceProvider(provider: SharePresenceProvider | null): void;
  /** The names of the others who write in a note now. */
  listNoteEditors(noteId: string): readonly string[];
  /** Called when others begin to write in some note, or no longer do. */
  onNoteEditorsChange(listener: () => void): () => void;
}
