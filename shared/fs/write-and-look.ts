import type { IVaultFs, VaultFsStat, VaultWriteOptions } from "./types";

/** Writes a file, and gives what it is now where the storage tells. */
export async function writeAndLook(
  fs: Pick<IVaultFs, "write">,
  path: string,
  bytes: Uint8Array,
  options?: VaultWriteOptions,
): Promise<VaultFsStat | null> {
  const told: VaultFsStat[] = [];
  await fs.write(path, bytes, { ...options, onWritten: (stat) => told.push(stat) });
  return told[0] ?? null;
}

/** The same for a file where nothing is yet. */
export async function writeNewAndLook(
  fs: Pick<IVaultFs, "writeNew">,
  path: string,
  bytes: Uint8Array,
): Promise<VaultFsStat | null> {
  const told: VaultFsStat[] = [];
  await fs.writeNew(path, bytes, { onWritten: (stat) => told.push(stat) });
  return told[0] ?? null;
}
