import type { PropertyDefinitions } from "../../../note/properties/definition";
import type { NoteMeta } from "../../index/records";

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
  _rewriteFilePlacementPaths(from: string, to: string): Promise<void>;
  /** A file that stood somewhere by its path has become a note. */
  _upgradeFilePlacementTarget(path: string, noteId: string): Promise<void>;
}

/** Bytes of any file, for features that keep files of their own. */
export interface RawFileOperations {
  /** Refuses changes that would tear an ink note's files apart. */
  _assertRawInkFileMutation(path: string, bytes?: Uint8Array): void;
}
