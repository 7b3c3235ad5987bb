import type { SyncConflictRecord } from "./conflict";
import type { FileOutboxEntry } from "./outbox";

/** What the server has at a path. A deleted path keeps its head: the next file there names the deletion as its parent. */
export interface ServerHead {
  readonly path: string;
  readonly revId: string;
  /** The revision's place in the one order of the vault. */
  readonly serverClock: number;
  /** The number of the file there, null once it was deleted or went elsewhere. */
  readonly file: string | null;
}

/** What a device knows of one file. The file is its number, not its path: it may move here, there, or both. */
export interface ManifestEntry {
  /** Given by the device that sent it first, and kept through every move. */
  readonly file: string;
  /** Where it lies here, null when it doesn't. */
  readonly path: string | null;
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
  readonly serverClock: number;
  readonly baseBytesRef: string | null;
  /** SHA-256 in lower-case hexadecimal; null for a deletion and before anything was accepted. */
  readonly baseHash: string | null;

  /** The content as it was seen last; null when there was no file. */
  readonly contentHash: string | null;
  readonly size: number;
  readonly mtime: number;
  /** The note's id at that time, by which a note is found again that was moved and edited behind our back. */
  readonly noteId: string | null;
  readonly lastSeenAt: number;

  readonly lastUploadedAt: number | null;
  readonly lastAppliedRemoteAt: number | null;
  readonly conflict: SyncConflictRecord | null;

  /** A revision that is being written. If the file already has this content after a crash, only the entry follows. */
  readonly applying?: { readonly revId: string; readonly contentHash: string | null };
  /** Sections of the conflict report that the next revision settles. */
  readonly settles?: readonly string[];
  /** The server lost it, or a choice has to be told: it is sent even if nothing changed. */
  readonly mustSend?: true;
  /** Its base or its evidence is missing: nothing moves before the server's head is known. */
  readonly revisionRecovery?: true;
  /** Changed while a share carried its folder. */
  readonly changedWhileShared?: true;
}

/** Records that change together, or not at all. Null removes. */
export interface SyncRecordsChange {
  /** By number. */
  readonly files?: ReadonlyMap<string, ManifestEntry | null>;
  /** By path. */
  readonly heads?: ReadonlyMap<string, ServerHead | null>;
  /** By the entry's id. */
  readonly outbox?: ReadonlyMap<string, FileOutboxEntry | null>;
  /** Whatever else must not get ahead of them or fall behind, such as the cursor: state keys with their values. */
  readonly others?: ReadonlyMap<string, unknown>;
}

/** Everything a device knows of one vault on the server, read once and then held in memory. */
export interface ManifestStore {
  hydrate(onProgress?: (completed: number) => void): Promise<void>;
  get(file: string): ManifestEntry | undefined;
  /** The file that lies at a path here. */
  at(path: string): ManifestEntry | undefined;
  head(path: string): ServerHead | undefined;
  entries(): Iterable<ManifestEntry>;
  heads(): Iterable<ServerHead>;
  outbox(): Iterable<FileOutboxEntry>;
  /** In memory once it is on the disk. Changes take effect in the order of the calls. */
  write(change: SyncRecordsChange): Promise<void>;
}
