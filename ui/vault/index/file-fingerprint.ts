import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";
import { sha256Hex } from "../../../shared/json/digest";
import type { FileFingerprint } from "./changes";

const ABSENT: FileFingerprint = { exists: false, modifiedAt: null, size: null, contentHash: null };

/** What a file is now. Reads it only where the storage keeps times too coarse to tell two saves apart. */
export async function computeFileFingerprint(
  fs: Pick<IVaultFs, "stat" | "read">,
  path: string,
): Promise<FileFingerprint> {
  const stat = await fs.stat(path);
  if (stat && (stat.kind !== "file" || stat.symbolicLink)) return ABSENT;
  if (stat && standsAlone(stat)) {
    return { exists: true, modifiedAt: stat.modifiedAt, size: stat.size, contentHash: null };
  }
  try {
    const bytes = await fs.read(path);
    const modifiedAt = stat?.modifiedAt ?? null;
    return { exists: true, modifiedAt, size: stat?.size ?? bytes.length, contentHash: sha256Hex(bytes) };
  } catch (error) {
    const later = await fs.stat(path);
    if (later) {
      // It went while it was read, and is back: its time and size say enough until the next look.
      if (isMissingEntryError(error)) {
        return { exists: true, modifiedAt: later.modifiedAt, size: later.size, contentHash: null };
      }
      throw error;
    }
    return ABSENT;
  }
}

export function sameFingerprint(a: FileFingerprint, b: FileFingerprint): boolean {
  return a.exists === b.exists && a.modifiedAt === b.modifiedAt && a.size === b.size && a.contentHash === b.contentHash;
}

/** Storages that know only whole seconds give the same time to two saves in a row. */
function standsAlone(stat: VaultFsStat): boolean {
  return stat.modifiedAt > 0 && stat.modifiedAt % 1000 !== 0;
}
