import { isErrorNamed, isFileChangedError, isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf, joinPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import { NOT_SHARED } from "../../records/sync/constants";
import type { SharedBodyAccess, SyncedVault } from "../../records/sync/synced-vault";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { numberedPath } from "../apply/free-path";
import { removeIfEmpty } from "../safety/empty-folders";
import type { MountedVault } from "./mounted-vault";

/** Where files of a shared folder lie that aren't for those who have it, too. */
export function unsharedFolder(folder: string): string {
  return folder + NOT_SHARED;
}

export interface FileToTakeOut {
  readonly vault: SyncedVault;
  /** The shared folder, as it lies in that vault. */
  readonly folder: MountedVault;
  /** By its path in the folder. */
  readonly path: string;
  /** Whether there is more to see of the vault than what somebody shares. */
  readonly isOwnVault: boolean;
}

/**
 * Puts a file beside its shared folder, and tells its place. Where a whole vault is shared, there is only the trash. False
 * if it isn't there any more, or if somebody is still working on it.
 */
export async function putOutside(
  file: FileToTakeOut,
  onMoved: (path: string, folder: string) => void,
): Promise<boolean> {
  try {
    return await takeOut(file, onMoved);
  } catch (error) {
    if (isFileChangedError(error)) return false;
    throw error;
  }
}

async function takeOut(file: FileToTakeOut, onMoved: (path: string, folder: string) => void): Promise<boolean> {
  const { vault, folder, path, isOwnVault } = file;
  const from = folder.outside(path);
  if (folder.outside("") === "") return throwAway(vault, path);
  const beside = unsharedFolder(folder.outside(""));
  for (let number = 1; ; number += 1) {
    const to = joinPath(beside, numberedPath(path, number));
    const result = await vault.inTurn([from, to], async (open) => {
      try {
        await saveTyped(vault, open.get(from));
        await vault.fs.rename(from, to, { isNew: true });
      } catch (error) {
        if (isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError")) return "taken";
        if (isMissingEntryError(error)) return "gone";
        throw error;
      }
      await vault.changed([isOwnVault ? { kind: "move", from, to } : { kind: "delete", path: from, copy: to }]);
      return "moved";
    });
    if (result === "taken") continue;
    if (result === "gone") return false;
    await removeIfEmpty(folder.fs, folderOf(path));
    onMoved(to, beside);
    return true;
  }
}

function throwAway(vault: SyncedVault, path: string): Promise<boolean> {
  return vault.inTurn([path], async (open) => {
    await saveTyped(vault, open.get(path));
    const bytes = await readOrNull(vault.fs, path);
    if (!bytes) return false;
    const why = { source: "sync-delete", reason: "changed for nobody else" };
    await vault.keep({ path, bytes, ...why, retention: "safety-trash" });
    await vault.fs.delete(path, { replaces: { size: bytes.length, sha256: await hashOf(bytes) } });
    await vault.changed([{ kind: "delete", path }]);
    return true;
  });
}

/**
 * What somebody has just typed is in no file yet, and their note stays behind. Still unsaved there, it would be joined with
 * what the others have, and bring along the words around it.
 */
async function saveTyped({ fs }: SyncedVault, text: SharedBodyAccess | undefined): Promise<void> {
  const typed = text?.getCurrentBytes();
  if (!text || !typed || sameBytes(text.onDisk, typed)) return;
  const replaces = { size: text.onDisk.length, sha256: await hashOf(text.onDisk) };
  await fs.write(text.path, typed, { replaces });
  text.applyMergedBytes(typed);
}
