import type { VaultFsStat } from "../../../shared/fs/types";
import type { PathMove } from "../workspace/navigation-paths";
import type { FilePayloadMeta } from "./file-payload";
import type { FileSight, ManifestEntry, ManifestStore } from "./manifest";
import type { HandwritingMerger } from "./merge-outcome";
import type { PassedClashStore } from "./passed-clashes";
import type { RevisionStore } from "./revision-store";
import type { SyncedVault } from "./synced-vault";

/** A revision of the server, opened and found to belong where it arrived. */
export interface IncomingRevision {
  readonly path: string;
  readonly revId: string;
  readonly parentRevId: string | null;
  readonly meta: FilePayloadMeta;
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  /** What its file was where this device synced it before. */
  readonly agreedBefore?: AgreedBefore;
  /** In a deletion: the owner of a shared folder has taken the file out of it. */
  readonly isTakenOut?: boolean;
  /** Whoever works here wrote it, on another device of theirs. */
  readonly isOwn?: boolean;
  /** Its owner keeps the note private: should it come here anew, it is so from the start. */
  readonly isPrivate?: boolean;
  /** It answers a put of this device: then it counts even if it is older than what was accepted. */
  readonly isAnswer?: boolean;
  /** Of such an answer: when the server took it, by its clock. */
  readonly storedAt?: number;
}

/** Remembers which sections of conflict reports were begun, in case their conflicts are never recorded. */
export interface UnfinishedReportStore {
  begin(conflictId: string, report: string): Promise<void>;
  /** Where a section was begun whose conflict isn't recorded yet. */
  reportOf(conflictId: string): string | undefined;
  end(conflictId: string): Promise<void>;
}

/** Remembers where private notes lay that went from here with a revision. */
export interface PrivatePlaceStore {
  leave(path: string, bytes: Uint8Array): Promise<void>;
  settle(path: string): Promise<void>;
}

/**
 * By what the server tells files apart: in a vault by their paths. In a shared folder each has an address of its own, made
 * of its number, where a move is one more revision. Nobody else keeps two of them from having one path there.
 */
export type ServerAddressing = "by-path" | "by-file";

/** What every step of the road of incoming files works with. */
export interface RemoteApplyContext {
  readonly vault: SyncedVault;
  readonly manifest: ManifestStore;
  readonly revisions: RevisionStore;
  readonly unfinishedReports: UnfinishedReportStore;
  readonly privatePlaces: PrivatePlaceStore;
  /**
   * By path, what was kept of a file that couldn't be replaced or deleted then, and when. Another program may hold it for
   * hours, and one copy is enough for all tries of a day.
   */
  readonly keptBefore: Map<string, { readonly copy: string; readonly keptAt: number }>;
  readonly handwriting: HandwritingMerger;
  /** By their numbers, the files that may not go to the others. */
  readonly withheld?: ReadonlyMap<string, unknown>;
  readonly addressing: ServerAddressing;
  now(): number;
  /** Told of what must not happen. */
  onError(error: unknown): void;
  /** How the others know whoever works here. Null as long as nobody has said. */
  memberLabel?(): string | null;
  /** Resolves once all that has come is taken in, or the line is gone. False when sync has ended. */
  tookIn(): Promise<boolean>;
  /** Whether a shared folder carries what lies at a path. */
  isShared?(path: string): boolean;
  /** Whether nothing leaves this device for there. */
  isReadOnly?(): boolean;
  /** Whether this is a device of a shared folder's owner, who may take files back from the others. */
  mayWithdraw?(): boolean;
  /** Whether nobody else gets what was changed in a file here, also once this device may send again. */
  isForNobody?(path: string, entry: ManifestEntry | undefined): boolean;
  /** Told where sync has moved a file, since nobody may have read yet what is for nobody else in it. */
  followForNobody?(from: string, to: string): void;
  /** Whether somebody is asked before a file goes that only an older copy of a shared folder still has. */
  asksAboutLeftovers?(): boolean;
  /** Whether a path belongs to this person alone, although its folder is shared. */
  isPersonal?(path: string): boolean;
  /** Whether a program here may go on at a path with a private note that another device has moved or deleted. */
  isPrivatePlace?(path: string): boolean;
  /** The note to which a file belongs, where that one's name doesn't tell. */
  noteOf?(path: string): string | null;
  /**
   * Whether the owner of a shared folder has what an unsent file holds elsewhere, or had it under this number before. The vault
   * may still know the file itself, which doesn't count if `besides` is the storage's number for it.
   */
  livesElsewhere?(file: string, unsent: ManifestEntry, besides?: number): boolean;
  /** The same of one that may be new: that the file with this number lies elsewhere says nothing of it. */
  isHeldElsewhere?(file: string, unsent: ManifestEntry): boolean;
  /** Whether a shared folder of the vault has found a file in it that somebody has moved there on this device. */
  wasGivenToShare?(file: string): boolean;
  /** Whether a file isn't the note that had its place in a shared folder: somebody has moved that out, or a member deleted it. */
  isSuccessor?(entry: ManifestEntry): Promise<boolean>;
  /** Whether the owner of a shared folder has a file there with their vault, which knows it by another number. */
  isOtherInVault?(path: string, file: string): boolean;
  /**
   * What the members of a shared folder have of a file that came back from there. Without a path, its number alone tells
   * which one is meant.
   */
  sharedContent?(path: string | null, file?: string): Promise<Uint8Array | null>;
  /** What this device had of a file as that followed another device to a path in a shared folder. */
  broughtContent?(path: string, file: string): Uint8Array | null;
  /** Whether a shared folder has the file with this number at a path. */
  isInShareAs?(path: string, file: string): boolean;
  /** Where a file is to lie here that another device has moved: with its folder, which may have another name here. */
  placeInRenamed?(file: MovedElsewhere): string;
  /** The files that came last to the same folder with it, and may have gone on with that by now. */
  lastInRenamed?(file: PathMove): readonly string[];
  /** For a new file at this path, maybe a note with this id. */
  createNumber(path: string, noteId: string | null): string;
  /** The revisions before this one, newest first, as their authors sealed them. Asks the server. */
  lineageOf(revision: IncomingRevision): Promise<readonly RevisionAncestor[]>;
}

