import { activeAtomicWriteTemps } from "./atomic-write";
import { isTempFile, tempByteLength, tempDestPath } from "./temp-names";
import type { IVaultFs, VaultFsEntry } from "./types";
import { walkVaultFiles } from "./walk";

/** Younger leftovers may belong to a write that another process is doing now. */
export const LEFTOVER_MINIMUM_AGE_MS = 60_000;

export interface SweepOptions {
  readonly minimumAgeMs?: number;
  readonly now?: number;
  readonly recursive?: boolean;
  /**
   * Asked about whole content whose target is missing: the target may have been deleted or renamed since. True when the
   * content is safe elsewhere, and the leftover can go.
   */
  readonly isKeptElsewhere?: (leftover: string) => Promise<boolean>;
}

/**
 * Clears what interrupted writes left below a folder: whole content whose target is missing goes to its target,
 * the rest is deleted. Answers how many files it moved or deleted.
 */
export async function sweepUnfinishedWrites(
  fs: Pick<IVaultFs, "list" | "stat" | "rename" | "delete">,
  root = "",
  options: SweepOptions = {},
): Promise<number> {
  const minimumAge = Math.max(0, options.minimumAgeMs ?? 0);
  const now = options.now ?? Date.now();
  const leftovers: VaultFsEntry[] = [];
  // Collected first, so that the listing never runs over a folder that changes under it.
  // Folder by folder, since one answer with a whole vault in it would hold up the window.
  const ignored = (_: string, { kind }: VaultFsEntry) => kind === "dir" && options.recursive === false;
  for await (const entry of walkVaultFiles({ fs, roots: [root], ignored })) {
    if (entry.kind !== "file" || !isTempFile(entry.path)) continue;
    if (minimumAge > 0 && !(entry.modifiedAt > 0 && now - entry.modifiedAt >= minimumAge)) continue;
    leftovers.push(entry);
  }
  let settled = 0;
  for (const leftover of leftovers) {
    if (activeAtomicWriteTemps.has(leftover.path)) continue;
    try {
      const target = targetToRestore(leftover);
      const isMissing = target !== null && (await fs.stat(target))?.kind !== "file";
      if (isMissing && !(await options.isKeptElsewhere?.(leftover.path))) await fs.rename(leftover.path, target);
      else await fs.delete(leftover.path);
      settled++;
    } catch {
      // It stays for the next time; it may be the only copy of what it holds.
    }
  }
  return settled;
}

/** Where a leftover belongs if nothing is there; null for one that is cut short or doesn't name its target. */
function targetToRestore(leftover: VaultFsEntry): string | null {
  const wholeLength = tempByteLength(leftover.path);
  return wholeLength === null || wholeLength === leftover.size ? tempDestPath(leftover.path) : null;
}
