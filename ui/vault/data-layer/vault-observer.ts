/*
 * Gathers watcher events by path and, after a quiet spell, reads them into one index batch that is
 * committed as a whole. The queue and the timer are shared: enqueue fills the one and restarts the
 * other, and flush empties the queue.
 */
import type { IVaultFs, IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import { createIndexChangeBatch } from "../index/change-batch";
import { isRootEventPath, isTemporaryPath } from "../index/path-rules";
import type { ObservedChange, VaultIndex } from "../index/ports";
import type { VaultObserver } from "./deps";

/** Editors save in several steps; what comes within this time is taken in as one. */
const QUIET_MS = 250;

/** Takes the changes of other programs into the index of a personal vault. */
export function createVaultObserver(ports: {
  readonly fs: IVaultFs;
  readonly watcher: IVaultWatcher;
  readonly index: VaultIndex;
}): VaultObserver {
  const { fs, watcher, index } = ports;
  let unsubscribe: (() => void) | null = null;
  let timer: ReturnType<typeof setTimeout> | null = null;
  let queue = new Map<string, ObservedChange>();

  function enqueue(event: VaultWatchEvent): void {
    if (event.type === "renamed") {
      if (isTemporaryPath(event.to)) return;
      // The entry for the new path carries the old one with it, so nothing is kept under the old
      // path.
      queue.delete(event.from);
      queue.set(event.to, { renamed: { from: event.from, to: event.to } });
    } else {
      if (isTemporaryPath(event.path)) return;
      queue.set(event.path, event.type);
    }
    // Each event starts the wait anew: events at 0, 200 and 400 ms lead to one flush at 650 ms.
    if (timer !== null) clearTimeout(timer);
    timer = setTimeout(() => void flush(), QUIET_MS);
  }

  async function flush(): Promise<void> {
    const changes = queue;
    // Swapped before the first await, so events that arrive during the reading wait for a flush of
    // their own.
    queue = new Map();
    const batch = createIndexChangeBatch();
    try {
      if ([...changes.keys()].some((path) => isRootEventPath(path))) await index.catchUpScan(fs, batch);
      else for (const [path, change] of changes) await index.reindexVaultPath(fs, path, change, batch);
    } catch (error) {
      console.warn("Changes of the vault's files could not be read", error);
    }
    index.commitIndexChanges(batch);
  }

  return {
    async start() {
      // A second start keeps the existing subscription.
      unsubscribe ??= watcher.subscribe("", enqueue);
    },
    stop() {
      unsubscribe?.();
      unsubscribe = null;
      if (timer !== null) clearTimeout(timer);
      queue.clear();
    },
    async refreshWorkspace() {},
    markExpectedPathChange() {},
  };
}
