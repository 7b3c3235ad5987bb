import type { IVaultFs } from "../../../shared/fs/types";
import type { NoteFrontmatter } from "../../note/text/records";
import type { VersionHistory } from "../history/version-history";
import type { VaultIndex } from "../index/ports";
import type { DataLayerDeps } from "./deps";
import type { LifecyclePhases } from "./lifecycle/lifecycle-phases";
import type { TrashEntry } from "./operations/history";
import type { SharedScope } from "./operations/workspace";
import type { DataLayerOperations } from "./vault-data-layer";
import type { WorkspaceState } from "./workspace/workspace-state";
import type { NameReservations } from "./writing/name-reservations";
import type { SyncWriteHook } from "./writing/sync-write-hook";

/**
 * What every module of the data layer works on. The data layer is one object put together from families of
 * operations that know each other only through this type. A family is
 *
 * 1. a contract in `operations/`: an interface that imports nothing but contracts. Names with a leading underscore
 *    are for the data layer's own modules; the rest is what pages, editors and services see.
 * 2. a module, or several, of functions that take the internals first, as in `renameNote(data, noteId, title)`. State
 *    of its own lives in the closure of the family's function below; `data.workspace.onReset` tells when to forget it.
 * 3. a function `(data: DataLayerInternals) => YourOperations` that binds them, and its line in `families.ts`.
 *
 * Call other families through `data`, never by import, and only once everything is put together: not yet in the
 * family's own function. After every wait, call the check that `data.workspace.guard()` gave before it.
 */
export interface DataLayerInternals extends DataLayerFrame, DataLayerOperations {}

/** What one instance holds, beside its operations. */
export interface DataLayerFrame {
  readonly deps: DataLayerDeps;
  readonly fs: IVaultFs;
  /** The same files at background priority, for bulk reads. Never for a person who waits. */
  readonly backgroundFs: IVaultFs;
  readonly index: VaultIndex;
  readonly history: VersionHistory;
  readonly workspace: WorkspaceState;
  /** Tells when the vault's data wakes, rests and ends. */
  readonly phases: LifecyclePhases;
  /** Names of files that are about to be created. */
  readonly names: NameReservations;
  /** What each note's file was after its last write here. Anything else in it came from another program. */
  readonly ownWrites: Map<string, { readonly lastModified: number; readonly size: number }>;
  /** Null without sync. */
  syncHook: SyncWriteHook | null;

  readonly now: () => number;
  /** For durations. */
  readonly monotonicNow: () => number;
  readonly createId: () => string;
  /** Null where the file gets a new one. */
  readonly idOfFile: (path: string, text: string) => Promise<string | null>;

  // Features that come with their own subsystem. Without them their notes are treated as ordinary ones.

  sharedScope?: SharedScope;
  ink?: InkNotes;
}

/** Changes of handwritten notes, whose files only change together. */
export interface InkNotes {
  trashPair(noteId: string): Promise<readonly string[]>;
  movePair(noteId: string, title: string, folder: string): Promise<void>;
  /** Has open editors save what they have. To be awaited before the note's turn is taken. */
  settleEditors(noteId: string): Promise<void>;
  /** The notes whose files lie together in the trash. */
  listTrash(): Promise<readonly TrashEntry[]>;
  restoreTrash(entry: TrashEntry): Promise<string>;
  /** Gives a note the handwriting of one of its versions. */
  restoreVersion(noteId: string, filename: string): Promise<void>;
  /**
   * Gives a note the handwriting among the files, or brings it back with all of them. `wrapper` is the note's own file, if
   * there is a copy. Gives the note's path.
   */
  restoreCopy(path: string, wrapper: Uint8Array | null, files: ReadonlyMap<string, Uint8Array>): Promise<string>;
  /** The handwriting at this path as it was read or written last, with what its file was then. */
  lastRead(
    noteId: string,
    path: string,
  ): { readonly sheet: object; readonly hash: string; readonly size: number; readonly modifiedAt: number } | null;
  /** Writes a file beside the note, such as ".blocks.json". The caller has the note's turn. */
  writeSidecar(noteId: string, suffix: string, kind: string, bytes: Uint8Array, source: string): Promise<void>;
  /** Gives a copy of a note handwriting of its own. The answer is the header that the copy's file is to have. */
  claimInkOfCopy(path: string, header: NoteFrontmatter, noteId: string): Promise<NoteFrontmatter>;
  /** Tells open ink editors why they must stop or look again. */
  notifyEditors(event: { readonly kind: "authority-restored" | "conflict" }): void;
}
