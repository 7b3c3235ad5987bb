import type { SyncConflictRecord } from "./conflict";
import type { FileOrigin, FilePayloadMeta } from "./file-payload";
import type { MemberPath } from "./merge-outcome";
import type { FileOutboxEntry } from "./outbox";

/** What the server has at a path. A deleted path keeps its head: the next file there names the deletion as its parent. */
export interface ServerHead {
  readonly path: string;
  /** Tells by itself how new it is: `clockOfRevision`. */
  readonly revId: string;
  /** The number of the file there, null once it was deleted or went elsewhere. */
  readonly file: string | null;
  /** Somebody has deleted the file there: it went nowhere else. */
  readonly isDeleted?: true;
  /** The owner of a shared folder has taken the file back. */
  readonly isWithdrawn?: true;
  /** The file that went along with another device from there to a shared folder. The server may still have it. */
  readonly left?: string;
  /** Where that came to lie in this vault. */
  readonly leftTo?: string;
}

/** What a device and the server agree on, for one file. */
export interface AcceptedVersion {
  /**
   * Where the server has it. Null before it was sent, and while another file lies in its old place there: its own
   * revision, or the end of catch-up, brings the new one.
   */
  readonly serverPath: string | null;
  /**
   * Set when this device can't use the server's place for it: where the file was left instead, or null for nowhere. As
   * long as it is there, neither its place nor its absence is news.
   */
  readonly staysAt?: string | null;

  /** The revision that was accepted last: its content is the base of the next merge. */
  readonly serverRevId: string | null;
  /** Null also for files that no merge can look into: their hash is enough. */
  readonly baseBytesRef: string | null;
  /** SHA-256 in lower-case hexadecimal; null for a deletion and before anything was accepted. */
  readonly baseHash: string | null;
  readonly baseSize: number;
  /** How it lies on the server. A move says it again. */
  readonly baseCompression: FilePayloadMeta["compression"];
}

/** A value that was changed here and elsewhere at the same time. */
export interface ValueClash {
  readonly member: MemberPath;
  /** Where the version that had this device's value lies among the kept bases, and the one with that of the others. */
  readonly localBytesRef: string;
  readonly presentBytesRef: string;
}

/** The file has the values of the others, and goes on syncing. The person is asked which ones they meant. */
export interface ValueClashes {
  /** Made from the last versions, as that of a conflict. */
  readonly id: string;
  readonly values: readonly ValueClash[];
  /** What the file held when somebody looked last whether these values are still open. */
  readonly seenHash: string | null;
}

/**
 * Who may see a file that is no note, whatever notes show it: its owner alone, or all who have its folder. A note says so
 * itself, and what lies beside it is as private as the note.
 */
export type FileMark = "secret" | "shared";

/**
 * What others have had, and may get no more of: a note that is private by now, one that is gone and may be private elsewhere,
 * and a file that such a note showed. "noted" is a private one whose files have been found, as far as they are known without a
 * line.
 */
export type Doubt = "hidden" | "noted" | "gone" | "shown";

/** A file as it was seen. */
export type FileSight = Pick<ManifestEntry, "contentHash" | "size" | "mtime" | "changedAt" | "inode" | "noteId">;

/** What a device knows of one file. The file is its number, not its path: it may move here, there, or both. */
export interface ManifestEntry extends AcceptedVersion {
  /** Given by the device that sent it first, and kept through every move. */
  readonly file: string;
  /** Where it lies here, null when it doesn't. */
  readonly path: string | null;

  /** The content as it was seen last; null when there was no file. */
  readonly contentHash: string | null;
  readonly size: number;
  readonly mtime: number;
  /** When anything about it had changed last. Missing where nobody can tell. */
  readonly changedAt?: number;
  /** The storage's number for it. */
  readonly inode?: number;
  /** The note's id at that time, by which a note is found again that was moved and edited behind our back. */
  readonly noteId: string | null;
  readonly lastSeenAt: number;

  readonly lastUploadedAt: number | null;
  readonly lastAppliedRemoteAt: number | null;
  readonly conflict: SyncConflictRecord | null;
  readonly clashes?: ValueClashes;

