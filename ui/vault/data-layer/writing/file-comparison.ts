import type { VaultFsStat } from "../../../../shared/fs/types";

export function isPlainFile(stat: VaultFsStat | null): stat is VaultFsStat {
  return stat?.kind === "file" && !stat.symbolicLink;
}

/** Whether the second look found the file of the first, untouched. */
export function isSameFile(before: VaultFsStat, after: VaultFsStat | null): boolean {
  return isPlainFile(after) && after.size === before.size && after.modifiedAt === before.modifiedAt;
}

export function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  return a.length === b.length && a.every((byte, index) => byte === b[index]);
}
