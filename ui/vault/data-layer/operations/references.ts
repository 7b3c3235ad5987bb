import type { BodyMutation } from "../../../note/structure/block-anchor-port";
import type { IndexChangeBatch } from "../../index/changes";
import type { ReferenceRepairEdit, ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceEntry, ReferenceQueryResult, ReferenceSource, ReferenceTarget } from "../../references/records";
import type { ReferenceRecoveryRecord } from "../../references/recovery-record";
import type { ReferenceIndex } from "../../references/reference-index";
import type { ReferenceRepairPlan } from "../../references/repair-plan";
import type { FileMove } from "./moves";

/** An open canvas or drawing, which may hold what its file doesn't. */
export interface FileReferenceSourceOwner {
  /** The whole document as it would be saved now. */
  read(): string | Promise<string>;
  /** Another text whenever the document is another. */
  revision(): string;
  subscribe?(listener: () => void): () => void;
  /** Changes references in the open document, and saves it. Rejects when it can't. */
  rewrite(edits: readonly ReferenceRepairEdit[]): void | Promise<void>;
}

/** The body of an open note. */
export interface FileReferenceBodySource {
  getSnapshot(): { readonly body: string; readonly revision: string; readonly revisionGuard: object };
  subscribeRevision(listener: () => void): () => void;
  /** Inserts what `planner` makes of the current body, and gives its value. A guard of another revision refuses it. */
  applyEdit?<T>(
    options: { readonly origin?: unknown; readonly revisionGuard?: object },
    planner: (body: string) => BodyMutation<T>,
  ): T;
}

export interface FileReferenceQuery {
  /** Answers from what is known, while the rest is looked at in the background. */
  readonly cached?: boolean;
  /** The references in these files and in what belongs to them don't count. */
  readonly deletedOwnerPaths?: readonly string[];
  /** Nor do those that the notes among the targets hold themselves: a note is never its own backlink. */
  readonly withoutOwn?: boolean;
  readonly offset?: number;
  readonly limit?: number;
}

/** What would break if some files were deleted. */
export interface FileDeletionPreview extends ReferenceQueryResult {
  readonly targets: readonly ReferenceTarget[];
  readonly deletedOwnerPaths: readonly string[];
  /** Another text once a selected file has changed. */
  readonly selectionKey: string;
}

/** The lines in which references stand, what can't be read, and word of every change. */
export type FileReferenceDetails = Pick<ReferenceIndex, "occurrences" | "canvasDetail" | "diagnostics" | "subscribe">;

/** References between files, and their repair after moves. */
export interface ReferenceOperations extends ReferenceRepairOperations {
  /** Made at the first call, and the same from then on. */
  _referenceSources(): ReferenceIndex;
  /**
   * For changes of the index that come from a scan: these files are handed to `observe` next, so none is read again
   * because of them.
   */
  _publishObserved(paths: Iterable<string>, publish: () => void): void;
  _referenceResolution(): Promise<ReferenceResolutionContext>;
  getFileReferences(targets: readonly ReferenceTarget[], query?: FileReferenceQuery): Promise<ReferenceQueryResult>;
  readonly fileReferenceDetails: FileReferenceDetails;

  // Open views, each until the answer is called.

  registerFileReferenceSourceOwner(
    noteId: string,
    format: "canvas" | "drawing",
    owner: FileReferenceSourceOwner,
  ): () => void;
  registerFileReferenceBodySource(noteId: string, source: FileReferenceBodySource): () => void;
  /** What edits the text of an open note, if there is one. */
  _openBodySource(noteId: string): FileReferenceBodySource | null;
  /** The open canvas or drawing of a note. Fails when there are several, as only one of them can be the newest. */
  _openReferenceOwner(noteId: string, format: "canvas" | "drawing"): FileReferenceSourceOwner | null;
  /** What an open view holds has changed. Many calls in a row tell the listeners once. */
  notifyFileReferenceDetails(): void;
  onFileReferenceDetails(listener: () => void): () => void;
}

