/*
 * Moves a folder with all it holds to another path, be it a rename in place or a move into another
 * folder. Both entry points hand the work to _runReferenceMove with a change set, and both end in
 * moveFolderTo, after names and policy have been checked. There the notes' turns are held while
 * first the disk and then the index go over to the new path. Sync hears of it last, file by file.
 * One batch is passed all the way down and collects the changes of the whole operation.
 */
import { moveFolderByFiles } from "../../../../shared/fs/move-folder";
import { isInFolder, joinPath, splitPath } from "../../../../shared/fs/paths";
import { inSlices, Slices } from "../../../../shared/slices";
import { createIndexChangeBatch, recordFolderChange } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { applyPathChangeToIndex } from "../../index/path-changes";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { addFolders } from "../notes/note-creation";
import { assertFolderName, assertShown, isSameEntry } from "../notes/note-names";
import { withTurns } from "../notes/note-turns";
import type { FileMove, LinkAnswer } from "../operations/moves";
import { folderPathOf } from "./folder-listings";

export async function renameFolder(
  data: DataLayerInternals,
  given: string,
  newName: string,
  links?: LinkAnswer,
): Promise<void> {
  const from = folderPathOf(given);
  if (from === "") throw new Error("Cannot rename vault root");
  // " Job/ " becomes "Job". A slash inside, as in "a/b", survives this and is refused on the next
  // line.
  const name = newName.trim().replace(/^\/+|(?<!\/)\/+$/g, "");
  if (name === "" || name === "." || name === ".." || name.includes("/")) throw new Error("Invalid folder name");
  const to = joinPath(splitPath(from).subdir, name);
  // This comes before the name is checked, so a folder whose present name would be refused can
  // keep it without an error.
  if (to === from) return;
  assertFolderName(name);
  assertShown(data, to);
  data.workspace.policy.assertCanMove(from, to, "rename");
  const changeSet = createIndexChangeBatch();
  // The look for a taken name belongs to the callback, so it happens right before the folder goes
  // and not when the rename is asked for.
  const rename = async () => {
    await data._assertPhysicalFolderNameAvailable(to);
    if (await isTaken(data, from, to)) throw new Error("A file or folder already exists with that name");
    await moveFolderTo(data, from, to, changeSet);
  };
  await data._runReferenceMove(() => [{ from, to }], rename, { changeSet, links });
}

export async function moveFolder(data: DataLayerInternals, given: string, targetFolder: string): Promise<void> {
  const from = folderPathOf(given);
  const to = joinPath(folderPathOf(targetFolder), splitPath(from).filename);
  // The root isn't let off here, so that moveFolderInto refuses it even when the target is the
  // root too.
  if (from !== "" && to === from) return;
  const changeSet = createIndexChangeBatch();
  const move = () => moveFolderInto(data, from, folderPathOf(targetFolder), changeSet);
  await data._runReferenceMove(() => [{ from, to }], move, { changeSet });
}

/** Moves a folder with all it holds. Null when it is there already. */
export async function moveFolderInto(
  data: DataLayerInternals,
  from: string,
  targetFolder: string,
  batch: IndexChangeBatch,
): Promise<FileMove | null> {
  if (from === "") throw new Error("Cannot move vault root");
  const to = joinPath(targetFolder, splitPath(from).filename);
  if (to === from) return null;
  assertShown(data, to);
  // This has to be refused before moveFolderTo runs, which would create the target's folders
  // inside the very folder that is to move.
  if (isInFolder(targetFolder, from)) throw new Error("Cannot move a folder into itself");
  data.workspace.policy.assertCanMove(from, to, "move");
  await data._assertPhysicalFolderNameAvailable(to);
  if (await isTaken(data, from, to)) throw new Error("A file or folder already exists at the destination");
  await moveFolderTo(data, from, to, batch);
  return { from, to };
}

