/*
 * Takes a file to another folder or gives it another name, on disk first and then in the index.
 * Both requests come down to a folder and a name; `runFileMove` wraps them in a reference move and
 * owns the index batch, while `moveVaultFileCore` fills whatever batch its caller hands it. The
 * path that comes back counts, not the one asked for, since a taken name is numbered.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { isInFolder, joinPath, splitPath } from "../../../../shared/fs/paths";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { applyPathChangeToIndex } from "../../index/path-changes";
import { isNotePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { addFolders } from "../notes/note-creation";
import { assertShown, isSameEntry, knownFolder } from "../notes/note-names";
import type { LinkAnswer } from "../operations/moves";
import { filePathOf, statFile } from "./folder-changes";
import { folderPathOf } from "./folder-listings";
import { moveSynced } from "./note-moves";

// Moves of files that are no notes.

export async function moveVaultFile(data: DataLayerInternals, given: string, folder: string): Promise<string> {
  const path = filePathOf(given);
  return runFileMove(data, path, knownFolder(data, folderPathOf(folder)), splitPath(path).filename);
}

export async function renameVaultFile(
  data: DataLayerInternals,
  given: string,
  newName: string,
  links?: LinkAnswer,
): Promise<string> {
  const path = filePathOf(given);
  // Composed form, so that an accent typed as a separate mark gives the same path as the single
  // letter. Trimming comes first, so a name of nothing but spaces fails below as empty.
  const name = newName.trim().normalize("NFC");
  // A slash would put the file into another folder, and "." or ".." would be read as a step in the
  // path.
  if (name === "" || name === "." || name === ".." || /[/\0]/.test(name)) throw new Error("Invalid file name");
  const { subdir } = splitPath(path);
  assertShown(data, joinPath(subdir, name));
  return runFileMove(data, path, subdir, name, links);
}

async function runFileMove(
  data: DataLayerInternals,
  path: string,
  folder: string,
  name: string,
  links?: LinkAnswer,
): Promise<string> {
  const to = joinPath(folder, name);
  // Asked before the reference move begins. The core asks again, because it can be called without
  // this function.
  data.workspace.policy.assertCanMove(path, to, "move");
  return data._runReferenceMove(
    () => [{ from: path, to }],
    async () => {
      const batch = createIndexChangeBatch();
      try {
        return await moveVaultFileCore(data, path, folder, batch, name);
      } finally {
        // Runs after a failure too: if the file has moved and a later step throws, what the batch
        // holds by then still reaches the index.
        await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
      }
    },
    { links },
  );
}

/** Gives the path where the file is now: a taken name gets a number. */
export async function moveVaultFileCore(
  data: DataLayerInternals,
  given: string,
  folder: string,
  batch: IndexChangeBatch,
  newName?: string,
): Promise<string> {
  const path = filePathOf(given);
  if (isInFolder(path, VAULT_CONFIG_FOLDER)) throw new Error("Cannot move internal vault files");
  const wanted = joinPath(folder, newName ?? splitPath(path).filename);
  // This and the checks after it come before anything is changed, so a refusal leaves file and
  // index as they were.
  data.workspace.policy.assertCanMove(path, wanted, "move");
  data._assertRawInkFileMutation(path);
  data._assertRawInkFileMutation(wanted);
  await statFile(data, path);
  if (wanted === path) return path;
  const to = await withFreeName(data, path, wanted, (free) => moveSynced(data, path, free));
  // From here on the file lies at `to`, so record, index and caches take that path and not
  // `wanted`.
  data._recordFileMove(path, to);
  await moveInIndex(data, path, to, batch);
  addFolders(data, batch, folder);
  data._clearAssetCaches(path);
  data._clearAssetCaches(to);
  return to;
}

/**
 * Tries `wanted`, then -2, -3 and so on, until `move` succeeds or fails with something other than
 * a taken name. The reservation spans both the look and the move, so nobody else who reserves
 * names can pick the same one in between.
 */
async function withFreeName(
  data: DataLayerInternals,
  from: string,
  wanted: string,
  move: (path: string) => Promise<void>,
): Promise<string> {
  const dot = wanted.lastIndexOf(".");
  // The number goes before the last ending: a/b.png becomes a/b-2.png. A dot that starts the name
  // or stands in a folder is no ending: a/.env becomes a/.env-2, and v1.0/readme becomes
  // v1.0/readme-2.
  const end = dot > wanted.lastIndexOf("/") + 1 ? dot : wanted.length;
  for (let number = 1; ; number += 1) {
    const path = number === 1 ? wanted : `${wanted.slice(0, end)}-${number}${wanted.slice(end)}`;
    const release = data.names.reserve(path);
    if (!release) continue;
    try {
      // When only the spelling of its own name changes, the look could find the very file that is
      // being moved, and would number it for no reason.
      if (!isSameEntry(path, from) && (await data.fs.stat(path))) continue;
      await move(path);
      return path;
    } catch (error) {
      // Another program was faster.
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    } finally {
      release();
    }
  }
}

async function moveInIndex(
  { fs, index }: DataLayerInternals,
  from: string,
  to: string,
  batch: IndexChangeBatch,
): Promise<void> {
  // With another ending, a text becomes a note, or a note's file is none any more.
  if (isNotePath(from) === isNotePath(to)) {
    const noteId = index.getNoteMetaByPath(from)?.id;
    applyPathChangeToIndex(index, batch, { oldPath: from, newPath: to, ...(noteId && { noteId }) });
    const isRenamed = splitPath(from).filename !== splitPath(to).filename;
    // Without a title of its own, a text is called after its file.
    if (isRenamed && index.getBareFile(to)) {
      await index.reindexVaultPath(fs, to, "modified", batch, { authoritative: true });
    }
    return;
  }
  // The file has already left `from`, so its entry goes as confirmed missing, and `to` is then
  // read as a new file. A mere change of path wouldn't do, as the two kinds are indexed
  // differently.
  await index.reindexVaultPath(fs, from, "deleted", batch, { confirmedMissing: true });
  await index.reindexVaultPath(fs, to, "created", batch);
}