/** A file that another device has moved, and where it lies here. */
export interface MovedElsewhere {
  readonly path: string;
  /** Null if the server has only said that it isn't there any more. */
  readonly serverPath: string | null;
  /** Where the server has it from now on, and since which revision. */
  readonly to: string;
  readonly revId: string;
}

/** What this device and the server agreed on for a file before a shared folder had it. */
export interface AgreedBefore {
  readonly contentHash: string;
  /** Null if nobody has kept them. */
  readonly bytes: Uint8Array | null;
  /** Where the share's version stands: what was agreed on has all of it, or the other way round. */
  readonly theirs: "earlier" | "later" | "unknown";
  /** Of an earlier one: somebody may have gone back to it later, as whoever did may tell in a moment. */
  readonly mayBeBack?: true;
  /** Where it lay, if the share has it under the same number. It may have been moved or deleted since. */
  readonly place?: string | null;
  readonly isGone?: boolean;
  /** What this device's storage called it. */
  readonly inode?: number | undefined;
}

/** What a file of a shared folder held on this device. */
export interface SharedVersion {
  readonly contentHash: string;
  /** Null if nobody has kept them. */
  readonly bytes: Uint8Array | null;
}

/** A file of this device that others don't have yet, as links name it. */
export interface NewFile {
  readonly name: string;
  /** Whoever has written of it has done so since then. */
  readonly since: number;
}

/** A note that is deleted in a shared folder on one side, and has changed there on the other. */
export interface NoteMovedOut {
  readonly file: string;
  /** Of a file without one, its number tells which one is meant. */
  readonly noteId: string | null;
  /** With which both began; null if nobody can tell. */
  readonly base: Uint8Array | null;
  /** The same of a picture or the like, of which nobody keeps that. */
  readonly baseHash?: string;
  /** It comes from a shared folder, where nobody looks for it: it may lie in another one, which has its own number for it. */
  readonly isFromShare?: true;
  /** What another shared folder had before that is a copy. */
  readonly since?: number;
  /** Where it lay in the folder. */
  readonly from: string;
  /** What somebody else has made of it; null if that lies there. */
  readonly changed: Uint8Array | null;
  /** Only its number tells which one is meant: another one with its id is a copy. */
  readonly isByNumber?: true;
  /** Its owner has made it private, wherever it lies. */
  readonly isPrivate?: true;
  /** What this device's storage called it in the folder. Whatever has that number by now is the very file. */
  readonly inode?: number | undefined;
  /** When it came there from elsewhere. What has stood still since before that is what it was made of. */
  readonly cameAt?: number;
  /** The numbers that the vault gave to what lies in shared folders. A note with another one of these is a copy. */
  readonly others?: ReadonlySet<string>;
  /** What somebody else had made of it before that, the latest first. */
  readonly before?: readonly Uint8Array[];
  /** It is tried again in some seconds: the note may still get words at its new place that the folder had. */
  readonly mayWait?: true;
  /** Somebody is asked about values of it, which are only still the ones in question once it has all that the folder had. */
  readonly isAsked?: true;
}

