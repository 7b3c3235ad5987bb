import type { LocalWriteRecord, SyncWriteHook } from "./sync-write-hook";

/** Changes files and tells sync of it, if there is sync. After a failure nobody knows what they hold: it looks, too. */
export async function runSyncedMutation<T>(
  hook: SyncWriteHook | null,
  paths: readonly string[],
  mutate: () => Promise<T>,
): Promise<T> {
  if (!hook) return mutate();
  const records: LocalWriteRecord[] = [];
  try {
    for (const path of paths) records.push(await hook.beginLocalWrite(path));
    const result = await mutate();
    for (const record of records) await hook.commitLocalWrite(record);
    return result;
  } catch (error) {
    // The first failure is what the caller has to hear of.
    await Promise.allSettled(records.map((record) => hook.abortLocalWrite(record)));
    throw error;
  }
}
