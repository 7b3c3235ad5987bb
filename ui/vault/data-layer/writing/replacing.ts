import { fileChangedError, isErrorNamed, isFileChangedError } from "../../../../shared/fs/errors";
import type { IVaultFs, VaultCondition } from "../../../../shared/fs/types";
import { digestOfText, hashOf } from "../../../../shared/json/digest";

// Whoever reads a file to write it anew must not replace what another program writes in between.

const MAX_TRIES = 10;

/** The condition for a write or removal: the file still holds what was read. */
export async function ifStill(read: Uint8Array | string): Promise<Required<VaultCondition>> {
  if (typeof read === "string") return { replaces: await digestOfText(read) };
  return { replaces: { size: read.length, sha256: await hashOf(read) } };
}

/** Writes a file while it is what was read; without `replaces`, while there is none. */
export async function writeOver(
  fs: Pick<IVaultFs, "write" | "writeNew">,
  path: string,
  bytes: Uint8Array,
  condition: VaultCondition,
): Promise<void> {
  if (condition.replaces) return fs.write(path, bytes, condition);
  await fs.writeNew(path, bytes).catch((error: unknown) => {
    throw isErrorNamed(error, "AlreadyExistsError") ? fileChangedError() : error;
  });
}

/**
 * For the tries after the first. Many programs empty a file and then write it: replaced or removed in between, it would
 * take all that they write with it.
 */
export function assertNotEmptied(size: number): void {
  if (size === 0) throw fileChangedError();
}

/**
 * Runs `attempt`, which reads a file and writes it under `ifStill`, again for as long as another program comes in
 * between. What follows from the write belongs after this call. The last failure is a "FileChangedError" too.
 */
export async function untilReplaced<T>(path: string, attempt: (isFirst: boolean) => Promise<T>): Promise<T> {
  for (let tries = 1; tries <= MAX_TRIES; tries += 1) {
    try {
      return await attempt(tries === 1);
    } catch (error) {
      if (!isFileChangedError(error)) throw error;
    }
  }
  throw fileChangedError(`Another program keeps changing this file: ${path}`);
}
