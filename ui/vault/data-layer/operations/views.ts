import type { PlainObject } from "../../../../shared/json/values";
import type {
  FileCollection,
  FilePlacements,
  PlacementParent,
  PlacementTarget,
} from "../../../records/navigation/placements";
import type { SavedViewInput, SavedViewRecord } from "../../../records/search/saved-views";
import type { FileKey } from "../../index/records";
import type { FileMove } from "./moves";

/** A change of a JSON document. Nothing is written unless `changed`. */
export interface DocumentChange<T> {
  readonly changed: boolean;
  readonly value: T;
}

/** Changes the document that it gets. */
export type DocumentMutation<T> = (document: PlainObject) => DocumentChange<T> | Promise<DocumentChange<T>>;

export interface FileLinkResult {
  readonly target: PlacementTarget;
  readonly linkId: string | null;
  /** "redundant": the file lies in that folder anyway. */
  readonly status: "created" | "existing" | "redundant";
}

export interface FileRank {
  readonly target: PlacementTarget;
  /** Sorts among the others as text. */
  readonly rank: string;
}

export interface RankedPlacements extends FilePlacements {
  readonly ranks: readonly (FileRank & { readonly kind: "rank" })[];
}

/** Searches that people keep. Each write names the revision it was made from. */
export interface SavedViewOperations {
  listSavedViews(): Promise<readonly SavedViewRecord[]>;
  /** Null for one that is gone. Fails for one that is there and can't be read. */
  getSavedView(id: string): Promise<SavedViewRecord | null>;
  onSavedViewsChange(listener: () => void): () => void;
  createSavedView(input: SavedViewInput): Promise<SavedViewRecord>;
  updateSavedView(id: string, revision: string, patch: Partial<SavedViewInput>): Promise<SavedViewRecord>;
  moveSavedView(id: string, revision: string, parent: PlacementParent): Promise<SavedViewRecord>;
  duplicateSavedView(
    id: string,
    revision: string,
    options?: { readonly name?: string; readonly parent?: PlacementParent },
  ): Promise<SavedViewRecord>;
  deleteSavedView(id: string, revision: string): Promise<void>;
  /** Makes a note with the same search. The view goes to the trash. */
  convertSavedViewToFile(id: string, revision: string): Promise<{ readonly id: string; readonly path: string }>;
  _withSavedViewMutation<T>(mutate: DocumentMutation<T>): Promise<T>;
  _rewriteSavedViewFolderPaths(from: string, to: string): Promise<void>;
}

/** The places that people give files in the navigation, without moving them. */
export interface PlacementOperations {
  getFilePlacements(): Promise<RankedPlacements>;
  onFilePlacementsChange(listener: () => void): () => void;
  addFileLinks(targets: readonly PlacementTarget[], parent: PlacementParent): Promise<readonly FileLinkResult[]>;
  moveFileLinks(linkIds: readonly string[], parent: PlacementParent): Promise<void>;
  removeFileLinks(linkIds: readonly string[]): Promise<void>;
  /** Gives how many changed. */
  setFilesAtTop(targets: readonly PlacementTarget[], atTop: boolean): Promise<number>;
  setFileRanks(entries: readonly FileRank[]): Promise<number>;
  createFileCollection(name: string, parent: PlacementParent): Promise<FileCollection>;
  renameFileCollection(id: string, name: string): Promise<void>;
  moveFileCollection(id: string, parent: PlacementParent): Promise<void>;
  /** With the Collections in it and all their links. The linked files stay. */
  deleteFileCollection(id: string): Promise<void>;

  /** All moves of one operation, files and folders, in one change of the document. */
  _rewriteFilePlacementPaths(moves: readonly FileMove[]): Promise<void>;
  /** Whether a Collection or a link stands in this folder. */
  _hasFilePlacementsIn(folder: string): Promise<boolean>;
  /** Refuses the path of a new folder where a Collection of that name stands. */
  _assertPhysicalFolderNameAvailable(folder: string): Promise<void>;
  /** Files have got these ids. They are given by the keys that they had. */
  _upgradeFilePlacementTargets(ids: ReadonlyMap<FileKey, string>): Promise<void>;
}

export interface ViewOperations extends SavedViewOperations, PlacementOperations {}
