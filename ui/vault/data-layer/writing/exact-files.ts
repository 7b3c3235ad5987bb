import { isErrorNamed } from "../../../../shared/fs/errors";
import { splitPath } from "../../../../shared/fs/paths";
import type { IVaultFs } from "../../../../shared/fs/types";
import { InkFileOperationError } from "../../../records/ink/errors";
import { isPlainFile, isSameFile } from "./file-comparison";

// Reads for work that changes several files as one, such as a handwritten note's. `check` throws to end the work.

/**
 * A file's bytes, null where none is. Fails for a link, for one larger than `maxBytes` ("collision"), and for one that
 * changes meanwhile.
 */
export async function readFileExactly(
  fs: IVaultFs,
  path: string,
  maxBytes: number,
  check: () => void,
): Promise<Uint8Array | null> {
  check();
  if (fs.enforcesVaultJail && fs.writesAreAtomicAndVerified) return readTrusted(fs, path, maxBytes, check);
  await assertFolders(fs, path, check);
  const before = await fs.stat(path);
  check();
  if (!before) return null;
  if (!isPlainFile(before)) throw new InkFileOperationError("inaccessible");
  if (!(before.size <= maxBytes)) throw new InkFileOperationError("collision");
  const bytes = await fs.readBounded(path, maxBytes);
  check();
  const after = await fs.stat(path);
  check();
  await assertFolders(fs, path, check);
  if (!isSameFile(before, after) || bytes.length !== before.size) throw new InkFileOperationError("source-changed");
  return bytes;
}

/** Such a storage has looked at all of that itself. */
async function readTrusted(
  fs: IVaultFs,
  path: string,
  maxBytes: number,
  check: () => void,
): Promise<Uint8Array | null> {
  try {
    const bytes = await fs.readBounded(path, maxBytes);
    check();
    return bytes;
  } catch (error) {
    check();
    if (isErrorNamed(error, "NotFoundError")) return null;
    if (isErrorNamed(error, "RangeError")) throw new InkFileOperationError("collision");
    if (isErrorNamed(error, "InvalidModificationError")) throw new InkFileOperationError("source-changed");
    throw error;
  }
}

/** A link among the folders would lead out of the vault. */
async function assertFolders(fs: IVaultFs, path: string, check: () => void): Promise<void> {
  for (let { subdir } = splitPath(path); subdir !== ""; { subdir } = splitPath(subdir)) {
    const stat = await fs.stat(subdir);
    check();
    if (stat && (stat.kind !== "dir" || stat.symbolicLink)) throw new InkFileOperationError("inaccessible");
  }
}
