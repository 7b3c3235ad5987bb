/*
 * Checks that adapters run around reading and replacing files. Each gives nothing back and throws
 * when its rule is broken.
 */
import { fileChangedError, isErrorNamed, readCancelledError } from "../../../shared/fs/errors";
import type { VaultBytes, VaultCondition } from "../../../shared/fs/types";
import { hashOfFile } from "../../../shared/json/digest";

/** For storages that can't compare by themselves: fails unless a file still holds what the caller read in it. */
export async function checkReplaced(read: () => Promise<VaultBytes>, condition: VaultCondition = {}): Promise<void> {
  const { replaces } = condition;
  if (!replaces) return;
  const bytes = await read().catch((error: unknown) => {
    if (isErrorNamed(error, "NotFoundError")) return null;
    throw error;
  });
  // The length is compared first, so a file of another size is never hashed. A missing file has no
  // length and therefore fails, too.
  if (bytes?.length !== replaces.size || (await hashOfFile(bytes)) !== replaces.sha256) throw fileChangedError();
}

export function checkReadRequest(maxBytes: number, signal: AbortSignal | undefined): void {
  // Zero is allowed and lets only an empty file through; fractions, NaN and Infinity are refused.
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) {
    throw new TypeError("maxBytes must be a non-negative safe integer");
  }
  checkNotCancelled(signal);
}

export function checkNotCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw readCancelledError();
}

export function checkReadSize(size: number, maxBytes: number): void {
  if (size > maxBytes) throw new RangeError(`File exceeds the ${maxBytes}-byte read limit`);
}
