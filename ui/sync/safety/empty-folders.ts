import { folderOf } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";

/** A folder goes with its last file, and so do those that held nothing but it. Tells whether the first one went. */
export async function removeIfEmpty(fs: Pick<IVaultFs, "deleteDir">, folder: string): Promise<boolean> {
  if (folder === "") return false;
  const isRemoved = await fs.deleteDir(folder).then(
    () => true,
    () => false,
  );
  if (isRemoved) await removeIfEmpty(fs, folderOf(folder));
  return isRemoved;
}
