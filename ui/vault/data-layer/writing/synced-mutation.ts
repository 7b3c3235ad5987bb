import type { MutationTiming, SyncedEntry } from "../operations/writes";
import type { LocalWriteRecord, SyncCommitOptions, SyncWriteHook } from "./sync-write-hook";

/**
 * Changes files and announces it to sync before and after, if there is sync. When the change or the announcement
 * fails, sync forgets all of it.
 */
export async function runSyncedMutation<T>(
  hook: SyncWriteHook | null,
  entries: readonly SyncedEntry[],
  mutate: (records: readonly LocalWriteRecord[]) => Promise<T>,
  timing: MutationTiming = {},
  commitOptions?: SyncCommitOptions,
  now: () => number = () => performance.now(),
): Promise<T> {
  const records: LocalWriteRecord[] = [];
  const timed = async <R>(phase: keyof MutationTiming, work: () => Promise<R>): Promise<R> => {
    const start = now();
    const result = await work();
    timing[phase] = Math.round(now() - start);
    return result;
  };
  try {
    await timed("beginMs", async () => {
      for (const { path, bytes } of hook ? entries : []) records.push(await hook!.beginLocalWrite(path, bytes));
    });
    const result = await timed("mutateMs", () => mutate(records));
    await timed("commitMs", async () => {
      for (const record of records) await hook!.commitLocalWrite(record, commitOptions);
    });
    return result;
  } catch (error) {
    // The first failure is what the caller has to hear of.
    await Promise.allSettled(records.map(async (record) => hook!.abortLocalWrite(record)));
    throw error;
  }
}
