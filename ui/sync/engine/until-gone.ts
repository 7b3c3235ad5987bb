import { isMissingEntryError } from "../../../shared/fs/errors";
import type { VaultFsEntry } from "../../../shared/fs/types";

/** What is in a folder, which somebody may delete or move meanwhile. */
export async function* untilGone(entries: AsyncIterable<VaultFsEntry>): AsyncGenerator<VaultFsEntry> {
  try {
    yield* entries;
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
}
