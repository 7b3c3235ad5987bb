import type { FileRevision, VaultServerFrame } from "../../../shared/account/vault-frames";
import type {
  IncomingRevision,
  NewFile,
  NoteMovedOut,
  RevisionAncestor,
  SeenFile,
  ServerAddressing,
  Underway,
} from "../../records/sync/apply";
import type { Compression, FilePayloadMeta } from "../../records/sync/file-payload";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import type { FileTraits, LeftShare, SecretFile } from "../../records/sync/share-routes";
import type { OutboxWire } from "../safety/file-outbox";
import type {
  DecodedFilePayload,
  EncodedFilePayload,
  FilePayloadInput,
  MovePayloadInput,
  SealedBytes,
  SealedContent,
} from "../safety/payload";
import type { SuppressionReason } from "../safety/set-aside";

/** What is to be said of a file, but for its content. */
export interface RevisionToSeal
  extends Pick<
    FilePayloadInput,
    "file" | "now" | "moved" | "movedTo" | "settles" | "secret" | "vouched" | "after" | "onto" | "inShare"
  > {
  readonly path: string;
  /** The head that it replaces. */
  readonly baseRevId: string | null;
  /** The owner takes it back. */
  readonly withdrawn?: true;
}

/** A file that may not go there as it is. The code says why. */
export class WithheldError extends Error {
  override readonly name = "WithheldError";

  constructor(readonly code: ShareRefusal) {
    super(`This file isn't sent: ${code}.`);
  }
}

/** A revision that this device doesn't take in unless a person wants it. The problem says why. */
export class UnwantedRevisionError extends Error {
  override readonly name = "UnwantedRevisionError";

  constructor(readonly problem: string) {
    super(`This revision isn't taken in: ${problem}.`);
  }
}

export interface ContentOfFile {
  readonly file: string;
  /** Where it lies here. The others may have it under another name, which a private file has here. */
  readonly path: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Worked out if nobody knows it yet. */
  readonly contentHash?: string;
}

export interface UpdateOfFile extends ContentOfFile {
  /** Of what the server has now. */
  readonly compression: Compression;
  /** Reads what the server has now. Null if that isn't known here. */
  before(): Promise<Uint8Array | null>;
}

/** What a file at a path of the server has been. */
export interface FileHistory {
  /** The hashes of its contents, newest first; null for a deletion, and `SHARED` where it went into a shared folder. */
  readonly versions: readonly (string | null)[];
  /** The revisions that brought them. */
  readonly revIds?: readonly string[];
  /** What each of them had come after in a folder that is shared no longer, as in `FilePayloadMeta`. */
  readonly inShare?: readonly (readonly string[])[];
  /** What the first of them followed in a shared folder, as it was sealed. */
  readonly after?: string;
  /** There were others before these, which the server has lost or forgotten. */
  readonly isCutShort?: boolean;
  /** The last one that has left the path has another one on this very server. */
  readonly isMoved?: boolean;
  /** The number of the file that lies there now. Missing for none. */
  readonly file?: string;
}

export const SHARED = "shared";
export const NO_HISTORY: FileHistory = { versions: [] };

/**
 * Whether the vault has never had anything else of a file, wherever that lay until it left. Then whoever has moved it into a
 * shared folder began with that.
 */
export function isOnlyVersion(history: FileHistory, file: string, contentHash: string): boolean {
  const { after, isCutShort } = history;
  // What another file holds that has its old place by now tells nothing of it.
  const begin = (history.file ?? file) === file ? 0 : Math.max(history.versions.indexOf(contentHash), 0);
  const versions = history.versions.slice(begin);
  const hasLeft = versions[0] === null || versions[0] === SHARED;
  const known = hasLeft ? versions.slice(1) : versions;
  return !isCutShort && after === undefined && known.length > 0 && known.every((version) => version === contentHash);
}

