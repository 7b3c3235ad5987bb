import type { IVaultFs } from "../../../shared/fs/types";
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import type { SearchNames } from "../../records/search/new-names";
import type { VersionHistory } from "../history/version-history";
import type { VaultIndex } from "../index/ports";
import type { SourceLocalWriter } from "../startup/source-write-runtime";
import type { VaultMaintenancePolicy } from "../startup/storage-config";
import type { CompileImportScope } from "./operations/imports";
import type { DoneTaskOccurrence } from "./operations/tasks";
import type { WriteOperations } from "./operations/writes";

/** What a data layer is built from. Only what has no "?" is needed to keep a person's notes. */
export interface DataLayerDeps {
  readonly fs: IVaultFs;
  readonly index: VaultIndex;
  /** Keeps what is replaced. It outlives the data layer. */
  readonly history: VersionHistory;
  /** Where scans begin; empty for the whole storage. */
  readonly vaultRoot?: string;
  /** Brings the changes of other programs into the index while the application is in front. */
  readonly observer?: VaultObserver;
  readonly settings?: SettingsReader;
  /** Changes of other programs are taken in after the start, not before the first screen. */
  readonly deferSourceReconciliation?: boolean;
  readonly trustPersistedReferenceFreshness?: boolean;
  /** How many sources may be looked at before files move. Where more are unknown, references follow later. */
  readonly referencesBeforeMove?: number;
  /** Tells this vault from all others of the device. Blank is as good as none. */
  readonly personalVaultIdentity?: string;
  readonly maintenancePolicy?: VaultMaintenancePolicy;
  /** Writes what only one window may write. Without it, handwriting can only be read. */
  readonly inkWriteOwner?: SourceLocalWriter | undefined;
  /** Tells whose handwriting it is that this device keeps until it is in its file. */
  readonly inkStorageIdentity?: string | undefined;
  /** Held during a search for outside changes, so that two windows never do it at once. */
  acquireDiscoveryLease?(): Promise<() => void>;
  /** The folder of a new note of this type; its answer stands before every setting. */
  getSubdirForType?(type: string): string;
  /** Settles once the window shows the vault. What nobody waits for begins then. */
  whenShown?(): Promise<void>;
  onInitializationProgress?(progress: InitializationProgress): void;
  /** Hears when the vault is being compared with what is known of it, and whether that came to an end. */
  onMaintenanceStatus?(status: MaintenanceStatus): void;
  /** Hears every note that was written, for the search index. Private notes too: the receiver leaves them out. */
  onNoteChanged?(noteId: string, title: string, body: string): void;
  onNoteDeleted?(noteId: string): void;
  /** Removes what a note says from all that this device keeps outside of the vault. Rejects when some of it is left. */
  forgetNoteTexts?(noteId: string, path: string, properties: readonly string[]): Promise<void>;
  /** Hears that a repeating task was done for this time, and gets the way back. */
  onTaskOccurrenceDone?(done: DoneTaskOccurrence): void;
  /** The folders of this vault that other people have, too. */
  listSharedFolders?(documents: Pick<WriteOperations, "reviseDocument">): Promise<readonly string[]>;
  /** Hears why files that notes show can't go along with them to other people yet. They are tried again. */
  onFilesLeftBehind?(reason: string): void;
  /** Hears of a file whose links could not follow a change, because another program keeps writing it. */
  onLinksLeftBehind?(path: string): void;
  /** Hears of files whose links could not follow a change yet, as on a full disk. They are tried again. */
  onLinksDelayed?(paths: readonly string[]): void;
  /**
   * Hears of notes that others see in which links stayed as they were, and would tell them new names of what they don't have.
   * `update` lets these links follow all the same.
   */
  onLinksKept?(paths: readonly string[], update: () => Promise<void>): void;
  /** Hears of a search in a note whose query is about to follow a new name: what is typed there is found by the query. */
  onQueryRenamed?(noteId: string, before: string, after: string): void;
  /** Hears of searches that go on asking for an old name, by the names under which people know them. */
  onSearchesLeft?(names: readonly string[]): void;
  /**
   * Hears of a new note, by its title, that is private because the others of its folder didn't have the file that it stands for.
   * `share` lets them have both.
   */
  onKeptPrivate?(title: string, share: () => Promise<void>): void;
  /** Hears once after the start if the last run left work on handwritten notes that can't be finished now: their paths. */
  onInkWorkUnfinished?(notes: readonly string[]): void;

  /** What tells the notes that an import may touch. Without it nothing can be imported. */
  loadImportScopes?(): Promise<CompileImportScope>;

  /** How queries name things. Without it, no stored search follows a new name. */
  loadSearchNames?(): Promise<SearchNames>;

  // The world, replaced in tests.

  readonly now?: () => number;
  readonly monotonicNow?: () => number;
  readonly createId?: () => string;
  readonly idOfFile?: (path: string, text: string) => Promise<string | null>;
  readonly derivePasswordKey?: DerivePasswordKey;
}

export interface InitializationProgress {
  readonly stage: InitializationStage;
  readonly completed?: number;
  readonly total?: number;
}

export type InitializationStage =
  "preimage-recovery" | "metadata-index" | "references" | "source-reconciliation" | "property-recovery" | "observer";

export interface MaintenanceStatus {
  readonly kind: "indexing" | "repairing" | "idle";
  readonly reason?: MaintenanceCheck | `${MaintenanceCheck}-incomplete` | "explicit";
  /** How many sources have been looked at. */
  readonly scanned?: number;
}

export type MaintenanceCheck = "startup-reconciliation" | "external-discovery";

/** Follows the vault's files between `start` and `stop`. */
export interface VaultObserver {
  start(options?: { readonly signal?: AbortSignal; readonly scanManagedRoots?: boolean }): Promise<void>;
  stop(): void;
  /** Looks at the shared folders again. */
  refreshWorkspace(options?: { readonly scanManagedRoots?: boolean }): Promise<void>;
  /** The next event for this change is an echo. */
  markExpectedPathChange(
    path: string,
    change: {
      readonly kind: "upsert" | "delete";
      readonly modifiedAt: number | null;
      readonly size?: number | undefined;
    },
  ): void;
}

/** The settings by their dotted names, such as "wikilinks.autoUpdate"; undefined where nothing is set. */
export interface SettingsReader {
  get(key: string): unknown;
  set?(key: string, value: unknown): void;
}
