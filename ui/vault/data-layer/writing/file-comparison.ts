import type { VaultFsStat } from "../../../../shared/fs/types";

export function isPlainFile(stat: VaultFsStat | null): stat is VaultFsStat {
  return stat?.kind === "file" && !stat.symbolicLink;
}

/** Whether the second look found the file of the first, untouched. */
export function isSameFile(before: VaultFsStat, after: VaultFsStat | null): boolean {
  return isPlainFile(after) && after.size === before.size && after.modifiedAt === before.modifiedAt;
}

export function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a === b) return true;
  if (a.length !== b.length) return false;
  // Files can have many megabytes: a call for each byte would hold up the window.
  for (let index = 0; index < a.length; index += 1) if (a[index] !== b[index]) return false;
  return true;
}