/** Where letter case doesn't count, a folder is found under its own new name. */
async function isTaken({ fs }: DataLayerInternals, from: string, to: string): Promise<boolean> {
  const { subdir } = splitPath(to);
  // A parent that isn't there holds nothing by that name; moveFolderTo creates it later.
  if (subdir !== "" && !(await fs.stat(subdir))) return false;
  for await (const { path } of fs.list(subdir, { includeSymbolicLinks: true })) {
    // When "work" becomes "Work", the entry "work" matches the new name but is the folder itself,
    // so it doesn't count as taken.
    if (isSameEntry(path, to) && path !== from) return true;
  }
  return false;
}

/**
 * Expects that the caller has found the new path free; only the old one is checked here.
 */
async function moveFolderTo(
  data: DataLayerInternals,
  from: string,
  to: string,
  batch: IndexChangeBatch,
): Promise<void> {
  const { fs, index } = data;
  const stat = await fs.stat(from);
  if (!stat) throw new Error("Folder not found");
  if (stat.kind !== "dir") throw new Error("Not a folder");

  // The notes are collected now, while the index still has them under the old path.
  const notes = index.listNoteMeta().filter((meta) => isInFolder(notePath(meta), from));
  // From "Work" to "Job", "Work/Deep/Other.md" gives "Job" and "/Deep/Other.md".
  const newPath = (path: string) => to + path.slice(from.length);
  const parent = splitPath(to).subdir;
  await withTurns(data, { notes: notes.map(({ id }) => id) }, async () => {
    // The function that comes back has to be called however the move ends, hence the finally
    // below.
    const reopen = await data.names.closeFolder(from);
    // What the vault's observer sees meanwhile waits until the index knows of the move.
    for (const { id } of notes) index.markNoteWriteStarted(id);
    try {
      if (parent !== "") await fs.mkdir(parent);
      await (fs.supportsNativeDirectoryMove(from, to) ? fs.renameDir(from, to) : moveFolderByFiles(fs, from, to));
      data._recordFileMove(from, to);
      await moveInIndex(data, from, newPath, batch);
    } finally {
      // This answers markNoteWriteStarted for each note, after a failure too, with the time the
      // note had before the move.
      for (const { id, lastModified } of notes) index.recordNoteWriteTime(id, lastModified);
      reopen();
    }
    // After a failure this isn't reached, and the index keeps its folder entries as they were.
    index.renameFolder(from, to);
    addFolders(data, batch, parent);
    recordFolderChange(batch, from, "deleted");
    recordFolderChange(batch, to, "created");
  });
  if (data.syncHook) await tellSync(data, from, to);
}

async function moveInIndex(
  { index }: DataLayerInternals,
  from: string,
  newPath: (path: string) => string,
  batch: IndexChangeBatch,
): Promise<void> {
  // The paths are collected in a list of their own, as the loop changes the index they come from.
  const paths = index.listIndexedPaths().filter((path) => isInFolder(path, from));
  // Link updates are bundled from here on. The finally ends the bundle even when a path fails, or
  // the link index would stay in bulk mode.
  index.links.beginLinkIndexBulk();
  try {
    const slices = new Slices();
    for (const oldPath of paths) {
      const noteId = index.getNoteMetaByPath(oldPath)?.id;
      // An asset has no note id, and then the spread adds no noteId key at all.
      applyPathChangeToIndex(index, batch, { oldPath, newPath: newPath(oldPath), ...(noteId && { noteId }) });
      if (slices.due()) await slices.rest();
    }
  } finally {
    await inSlices(index.links.endLinkIndexBulkInSteps());
  }
}

/** The files have moved at once; sync knows them one by one. */
async function tellSync(data: DataLayerInternals, from: string, to: string): Promise<void> {
  for await (const { kind, path } of data.backgroundFs.walk(to)) {
    if (kind !== "file") continue;
    // The walk finds new paths, so the old one is put together again: "Job/Plan.md" gives
    // "Work/Plan.md". The callback is empty because the file has already moved.
    await data._mutateSynced([from + path.slice(to.length), path], async () => {});
  }
}