/** A file that is gone from its shared folder, as another one may find it. */
export type MovedFile = Pick<NoteMovedOut, "file" | "noteId" | "base" | "baseHash" | "from" | "inode" | "since">;

/** By which a file without an id is found again that somebody has moved. */
export interface SeenFile extends Pick<FileSight, "inode" | "contentHash" | "size"> {
  /** Whoever writes in a text as they move it leaves its name, and most of its words. */
  readonly text?: MovedText | undefined;
}

/** A text without an id that is new where it lies. */
export interface MovedText {
  readonly name: string;
  read(): Promise<Uint8Array | null>;
}

/** What is known of a note that was being written when something stopped, and when that began. */
export interface WrittenNote {
  readonly noteId: string;
  readonly contentHash: string | null;
  readonly since: number;
}

/** A text or a deletion goes to the server. "News" has come from there, and this device is still to take it in. */
export type Underway = "text" | "deletion" | "news";

/** A vault whose files a shared folder has by now. Paths are those of the folder. */
export interface SyncedBefore {
  /** Of files that go from the vault to the share, or back. */
  readonly passedClashes: PassedClashStore;
  /**
   * The number of a file that lies at a path by now, perhaps after a move. Null if no other device can know it. `seen` is the
   * file as it lies there.
   */
  numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null>;
  /** Tells after a start that the share has had a file from this device under this number. */
  recallGiven(file: string): void;
  /**
   * What was agreed on for a file that the share has under a number and at a path, and how its version with the hash
   * `theirs` relates to that. Null when nothing is known. `isOwn` if the share has it from another device of its owner.
   */
  agreedOn(file: string, path: string, theirs: string, isOwn: boolean): Promise<AgreedBefore | null>;
  /** Calls once as soon as the vault has heard more of a file, such as that another device has moved it into the folder. */
  awaitNews(file: string, heard: () => void): void;
  /** Has the note take up the other version, if the vault has it elsewhere by now. Then nothing of it is left in the folder. */
  joinMoved(note: NoteMovedOut): Promise<boolean>;
  /**
   * A note goes from the folder into which somebody has moved it here, since another device has moved it as well. As long as the
   * server has it where it was, nobody has deleted it: it comes back, unless the folder has it elsewhere than at `from`.
   */
  bringBackMoved(file: string, from: string): void;
  /**
   * Brings a note to a path to which another device has moved it. False unless it lies elsewhere, and nothing there. "later"
   * if the vault is taking in that very move, and this device's storage has refused it a moment ago.
   */
  bring(file: string, to: string, noteId: string | null, revId: string): Promise<boolean | "later">;
  /** Whether a file that was moved to a path lies elsewhere on this device, since something else has its name there. */
  isLeftOutside(file: string, path: string): boolean;
  /** Whether the person keeps what they write at a path on this device: then it goes to nobody else either. */
  isIgnored(path: string): boolean;
  /**
   * Whether a note, as the share knows it, lies in the folder again, from where the vault still has it elsewhere. `file` is the
   * number by which the vault knows it, if the folder has that for what still lay there. With `since`, only if it has come to the
   * vault after that time.
   */
  isMovedBack(there: ManifestEntry, file?: string, since?: number): Promise<boolean>;
  /** Whether a note that isn't here is a private one on the owner's other devices. */
  isPrivateAway(noteId: string): Promise<boolean>;
  /** Whether the server has a file at a path that may still come here, such as a private note. */
  expects(path: string): boolean;
  /** Whether a note lies in the vault where no folder is shared. `inode` is the number that the storage had for it. */
  isOutside(noteId: string, inode?: number): Promise<boolean>;
  /** Whether it is private there. */
  isNotePrivateOutside(noteId: string): Promise<boolean>;
  /** A new note of the folder that was just written when the application ended, wherever somebody has moved it since. */
  findWritten(note: WrittenNote): Promise<FileSight | null>;
  /** Whether the vault has yet to find out what lies at some paths. A file that is gone here may have gone there. */
  isLooking(): boolean;
  /** What is on its way of a file between this device and the vault's server, or may have arrived by now. */
  underway(file: string): Underway | null;
  /** Whether the owner keeps a note private that lies at another path by now: what lies at this one is a copy of it. */
  isPrivateElsewhere(file: string, path: string, noteId: string | null): Promise<boolean>;
  /** Whether the vault's server has what lies at a path, but not under this number. */
  isOtherFile(path: string, file: string): boolean;
  /** What lies where no folder is shared, by the numbers that the storage has for it. */
  filesOutside(): Promise<ReadonlyMap<number, FileElsewhere>>;
  /** Whether a file that is no note is marked as its owner's alone, or any file at all. */
  isSecret(path: string | null): boolean;
  /** Whether a new file is one that the owner keeps to themselves elsewhere, or holds what such a file does, or did. */
  isBornSecret(path: string, file: Pick<ManifestEntry, "contentHash" | "size" | "inode">): boolean;
  /** The files of the vault that may mean a new file of this device by its name, and not one that others have. */
  writtenBeside(file: NewFile): readonly string[];
  /** Whether somebody is asked about two versions there, too, of which this very report tells. */
  asksAbout(conflictId: string, report: string): boolean;
  /** Where files with this content lie, or did until the server hears of it. */
  placesWith(contentHash: string): readonly string[];
  /** The folder has marked a file so, which the owner's other devices are to know. Never waits. */
  takeMark(path: string): void;
  /** Its owner lets the others see it. */
  reveal(path: string): Promise<void>;
  /** Makes a new file private in which a program goes on with a private note that another device has moved or deleted. */
  hideSuccessor(path: string): Promise<void>;
  /** Whether a new file at this place may be such a one. */
  isPrivatePlace(path: string): boolean;
  /** The folder has given a file another name here, of which the vault may still have to let go. Never waits. */
  followMove(from: string, to: string): void;
  /** The folder's server has a file as it is here: the vault may take it off its own. Never waits. */
  letGo(file: string): void;
  /** The file with this number has just held this in the folder, where the storage called it so. Never waits. */
  keepShared(path: string, file: string, version: SharedVersion, inode?: number): void;
  /** Whether the vault has brought here whatever a folder that is shared no longer had in a file with this hash. */
  hasFromShare(file: string, path: string, contentHash: string): Promise<boolean>;
}

