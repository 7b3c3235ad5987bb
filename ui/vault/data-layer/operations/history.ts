import type { StoredAiAction } from "../../../records/ai/actions";
import type { KeptCopyCause } from "../../../records/history/trash-name";
import type { ReplacedFile } from "../../../records/sync/synced-vault";
import type { ConflictReportArchiveResult, RetiredConflictReport } from "../../history/safety-trash";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";
import type { CarryText } from "../history/version-changes";

export interface HistoryVersion {
  /** The name of its file in the note's History. */
  readonly filename: string;
  /** ISO time. */
  readonly timestamp: string;
  readonly source: string;
  readonly artifact?: "ink";
  readonly sessionId?: string;
  readonly preview: string;
}

export interface LatestVersion {
  /** As its header tells, if it does. */
  readonly id: string;
  readonly filename: string;
  readonly title: string;
  readonly type: string;
  readonly timestamp: number;
}

/** A text that an older one would take the place of. */
export interface ReplacedByRestore {
  readonly path: string;
  /** Somebody has written in it since the older one was kept. It stays as it is. */
  readonly isWrittenSince: boolean;
}

/** Something that can be brought back. Times are milliseconds since the epoch. */
export interface TrashEntry {
  readonly kind: "note-trash" | "saved-view-trash" | "sync-trash" | "duplicate-trash" | "orphan-version";
  /** Its name in the trash folder of its kind. A note that only has its History has none. */
  readonly trashFilename?: string;
  readonly originalPath?: string;
  readonly id?: string;
  readonly type?: string;
  readonly title?: string;
  readonly deletedAt?: number;
  readonly size?: number;
  /** Why a copy was kept, where its name tells. */
  readonly cause?: KeptCopyCause;
  readonly hasDrawing?: boolean;
  readonly latestVersionAt?: number;
}

/** That in which a version differs from another one. */
export interface VersionChange {
  /** The file name of the other one. */
  readonly from: string;
  readonly carry: CarryText;
}

/** Only a change of a version, or all of it: also "with-records", or "for-others", whoever could see it before. */
export type RestoreMode = VersionChange | "with-records" | "for-others";

/** Versions, the trash and the copies that sync keeps. */
export interface HistoryOperations {
  /**
   * The newest first. Versions older than the retention go as this is called. In folders of others there are none for what
   * works by itself, such as undoing what the assistant did: this device knows only a part of what was written there. Whoever
   * looks for their words gets those "also-shared", also of a note that is gone.
   */
  getVersions(noteId: string, reach?: "also-shared"): Promise<readonly HistoryVersion[]>;
  /** Calls with the note for which another version is there. */
  onVersionKept(listener: (noteId: string) => void): () => void;
  /**
   * Gives a note the text of a version, and leaves it what was recorded since, such as check-ins, unless it is to be as it
   * was "with-records". What it holds now becomes a version first. With a change, the note gets only that, and keeps all
   * else. With a version that was private, the note becomes private again, unless that is "for-others".
   */
  restoreVersion(noteId: string, filename: string, how?: RestoreMode): Promise<void>;
  /** After undo in a note: lets links in words that it has brought back from a time lead to where they led then. */
  renewUndoneLinks(key: FileKey, writtenAt: number): Promise<void>;
  /** Whether a version was private, or locked, and its note isn't now. */
  wasPrivate(noteId: string, filename: string): Promise<boolean>;
  /** Of a note's own texts, the newest that can be read. */
  _readLatestVersion(noteId: string): Promise<LatestVersion | null>;
  getVersionHistoryRetentionDays(): number;
  /** Deletes what every note has beyond the retention, but for its last versions; gives how many went. */
  pruneAllHistoryVersions(): Promise<number>;
  /** How many versions would go if they were kept for so many days. */
  countVersionsBeyond(retentionDays: number): Promise<number>;

  /** The newest first. */
  listTrash(): Promise<readonly TrashEntry[]>;
  /** What a note was called that is in the trash. Null for one that is there, and for one of which nothing is left. */
  titleOfDeleted(noteId: string): Promise<string | null>;
  /**
   * Gives the path of what came back. Nothing is ever replaced without a copy. Those of several calls with one `keptAt`
   * belong together.
   */
  restoreTrashEntry(entry: TrashEntry, keptAt?: number): Promise<string>;
  /** What stands where an entry would come back. Nobody deleted it, and they may have written there since. */
  whatRestoreReplaces(entry: TrashEntry): Promise<ReplacedByRestore | null>;
  /** The name under which a note lies in the trash. */
  _noteTrashFilename(meta: NoteMeta, path: string): string;
  /** Writes a note back, at its old path or a free one, and gives the path. Takes the note's turn. */
  _restoreNoteBytes(
    noteId: string,
    bytes: Uint8Array,
    batch?: IndexChangeBatch,
    originalPath?: string,
    sidecars?: ReadonlyMap<string, Uint8Array>,
  ): Promise<string>;

  /**
   * Puts what a crash left of a write into History when its note was renamed, moved or deleted since: it must not come
   * back where it was. False when no such note is known, as for one that was just being made.
   */
  keepLeftover(path: string): Promise<boolean>;
  /** Keeps what an action of the assistant changed, in place of what was kept of the same action before. */
  saveAiAction(action: StoredAiAction): Promise<void>;
  /** The newest first. */
  listAiActions(limit: number): Promise<readonly StoredAiAction[]>;

  /** Once this returns, nobody loses the file. */
  preserveSyncPreimage(file: ReplacedFile): Promise<void>;
  /** The change that replaced a file has written there again. Its copy is still that of the text before. */
  _replacedOnceMore(
    copy: Required<Pick<ReplacedFile, "path" | "keptAt" | "replacedBy">>,
    replacedBy: string,
  ): Promise<void>;
  /** Moves a file that a person deletes into the trash, for one that is too large to be copied there. */
  _moveToTrash(path: string): Promise<void>;
  /** Keeps a file that sync is about to delete. Null bytes: there is nothing to keep. */
  trashSyncDeletedPath(path: string, bytes?: Uint8Array | null): Promise<void>;
  archiveSyncConflictReport(report: RetiredConflictReport): Promise<ConflictReportArchiveResult>;
  /** Deletes the safety copies that are older than 30 days, but for what a person deleted, and counts them. */
  purgeExpiredSafetyTrash(now?: number): Promise<{ readonly sync: number; readonly duplicates: number }>;
}
