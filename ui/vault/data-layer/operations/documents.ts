import type { PropertyDefinitions } from "../../../note/properties/definition";
import type { NoteMeta } from "../../index/records";
import type { FileMove } from "./moves";

/** Files beside notes: blocks, canvases, drawings. */
export interface SidecarOperations {
  /** The scene file of a drawing note, also when the note doesn't name it. */
  _drawingPathOf(meta: NoteMeta): string;
}

export interface AssetOperations {
  /** Forgets what was read of an asset, or of all. */
  _clearAssetCaches(path?: string): void;
}

/** The vault's own documents of settings. */
export interface SettingsOperations {
  /** A fresh map of the whole file. */
  getPropertyDefs(): Promise<PropertyDefinitions>;
  /** Adds the definitions whose keys are free, and gives those keys. */
  registerPropertyDefs(definitions: PropertyDefinitions): Promise<readonly string[]>;
}

/** Saved views, and the places that people give files in the navigation. */
export interface ViewOperations {
  _rewriteSavedViewFolderPaths(from: string, to: string): Promise<void>;
  /** All moves of one operation, files and folders, in one change of the document. */
  _rewriteFilePlacementPaths(moves: readonly FileMove[]): Promise<void>;
  /** Whether a Collection or a link stands in this folder. */
  _hasFilePlacementsIn(folder: string): Promise<boolean>;
  /** Refuses the path of a new folder where a Collection of that name stands. */
  _assertPhysicalFolderNameAvailable(folder: string): Promise<void>;
  /** A file that stood somewhere by its path has become a note. */
  _upgradeFilePlacementTarget(path: string, noteId: string): Promise<void>;
}

/** Bytes of any file, for features that keep files of their own. */
export interface RawFileOperations {
  /** Refuses changes that would tear an ink note's files apart. */
  _assertRawInkFileMutation(path: string, bytes?: Uint8Array): void;
}
