/*
 * Creates and deletes folders and deletes single files, on disk first and in the index afterwards.
 * Checks of path, policy and content come before the first change, so a refusal leaves the disk as
 * it was. Contents that a user might miss are kept through preserveSyncPreimage or moved to the
 * trash, and a delete after keeping carries a condition made from the very bytes that were kept.
 * Index changes are gathered in a batch and committed with a deferred save.
 */
import { isDiskFullError } from "../../../../shared/fs/errors";
import { fileNameOf, folderOf, isInFolder, joinPath, splitPath } from "../../../../shared/fs/paths";
import type { VaultCondition, VaultFsStat } from "../../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import type { FavouriteItem } from "../../favourites/favourites";
import { createIndexChangeBatch, recordFolderChange } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { forgetPdfPlace } from "../files/pdf-annotations";
import { MAX_BOUNDED_READ } from "../files/raw-files";
import type { DataLayerInternals } from "../internals";
import { addFolders } from "../notes/note-creation";
import { assertFolderName, assertShown, knownFolder } from "../notes/note-names";
import { HiddenFilesError } from "../operations/moves";
import { followFavourites } from "../settings/favourite-files";
import { assertNotEmptied, ifStill, untilReplaced } from "../writing/replacing";
import { folderPathOf } from "./folder-listings";

