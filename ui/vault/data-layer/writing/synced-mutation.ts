import type { SyncedEntry } from "../operations/writes";
import type { LocalWriteRecord, SyncCommitOptions, SyncWriteHook } from "./sync-write-hook";

/**
 * Changes files and announces it to sync before and after, if there is sync. When the change or the announcement
 * fails, sync forgets all of it.
 */
export async function runSyncedMutation<T>(
  hook: SyncWriteHook | null,
  entries: readonly SyncedEntry[],
  mutate: () => Promise<T>,
  commitOptions?: SyncCommitOptions,
): Promise<T> {
  const records: LocalWriteRecord[] = [];
  try {
    for (const { path, bytes } of hook ? entries : []) records.push(await hook!.beginLocalWrite(path, bytes));
    const result = await mutate();
    for (const record of records) await hook!.commitLocalWrite(record, commitOptions);
    return result;
  } catch (error) {
    // The first failure is what the caller has to hear of.
    await Promise.allSettled(records.map(async (record) => hook!.abortLocalWrite(record)));
    throw error;
  }
}
