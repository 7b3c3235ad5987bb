import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf, joinPath } from "../../../shared/fs/paths";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { numberedPath } from "../apply/free-path";
import { removeIfEmpty } from "../safety/empty-folders";
import type { MountedVault } from "./mounted-vault";

/** Where files of a shared folder lie that aren't for those who have it, too. */
export function unsharedFolder(folder: string): string {
  return `${folder} (not shared)`;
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

/** Puts a file beside its shared folder, and gives its path there. Null if it isn't there any more. */
export async function takeOut({ vault, folder, path, isOwnVault }: FileToTakeOut): Promise<string | null> {
  const from = folder.outside(path);
  for (let number = 1; ; number += 1) {
    const to = joinPath(unsharedFolder(folder.outside("")), numberedPath(path, number));
    const result = await vault.inTurn([from, to], async () => {
      try {
        await vault.fs.rename(from, to, { isNew: true });
      } catch (error) {
        if (isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError")) return "taken";
        if (isMissingEntryError(error)) return "gone";
        throw error;
      }
      await vault.changed([isOwnVault ? { kind: "move", from, to } : { kind: "delete", path: from }]);
      return "moved";
    });
    if (result === "taken") continue;
    if (result === "gone") return null;
    await removeIfEmpty(folder.fs, folderOf(path));
    return to;
  }
}
