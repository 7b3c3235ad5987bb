import { messageOf } from "../../../shared/error-message";
import { isInFolder, joinPath, validateVaultRelativePath } from "../../../shared/fs/paths";
import { tempName } from "../../../shared/fs/temp-names";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { noteBeside } from "../../vault/fs/classification";

const MAX_PASSES = 5;

/** A file or folder that something kept from being copied or removed. */
export interface LeftEntry {
  readonly path: string;
  readonly reason: string;
}

export interface LocalCopyExport {
  readonly filesCopied: number;
  /** What the destination had already, which stays as it was. */
  readonly collisions: readonly LeftEntry[];
  readonly failures: readonly LeftEntry[];
}

type Source = Pick<IVaultFs, "list" | "read" | "stat">;
type Destination = Pick<IVaultFs, "stat" | "mkdir" | "writeNew" | "delete">;

/** Copies what somebody shares into another folder, which lies elsewhere. Nothing there is ever overwritten. */
export async function copyLocalCopyTo(source: Source, destination: Destination): Promise<LocalCopyExport> {
  let filesCopied = 0;
  const collisions: LeftEntry[] = [];
  const failures: LeftEntry[] = [];
  const leftFolders: string[] = [];
  const entries = await entriesOf(source);
  await requireOutside(source, destination, entries);
  for (const { path, kind } of entries) {
    if (isLocalState(path)) continue;
    const fail = (reason: string) => void failures.push({ path, reason });
    const isFolder = kind === "dir";
    if (validateVaultRelativePath(path) === null) fail("Unsafe source path");
    else if (leftFolders.some((folder) => isInFolder(path, folder))) fail("Parent folder could not be exported");
    else {
      try {
        const there = await destination.stat(path);
        if (!there && isFolder) await destination.mkdir(path);
        else if (!there) {
          await destination.writeNew(path, await source.read(path));
          filesCopied += 1;
        } else if (!isFolder) collisions.push({ path, reason: "Destination entry already exists" });
        else if (there.kind === "file") {
          collisions.push({ path, reason: "A file already exists where a folder is required" });
          leftFolders.push(path);
        }
      } catch (error) {
        if (isFolder) leftFolders.push(path);
        fail(messageOf(error));
      }
    }
  }
  return { filesCopied, collisions, failures };
}

/** Picked folders don't tell where they are: a file that is put into one shows whether it lies in the other. */
async function requireOutside(source: Source, destination: Destination, entries: readonly VaultFsEntry[]) {
  const mark = tempName("copy");
  await destination.writeNew(mark, new Uint8Array());
  try {
    const folders = entries.flatMap(({ path, kind }) => (kind === "dir" ? [path] : []));
    for (const folder of ["", ...folders]) {
      if (!(await source.stat(joinPath(folder, mark)))) continue;
      throw new Error("Choose a place outside this folder. A copy inside it would go to everybody who shares it.");
    }
  } finally {
    await destination.delete(mark);
  }
}

/**
 * Empties the folder of a share, but for what nobody else has: these files stay with what belongs to them. What tells that
 * it is a share's folder goes last, and only once all else is gone: nobody may take the rest for one of their own.
 */
export async function removeLocalCopyFiles(
  fs: Pick<IVaultFs, "list" | "delete" | "deleteDir">,
  unsent: ReadonlySet<string>,
): Promise<readonly LeftEntry[]> {
  const stays = ({ path, kind }: VaultFsEntry) =>
    kind === "dir"
      ? [...unsent].some((file) => isInFolder(file, path))
      : unsent.has(path) || unsent.has(noteBeside(path));
  const failures = await removeAll((entry) => !isLocalState(entry.path) && !stays(entry));
  return failures.length > 0 ? failures : removeAll(({ path }) => isLocalState(path));

  /** Again while something is left: the window may have put a kept version or the like there meanwhile. */
  async function removeAll(goes: (entry: VaultFsEntry) => boolean): Promise<readonly LeftEntry[]> {
    for (let pass = 1; ; pass += 1) {
      const left = await remove((await entriesOf(fs)).filter(goes));
      if (left.length === 0 || pass === MAX_PASSES) return left;
    }
  }

  async function remove(all: readonly VaultFsEntry[]): Promise<readonly LeftEntry[]> {
    const left: LeftEntry[] = [];
    const files = all.filter(({ kind }) => kind === "file");
    // A folder's entry comes before its contents.
    const folders = all.filter(({ kind }) => kind === "dir").reverse();
    for (const { path, kind } of [...files, ...folders]) {
      try {
        await (kind === "dir" ? fs.deleteDir(path) : fs.delete(path));
      } catch (error) {
        left.push({ path, reason: messageOf(error) });
      }
    }
    return left;
  }
}

/** All of them first: the destination may lie in the source. */
async function entriesOf(fs: Pick<IVaultFs, "list">): Promise<readonly VaultFsEntry[]> {
  const entries: VaultFsEntry[] = [];
  for await (const entry of fs.list("", { recursive: true })) entries.push(entry);
  return entries;
}

/** What this device keeps of the share, which is no part of it. */
function isLocalState(path: string): boolean {
  return isInFolder(path, VAULT_CONFIG_FOLDER);
}