export async function createFolder(data: DataLayerInternals, folder: string): Promise<void> {
  const batch = createIndexChangeBatch();
  await createFolderIntoChangeSet(data, folder, batch);
  await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/**
 * Commits nothing: the caller owns the batch and has to commit it, as createFolder does. This way
 * a new folder can go into the same commit as other changes.
 */
export async function createFolderIntoChangeSet(
  data: DataLayerInternals,
  given: string,
  batch: IndexChangeBatch,
): Promise<void> {
  const folder = folderPathOf(given);
  if (folder === "") throw new Error("Invalid folder name");
  assertShown(data, folder);
  data.workspace.policy.assertCanMutate(folder, "create");
  // Folders that another program has made stay as they are.
  for (let path = folder; path !== "" && !data.index.listFolders().includes(path); path = folderOf(path)) {
    // Names are checked from the innermost folder up to the first one the index lists. For "a/b/c"
    // with "a" listed, "c" and "b" are checked.
    assertFolderName(fileNameOf(path));
  }
  await data._assertPhysicalFolderNameAvailable(folder);
  // Looked up before mkdir, so that a file in the way gives a message of its own. A folder that is
  // already there passes.
  if ((await data.fs.stat(folder))?.kind === "file") throw new Error("A file already exists with that name");
  await data.fs.mkdir(folder);
  // The batch is touched only after mkdir has succeeded, so a failure on disk leaves no folder
  // recorded in it.
  addFolders(data, batch, folder);
  recordFolderChange(batch, folder, "created");
}

export function findFolderForNew(data: DataLayerInternals, folder: string): string {
  const known = knownFolder(data, folderPathOf(folder));
  // The policy is asked about a made-up note in the folder, because the name of the new one isn't
  // known yet. Nothing is created.
  data.workspace.policy.assertCanMutate(joinPath(known, "New.md"), "create");
  return known;
}

/**
 * Deletes a folder that holds nothing but subfolders and ignored files. If ignored files other
 * than those of file managers are found, it throws HiddenFilesError with their number, and the
 * caller can call again with withHiddenFiles.
 */
export async function deleteFolder(
  data: DataLayerInternals,
  given: string,
  { withHiddenFiles = false }: { readonly withHiddenFiles?: boolean } = {},
): Promise<void> {
  const { fs, index, workspace } = data;
  const folder = folderPathOf(given);
  if (folder === "") throw new Error("Cannot delete vault root");
  workspace.policy.assertCanMutate(folder, "folder");
  // Answers early from what the data layer knows. The listing further down still looks at the disk
  // itself.
  if (await data._hasFilePlacementsIn(folder)) throw new Error("Folder is not empty");
  const stat = await fs.stat(folder);
  if (!stat) throw new Error("Folder not found");
  if (stat.kind !== "dir") throw new Error("Not a folder");

  const isIgnored = index.getIgnorePredicate();
  // The folder itself comes first, so after the reversal below it is removed last.
  const folders = [folder];
  const leftovers: string[] = [];
  for await (const { kind, path, symbolicLink } of fs.list(folder, { recursive: true, includeSymbolicLinks: true })) {
    if (kind === "dir") folders.push(path);
    else if (symbolicLink || !isIgnored(path)) throw new Error("Folder is not empty");
    else leftovers.push(path);
  }
  // With ".DS_Store" and one other ignored file, leftovers has two entries and hidden has one, so
  // the error reports 1.
  const hidden = leftovers.filter((path) => !isMadeByFileManager(path));
  if (hidden.length > 0 && !withHiddenFiles) throw new HiddenFilesError(hidden.length);
  /** Only what was kept is removed: another program, such as a version control, may be at work there. */
  const kept = new Map<string, VaultCondition>();
  // All hidden files are kept before the first one is deleted, so if keeping one fails, the folder
  // is still whole.
  for (const path of hidden) kept.set(path, await keepHiddenFile(data, path));
  await data._mutateSynced(leftovers, async () => {
    // Files made by file managers have no entry in kept and are deleted without a condition.
    for (const path of leftovers) await fs.delete(path, kept.get(path));
    // One by one, the innermost first: whatever another program has put there meanwhile stays.
    for (const path of folders.reverse()) await fs.deleteDir(path);
  });
  // Reached only when the disk work has succeeded. After an error halfway, the index still has the
  // folder.
  index.removeFolder(folder);
  const batch = createIndexChangeBatch();
  recordFolderChange(batch, folder, "deleted");
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** Files that file managers make anew whenever they show a folder. */
const MADE_BY_FILE_MANAGERS = new Set([".ds_store", "thumbs.db", "desktop.ini"]);

export function isMadeByFileManager(path: string): boolean {
  // The set holds lower-case names, so "Thumbs.db" and "THUMBS.DB" match as well.
  return MADE_BY_FILE_MANAGERS.has(splitPath(path).filename.toLowerCase());
}

/**
 * Condition and kept copy come from one read. Were the file read again for the condition, a change
 * in between could be deleted without having been kept.
 */
async function keepHiddenFile(data: DataLayerInternals, path: string): Promise<VaultCondition> {
  const bytes = await data.fs.read(path);
  await data.preserveSyncPreimage({
    path,
    bytes,
    source: "user-delete",
    reason: "user deleted folder",
    retention: "safety-trash",
  });
  return ifStill(bytes);
}

/**
 * Works for notes and other files alike. Once the file is gone and the index is committed, trouble
 * with favourites or PDF marks is only logged, as the deletion itself can't be taken back by
 * failing.
 */
export async function deleteVaultFile(data: DataLayerInternals, given: string): Promise<void> {
  const { index, workspace } = data;
  const path = filePathOf(given);
  data._assertRawInkFileMutation(path);
  workspace.policy.assertCanMutate(path, "delete");
  if (isInFolder(path, VAULT_CONFIG_FOLDER)) throw new Error("Cannot delete internal vault files");
  data.triggerDeferredScan();
  const note = index.getNoteMetaByPath(path);
  const remove = () => removeFile(data, path, note?.id);
  // A note is removed under its own lock, so that the removal doesn't cross another locked write
  // to it. A file without an id has no such lock.
  await (note ? data._lockedWrite(note.id, remove) : remove());
  const batch = createIndexChangeBatch("delete");
  await index.reindexVaultPath(data.fs, path, "deleted", batch, { confirmedMissing: true });
  data._clearAssetCaches(path);
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  // Just an asset favourite with exactly this path is dropped. Favourites of other kinds stay.
  const isAnother = (item: FavouriteItem) => item.kind !== "asset" || item.path !== path;
  await followFavourites(data, (item) => (isAnother(item) ? item : null)).catch((error) => {
    console.warn("File deleted; favourite cleanup could not be saved", error);
  });
  await forgetPdfPlace(data, path).catch((error) => {
    console.warn("File deleted; what was marked in it could not be set aside", error);
  });
}

/** The path of a file that a caller names. */
export function filePathOf(given: string, problem = "Invalid file path"): string {
  // An empty path would mean the vault root, and a "." or ".." segment could lead to another place
  // than the one the checks on the path judged.
  const path = folderPathOf(given);
  if (path === "" || path.split("/").some((name) => name === "." || name === "..")) throw new Error(problem);
  return path;
}

export async function statFile(data: DataLayerInternals, path: string): Promise<VaultFsStat> {
  const stat = await data.fs.stat(path);
  if (!stat) throw new Error("File not found");
  if (stat.kind !== "file") throw new Error("Not a file");
  return stat;
}

/** Only what was kept is removed: another program may write the file at this moment. */
async function removeFile(data: DataLayerInternals, path: string, noteId: string | undefined): Promise<void> {
  const { fs } = data;
  await data._runTrashChange({ noteId, deleted: [{ path, noteId }] }, () =>
    untilReplaced(path, async (isFirst) => {
      const { size } = await statFile(data, path);
      // A file above the limit is never read into memory: it is moved to the trash whole, without
      // a kept copy.
      if (size > MAX_BOUNDED_READ) return data._moveToTrash(path);
      const bytes = await fs.read(path);
      // On a later round the bytes may come from a file that another program is just rewriting, so
      // an empty result is checked there. On the first round an empty file is simply deleted.
      if (!isFirst) assertNotEmptied(bytes.length);
      data._assertRawInkFileMutation(path, bytes);
      try {
        await data.preserveSyncPreimage({
          path,
          bytes,
          source: "user-delete",
          reason: "user deleted file",
          retention: "safety-trash",
        });
      } catch (error) {
        // What is moved takes no room.
        if (isDiskFullError(error)) return data._moveToTrash(path);
        // Other failures to keep the bytes end the deletion while the file is still in place.
        throw error;
      }
      const condition = await ifStill(bytes);
      await data._mutateSynced([path], () => {
        // Asked once more right before the delete, because the steps since the last check were
        // asynchronous.
        data._assertRawInkFileMutation(path);
        return fs.delete(path, condition);
      });
    }),
  );
}