export interface FileWay {
  readonly path: string;
  /** As seen from the source, where others have the file, too. Otherwise its name alone has to do. */
  readonly relative?: string;
}

export interface ReferenceRewriteOptions {
  /** Changes of one session keep one version of the text before them. */
  readonly sessionId?: string | undefined;
  /** What others may read in the source. */
  readonly names?: {
    /** What leads to a file in a source, where `after` would tell others of folders that they don't know. */
    wayTo(entry: ReferenceEntry, after: string, source: ReferenceSource): FileWay | null;
  };
}

export interface ReferenceRepairOperations {
  /** The repair that still has something to do, or did last. */
  getFileReferenceRepair(): Promise<ReferenceRecoveryRecord | null>;
  retryFileReferenceRepair(): Promise<void>;
  /** The person has looked at the repair and wants to hear no more of it. A copy stays. */
  dismissFileReferenceRepair(recordId: string): Promise<void>;
  /** Takes the links and properties of a note out of what is kept of repairs: it was locked, or deleted for good. */
  _forgetReferencesOf(noteId: string): Promise<void>;
  /** The key of the queue in which the repair's record changes, and its path. */
  readonly _referenceOperationPath: string;
  /**
   * Keeps the state of a repair; it is on the disk when this resolves. Before the first file moves, save the record
   * in stage "prepared", and "moved" after the last.
   */
  _saveReferenceOperation(record: ReferenceRecoveryRecord): Promise<void>;
  /**
   * Lets all references follow the moves of a record in stage "moved", source by source. The caller has the turn of
   * `_referenceOperationPath`, and of no note. Rejects with a `ReferenceRepairError` when some couldn't follow.
   * With a batch, the caller commits it.
   */
  _repairReferences(record: ReferenceRecoveryRecord, changeSet?: IndexChangeBatch): Promise<void>;
  /**
   * Tries again to finish the repair before this one, and gives it back if something is left to do: the next repair has
   * to take it along, as its record takes the other's place. Never rejects; the caller has the turn of
   * `_referenceOperationPath`, and of no note.
   */
  _settleReferenceRepair(): Promise<ReferenceRecoveryRecord | null>;
  /** At a start, goes on with a repair that was interrupted. The caller has the same turn. */
  _recoverReferenceRepair(): Promise<void>;
  /**
   * Makes the edits of one plan in its source, which lies where the moves have put it. Rejects when the source no
   * longer says what the plan expects. Takes the turn of the source's note.
   */
  _applyReferenceRewrite(
    plan: ReferenceRepairPlan,
    moves: readonly FileMove[],
    changeSet?: IndexChangeBatch,
    options?: ReferenceRewriteOptions,
  ): Promise<void>;
  /** Lets favourites, saved sessions and open pages follow moved files. */
  _rewriteReferenceNavigation(moves: readonly FileMove[]): Promise<void>;
  /** Hears which files have moved, once the references have followed. */
  onFilePathMoves(listener: (moves: readonly FileMove[]) => void | Promise<void>): () => void;

  /**
   * Notes what names a file by its path or its id, for one that another file takes in. Once it is gone, the answer lets
   * those links, cards, properties and favourites lead to the other file, and gives the change.
   */
  planRedirect(from: string, to: string): Promise<() => Promise<IndexChangeBatch>>;
  /**
   * The same of files that are about to move or to be copied, and only in the files at `paths`. Waits for no other references,
   * and the answer for nothing but the turns of these files. `others` as in `SyncedVault.planMove`.
   */
  planMoveIn(
    moves: readonly FileMove[],
    paths: readonly string[],
    others?: ReadonlyMap<string, string>,
  ): Promise<() => Promise<void>>;
  /** Tells what refers to files that somebody is about to delete. */
  previewFileDeletion(targets: readonly ReferenceTarget[]): Promise<FileDeletionPreview>;
}
