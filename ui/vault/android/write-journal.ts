import { activeAtomicWriteTemps, installAtomicWriteJournal } from "../../../shared/fs/atomic-write";
import type { AtomicWriteJournalEntry } from "../../../shared/fs/atomic-write-types";
import { recoverAtomicWriteJournal } from "../../../shared/fs/recovery";
import type { IVaultFs } from "../../../shared/fs/types";
import type { AndroidDeviceStore } from "./android-device-store";

/** What an earlier opening in this window could not settle. */
const unsettled = new Set<string>();

/**
 * Keeps records of a vault's writes from now on, and settles what an earlier run left half written. A file of a granted
 * folder is replaced in place: without its record, one that was cut short would pass for whole.
 */
export async function keepWriteJournal(store: AndroidDeviceStore, vaultKey: string, fs: IVaultFs): Promise<() => void> {
  const prefix = `write:${vaultKey}:`;
  const interrupted = (await store.getAll(prefix)) as readonly AtomicWriteJournalEntry[];
  // First, since settling them writes, too, and may be interrupted in turn.
  const remove = installAtomicWriteJournal({
    record: (entry) => store.put({ [prefix + entry.tempPath]: entry }),
    clear: (tempPath) => store.put({ [prefix + tempPath]: undefined }),
  });
  const entries = new Map(interrupted.map((entry) => [entry.tempPath, entry]));
  if (entries.size > 0) {
    // Else it would pass for a write on its way.
    for (const tempPath of entries.keys()) if (unsettled.delete(tempPath)) activeAtomicWriteTemps.delete(tempPath);
    await recoverAtomicWriteJournal(fs, entries);
    // Nobody may clear away what waits for the next opening: it can be the only whole copy.
    for (const tempPath of entries.keys()) {
      if (activeAtomicWriteTemps.has(tempPath)) continue;
      activeAtomicWriteTemps.add(tempPath);
      unsettled.add(tempPath);
    }
    await store.put(Object.fromEntries(interrupted.map(({ tempPath }) => [prefix + tempPath, entries.get(tempPath)])));
  }
  return remove;
}