/**
 * The other end of an engine: a person's vault on the server, or a shared folder. The engine decides what happens to
 * files. How that is sealed, said and asked for, its remote knows.
 */
export interface SyncRemote extends OutboxWire {
  readonly addressing: ServerAddressing;
  /** Whether nothing of this device is wanted there. */
  readonly isReadOnly: boolean;
  /** Whether what changes here waits until it may be sealed again. */
  readonly isHeld: boolean;
  /** How the others know whoever works here. */
  memberLabel?(): string | null;
  /** Whether whoever works here may take files back that others have. */
  readonly mayWithdraw: boolean;
  /** Whether what changes here now is for nobody else, also once this device may send again. */
  readonly isForNobody: boolean;
  /** Why no file of such a name travels there; null for one that does. */
  refusalOf(path: string): SuppressionReason | null;
  /** Whether a path leads into another shared folder, which lies in this one here. Nothing may come there. */
  isOfAnother?(path: string): boolean;
  /** Why a file of such a name stays here, where people who have the same folder would look for it. */
  refusalOfName(path: string): ShareRefusal | null;
  /** Whether a file that moved to a shared folder may go from there: the share has whatever lies here. */
  isHandedOver(path: string, isHere: boolean): boolean;
  /** Whether such a file lies somewhere in the shared folder that has this path. */
  isInShare(path: string, file: FileTraits): boolean;
  /** The number under which a shared folder has, or had, a file that lies at this path by now, as `SyncedBefore` tells it. */
  numberInShare(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null>;
  /** Has a note take up what came of it here, if a shared folder has it by now. */
  joinMoved(note: NoteMovedOut): Promise<boolean | undefined>;
  /** Has a shared folder bring a note back that isn't here any more either, since another device has moved it as well. */
  bringBackInShare(file: string): void;
  /**
   * What the members of a shared folder have of a file that this remote is to have from now on. Of a note that
   * was moved out of there, what both began with.
   */
  sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null>;
  /** The hash of that for a file at this path, also where nobody keeps the content. */
  sharedHash(path: string, file: string): Promise<string | null>;
  /**
   * Whether such a folder had a newer version of a file as its owner took it back, which never came here. With a hash, also
   * whether the version that holds this is still to be taken in here; undefined while nobody can tell.
   */
  isOutdatedInShare(file: string, contentHash?: string): boolean | undefined;
  /** Whether its owner has taken a file back from such a folder, where it lies or lay, and hasn't published it since. */
  isTakenBackInShare(path: string, file: string): boolean;
  /**
   * Whether this device has taken a file away from such a folder, as that one's server knows. With a hash, also whether it has
   * taken away one that held this, as nobody hears any more.
   */
  wasDeletedInShare(path: string, file: string, contentHash?: string): boolean;
  /** Whether its owner has published a file again in a share, after this time. */
  wasPublishedSince(file: string, time: number): boolean;
  /** What is on its way of a file between this device and a shared folder's server, or may have arrived by now. */
  underwayInShare(file: string): Underway | null;
  /** Whether shared folders carry some of the files here. */
  readonly hasShares: boolean;
  /** Whether a path lies in a folder that others have, too, whoever carries the file there. */
  isInSharedFolder(path: string): boolean;
  /** Whether two paths lie in one shared folder, and so are for the same people. */
  areInOneShare(path: string, other: string): boolean;
  /**
   * Where shared folders have a note, by its id, or at this path if it has none. With a number, it is that file. Undefined
   * if nobody can tell, since the folder isn't open.
   */
  placeInShare(path: string, noteId: string | null, file?: string): string | null | undefined;
  /** Whether the shared folder that has this path wouldn't take a new file with this content. */
  isRefusedInShare(path: string, bytes: Uint8Array): Promise<boolean>;
  /** Whether the shared folder that has this path has yet to find out if it takes a file that holds this by now. */
  isUndecidedInShare(path: string, contentHash: string): boolean;
  /** Whether a shared folder has the file at a path marked as its owner's alone. */
  isSecretInShare(path: string): boolean;
  /** The files in shared folders that may mean a new file of this device by its name, and not one that others have. */
  writtenInShares(file: NewFile): readonly string[];
  /** Whether somebody is asked about two versions in a shared folder, of which this very report tells. */
  asksAboutInShare(conflictId: string, report: string): boolean;
  /** Folders whose shares aren't open yet: nobody can tell what has come to them. */
  readonly closedShares: readonly string[];
  /** Has a shared folder leave a path to a file that its owner keeps to themselves. Null once none comes. Never waits. */
  makeWayInShare(path: string, file: SecretFile | null): void;
  /** Has a shared folder look anew at a file of which it may take nothing more. */
  holdBack(path: string): void;
  /** Whether a shared folder that lets go of its files may still change the one at a path, or null for any. */
  isChangingInShare(path: string | null): boolean;
  /** Whether the shared folder in which a path lies has taken in here all that its server has. */
  hasShareCaughtUp(path: string): boolean;
  /** Whether a path lies in a shared folder that lets go of its files. */
  isGivenBack(path: string): boolean;
  /** Whether one of them isn't open yet, and nobody can tell what it has. */
  readonly isShareOpening: boolean;
  /** Whether a file can be judged only beside the notes that come with it. They go first. */
  followsNotes(path: string): boolean;
  /** Whether a file that follows notes may come in, now that they are here. */
  takesIn(path: string, bytes: Uint8Array, received: FileRevision): Promise<boolean>;

  /**
   * Seals a file's content as far as that can be done before anybody knows which revision it comes after. Fails with a
   * `WithheldError` for what may not leave.
   */
  sealContent(content: ContentOfFile): Promise<SealedContent>;
  /** The same of only what changed since the revision that the server has. Null where a file goes whole. */
  sealUpdate(update: UpdateOfFile): Promise<SealedContent | null>;
  /** The same for a video, whose bytes are gone afterwards. */
  sealLongContent(content: ContentOfFile): Promise<SealedContent>;
  /** Null content for a deletion. What is sealed of its content all the same keeps the file for whoever wants it back. */
  sealRevision(revision: RevisionToSeal, content: SealedContent | null): Promise<EncodedFilePayload<SealedBytes>>;
  sealMove(
    move: Omit<MovePayloadInput, "vaultId">,
  ): Promise<{ readonly encryptedMeta: string; readonly encryptedMetaDelete: string }>;
  /** Whether the owner of a shared folder has written a revision. */
  isByOwner(received: FileRevision): boolean;
  openMeta(received: FileRevision): Promise<FilePayloadMeta>;
  openRevision(received: FileRevision, content: string | SealedBytes | null): Promise<DecodedFilePayload>;
  /** The content of a revision that came as an update of the one before. */
  openUpdate(received: FileRevision, meta: FilePayloadMeta, before: Uint8Array): Promise<Uint8Array>;
  /** The revisions before this one, newest first, as far as they can be known. */
  lineageOf(revision: IncomingRevision): Promise<readonly RevisionAncestor[]>;

  historyAt(path: string): Promise<FileHistory>;

  /** The sealed content that a revision refers to; undefined when there is a newer one. */
  download(received: FileRevision): Promise<SealedBytes | undefined>;
  /** What the server has at a path now; null for nothing. Where several files may have the path, `file` says which. */
  askForHead(path: string, file?: string): Promise<FileRevision | null>;
  /** Has files come for which the server can't be asked: only their names are known, or there is no line. */
  fetchUnknown?(): Promise<void>;
  /**
   * Everything on a page of the catch-up was taken in, or is on its way. Not whole: something had to be passed over, and
   * is to come again.
   */
  acknowledge(catchUpId: string, isWhole: boolean): Promise<void>;
  /** Whether the frame answers a question that was asked here. */
  takeAnswer(frame: VaultServerFrame): boolean;
  lineLost(): void;
}
