import { noteFilenameForTitle } from "../../note/text/note-filename";
import { SYNC_TRASH_FOLDER } from "../history/records/constants";
import { formatSafetyTrashEntryName } from "../history/records/trash-name";
import { createIndexChangeBatch, recordNoteUpdate } from "../index/change-batch";
import { joinPath, notePath } from "../index/path-rules";
import type { DataLayerInternals, DataLayerOperations } from "./internals";
import { requireNote } from "./note-store";
import type { RenameContext } from "./operations/renames";
import { DRAWING_SUFFIX, pathBesideNote } from "./vault-files";

/**
 * What the notes need of families that are not part of this build: enough to keep notes, without anything that
 * follows a change into other files.
 */
export function standInOperations(data: DataLayerInternals): Partial<DataLayerOperations> {
  return {
    _normalizeBlockIdsForWrite: (body) => body,
    async _followHeadingRenames() {},
    async _reconcileLinkBindingsForBodyChange() {},
    _prepareCreateDisambiguation: () => null,
    _resolveWikilinkNoteId: ({ target }) => ({ noteId: data.index.lookupNoteIdByTitle(target), stable: false }),
    _renameCore: (noteId, newTitle, _options, context) => renameWithoutLinks(data, noteId, newTitle, context),
    _recordFileMove() {},
    _withInkReferenceChange: (_meta, _title, _folder, run) => run(),
    _drawingPathOf: (meta) => meta.drawingFile ?? pathBesideNote(notePath(meta), DRAWING_SUFFIX),
    _noteTrashFilename: (meta, path) => `${encodeURIComponent(meta.id)}__${encodeURIComponent(path)}`,
    getPropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
    async _upgradeFilePlacementTarget() {},
    async _rewriteFilePlacementPaths() {},
    async _rewriteSavedViewFolderPaths() {},
    _hasFilePlacementsIn: async () => false,
    async _assertPhysicalFolderNameAvailable() {},
    preserveSyncPreimage: ({ path, bytes }) => keepInSafetyTrash(data, path, bytes),
    _clearAssetCaches() {},
    _assertRawInkFileMutation() {},
    async recoverPropertyAuditMutations() {
      return [];
    },
  };
}

async function keepInSafetyTrash(data: DataLayerInternals, path: string, bytes: Uint8Array): Promise<void> {
  const name = formatSafetyTrashEntryName({ version: "legacy", timestamp: data.now(), originalPath: path });
  await data.fs.write(`${SYNC_TRASH_FOLDER}/${name}`, bytes);
}

async function renameWithoutLinks(
  data: DataLayerInternals,
  noteId: string,
  newTitle: string,
  context: RenameContext = {},
): Promise<void> {
  const before = requireNote(data, noteId);
  const path = notePath(before);
  data.workspace.policy.assertCanMove(path, joinPath(before.subdir, noteFilenameForTitle(newTitle)), "rename");
  if (before.title === newTitle) return;
  const batch = context.changeSet ?? createIndexChangeBatch(context.origin);
  const sidecars = await data._readAttachedSidecars(before);
  await data._renameFile(noteId, before, newTitle);
  const after = requireNote(data, noteId);
  for (const [suffix, bytes] of sidecars) {
    await data._moveSidecarTo(before, after.subdir, after.filename, suffix, bytes, batch);
  }
  data.index.links.refreshLinksForTitle(noteId, before.title, newTitle);
  const { bodyChanged = false, recordVaultChange, changedKeys, origin } = context;
  recordNoteUpdate(batch, before, after, {
    bodyChanged,
    ...(recordVaultChange !== undefined && { recordVaultChange }),
    ...(changedKeys && { changedKeys }),
    ...(origin !== undefined && { origin }),
  });
  if (!context.changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}
