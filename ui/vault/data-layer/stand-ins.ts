/*
 * Supplies a part of the data layer's operations in reduced form: a few work out a real answer,
 * while the rest do nothing or answer with a fixed value. Only preserveSyncPreimage writes a file,
 * through keepInSafetyTrash.
 */
import { SYNC_TRASH_FOLDER } from "../history/records/constants";
import { formatSafetyTrashEntryName } from "../history/records/trash-name";
import { notePath } from "../index/path-rules";
import type { DataLayerInternals, DataLayerOperations } from "./internals";
import { DRAWING_SUFFIX, pathBesideNote } from "./vault-files";

/**
 * What the notes need of families that are not part of this build: enough to keep notes, without anything that
 * follows a change into other files.
 */
export function standInOperations(data: DataLayerInternals): Partial<DataLayerOperations> {
  return {
    _drawingPathOf: (meta) => meta.drawingFile ?? pathBesideNote(notePath(meta), DRAWING_SUFFIX),
    // Encoding turns slashes into %2F, so the whole path fits into one file name: id n1 with path
    // A/b.md gives n1__A%2Fb.md.
    _noteTrashFilename: (meta, path) => `${encodeURIComponent(meta.id)}__${encodeURIComponent(path)}`,
    async _upgradeFilePlacementTarget() {},
    async _rewriteFilePlacementPaths() {},
    async _rewriteSavedViewFolderPaths() {},
    _hasFilePlacementsIn: async () => false,
    async _assertPhysicalFolderNameAvailable() {},
    preserveSyncPreimage: ({ path, bytes }) => keepInSafetyTrash(data, path, bytes),
    _clearAssetCaches() {},
    _assertRawInkFileMutation() {},
  };
}

async function keepInSafetyTrash(data: DataLayerInternals, path: string, bytes: Uint8Array): Promise<void> {
  // The name carries the time and the original path, as the copy lies outside its old folder.
  const name = formatSafetyTrashEntryName({ version: "legacy", timestamp: data.now(), originalPath: path });
  await data.fs.write(`${SYNC_TRASH_FOLDER}/${name}`, bytes);
}