  /** What holds once the file has this content. If it does after a crash, only the entry follows. */
  readonly applying?: AcceptedVersion & { readonly contentHash: string | null };
  /** Sections of a conflict report that the next revision settles. They go once the server has it. */
  readonly settles?: { readonly report: string; readonly sections: readonly string[] };
  /** The server lost it, or a choice has to be told: it is sent even if nothing changed. */
  readonly mustSend?: true;
  /** Its records were set back: in place of the accepted revision it has an older one, which the file is to replace. */
  readonly lost?: { readonly revId: string; readonly present: string };
  /** The same of a shared folder, under whose next key nobody knows what the server has lost. */
  readonly mayBeLost?: true;
  /**
   * A note that is private or locked here, which somebody kept as it is against what the others have. What they write in
   * theirs meets it once it may be sent again.
   */
  readonly keptApart?: true;
  /**
   * An older copy of a file that was deleted elsewhere with this revision. As long as it has this content, it isn't sent
   * until somebody wants to keep it.
   */
  readonly leftover?: { readonly revId: string; readonly contentHash: string };
  /** Somebody deleted it in a window of this device, and is asked no more whether they meant to. */
  readonly isMeantGone?: true;
  /** It isn't here since somebody has moved it into a shared folder, or out of this one: nobody has deleted it. */
  readonly wentToShare?: true;
  /** Changed here while nobody here could write to the others. What they have comes back, and this goes to nobody. */
  readonly isOwn?: true;
  /** The owner of a shared folder has taken it back. What is here of it stays, and goes to nobody. */
  readonly isWithdrawn?: true;
  /** The others had a newer version by then, which never came here. */
  readonly isOutdated?: true;
  /** Missing as long as nobody has asked, and for what the others have. */
  readonly mark?: FileMark;
  /** Set until somebody has found out what the others may see no longer. */
  readonly doubt?: Doubt;
  /**
   * What a file was called before that only its owner sees, or that its owner has taken back: texts may go on naming it so, and
   * links that others have written follow it to its new name.
   */
  readonly formerNames?: readonly string[];
  /** Others than this person have written in the note, or what lies beside it: what it shows may be their idea. */
  readonly isByOthers?: true;
  /** Missing outside shared folders, and for files of older versions. */
  readonly made?: FileOrigin;
}

/** Records that change together, or not at all. Null removes. */
export interface SyncRecordsChange {
  /** By the file's number. */
  readonly files?: ReadonlyMap<string, ManifestEntry | null>;
  /** By path. What a file accepted last is the head of its path by itself, unless a newer one is named here. */
  readonly heads?: ReadonlyMap<string, ServerHead>;
  /** By the file's number. The sealed content goes with its entry. */
  readonly outbox?: ReadonlyMap<string, FileOutboxEntry | null>;
  /** The sealed content of new entries, by the file's number. It may be large, so it isn't held in memory. */
  readonly sealed?: ReadonlyMap<string, Uint8Array | Blob>;
  /** Whatever else must neither get ahead nor fall behind, such as the cursor: state keys with their values. */
  readonly others?: ReadonlyMap<string, unknown>;
}

/** How much of a vault waits, without a look at each file. */
export interface ManifestSummary {
  /** Files with something to send. */
  readonly dirtyCount: number;
  /** By path. */
  readonly conflicts: readonly ManifestEntry[];
}

/** Everything a device knows of one vault on the server, read once and then held in memory. */
export interface ManifestStore {
  /** Records that can't be read are dropped, and counted: a scan and the server bring them back. */
  hydrate(onProgress?: (completed: number) => void): Promise<{ readonly dropped: number }>;
  get(file: string): ManifestEntry | undefined;
  /** The file that lies at a path here. */
  at(path: string): ManifestEntry | undefined;
  head(path: string): ServerHead | undefined;
  outgoing(file: string): FileOutboxEntry | undefined;
  /** A video's is no more than a reference to it. */
  sealedContent(file: string): Promise<Uint8Array | Blob | null>;
  entries(): Iterable<ManifestEntry>;
  heads(): Iterable<ServerHead>;
  /** In the order in which they were sealed. */
  outbox(): Iterable<FileOutboxEntry>;
  readonly outboxSize: number;
  nextClientSeq(): number;
  summary(): ManifestSummary;
  /**
   * In memory once it is on the disk. Changes take effect in the order of the calls: a function is asked when all
   * before it are in.
   */
  write(change: SyncRecordsChange | (() => SyncRecordsChange)): Promise<void>;
  /** Called after each write. */
  onChange(listener: (change: SyncRecordsChange) => void): () => void;
}