export interface FileElsewhere extends Pick<VaultFsStat, "size" | "modifiedAt"> {
  /** Null if it is gone by now. */
  read(): Promise<Uint8Array | null>;
}

export interface RevisionAncestor {
  readonly revId: string;
  /** Missing where the server tells no lineages. */
  readonly parentRevId?: string | null;
  /** The same. */
  readonly file?: string;
  /** Null for a deletion. */
  readonly contentHash: string | null;
  /** These as in `FilePayloadMeta`. */
  readonly after?: string;
  readonly inShare?: readonly string[];
  readonly moved?: "share";
  readonly movedTo?: string;
}

export type ApplyResult =
  | { readonly kind: "applied" | "ignored" | "conflicted" }
  /**
   * The files are no longer as this device knows them. Once it has looked at these paths the revision is tried again:
   * nothing was lost, and what was done will be found.
   */
  | { readonly kind: "retry"; readonly look: readonly string[] }
  /** The others have the file no more. What lies at this path is for whoever wrote it alone, and has to go elsewhere first. */
  | { readonly kind: "left"; readonly path: string }
  /** Set aside by name, so that the rest goes on. */
  | { readonly kind: "refused"; readonly problem: string };

/** An entry whose file is here. */
export type PresentEntry = ManifestEntry & { readonly path: string };
