import type { FileKey, NoteMeta } from "./records";

export type PathChangeKind = "created" | "modified" | "deleted";

/** What a property of the changed note points to, before and after: another note by its id, or a link as it is written. */
export interface RelationChange {
  readonly property: string;
  readonly oldTarget: string | null;
  readonly newTarget: string | null;
}

/** One note, or one file without an id, that was created, updated or deleted. */
export interface VaultChange {
  readonly kind: "created" | "updated" | "deleted";
  readonly id: FileKey;
  /** The note after the change; of a deleted one the last record, if there was one. */
  readonly meta: NoteMeta | null;
  /** Where the file was before, when it has moved. */
  readonly oldPath?: string;
  /** Who made the change, so that a writer can pass over its own. */
  readonly origin?: string;
  /** The import run or audited edit that it belongs to. */
  readonly runId?: string;
  /** The fields and custom properties that changed; absent when the writer doesn't tell. */
  readonly changedKeys?: readonly string[];
  readonly bodyChanged?: boolean;
  /** What changed among the things read from the body, such as "tags". */
  readonly bodyChangedKeys?: readonly string[];
  readonly relationChanges?: readonly RelationChange[];
  /** Whether the note was for its owner's eyes alone. Absent where that is as it was. */
  readonly wasWithheld?: boolean;
}

/**
 * A file that goes by another key from now on: it got an id ("adopted"), which may take the place of another one, or was
 * moved without one.
 */
export interface KeyChange {
  readonly kind: "adopted" | "moved";
  readonly from: FileKey;
  readonly id: FileKey;
  readonly meta: NoteMeta;
}

/** A note's text on its way to the search index. */
export type IndexedDocument =
  | { readonly kind: "upsert"; readonly id: string; readonly title: string; readonly content: string }
  | { readonly kind: "delete"; readonly id: string };

/** What one operation changed. It is filled while the operation runs and committed once. */
export interface IndexChangeBatch {
  /** Who makes the changes that are recorded without an origin of their own. */
  readonly origin: string | null;
  /** In the order in which they were first recorded. */
  readonly paths: Map<string, PathChangeKind>;
  readonly changes: VaultChange[];
  /** What became of files without an id, and of keys. */
  readonly files: (VaultChange | KeyChange)[];
  readonly indexedDocuments: Map<FileKey, IndexedDocument>;
  readonly affectedTypes: Set<string>;
  /** The whole index was rebuilt. */
  fullReset: boolean;
  assetIndexChanged: boolean;
  /** Notes or bare files changed. */
  indexChanged: boolean;
  folderStructureChanged: boolean;
}

/** Tells, once for each operation, what became of the vault. Frozen, with all its lists. */
export interface VaultIndexChangeEvent {
  readonly paths: readonly string[];
  readonly affectedTypes: readonly string[];
  /** Of notes alone. */
  readonly changes: readonly VaultChange[];
  /**
   * The same of files without an id. One that got an id is also among the created notes, and with its old one, if it had
   * one, among the deleted.
   */
  readonly files: readonly (VaultChange | KeyChange)[];
  readonly assetIndexChanged: boolean;
  readonly indexChanged: boolean;
  readonly folderStructureChanged: boolean;
  readonly fullReset: boolean;
}

/** By what a watched file's content is told from another. */
export interface FileFingerprint {
  readonly exists: boolean;
  readonly modifiedAt: number | null;
  readonly size: number | null;
  /** Null when the file need not be read to tell. */
  readonly contentHash: string | null;
}
