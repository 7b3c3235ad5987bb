import { messageOf } from "../../../../shared/error-message";
import { OWNER_SHARES_PATH } from "../../../records/sync/constants";
import type { DataLayerInternals } from "../internals";
import { foldersWithOthers } from "./audience";

/** Knows the folders that others have, too, for whoever can't wait for an answer: right after a start, there are none yet. */
class SeenFolders {
  /** The inner ones first. */
  current: readonly string[] = [];
  private reads = 0;
  private readonly listeners: ((folders: readonly string[]) => unknown)[] = [];

  constructor(private readonly data: DataLayerInternals) {
    const reload = () => {
      this.reload().catch((error: unknown) => {
        console.warn("Links may lead to files that others don't have:", messageOf(error));
      });
    };
    data.workspace.onReset(reload);
    data.phases.onChange((phase) => {
      if (phase === "active") reload();
    });
    if (data.deps.listSharedFolders) data.index.subscribeVaultFile(OWNER_SHARES_PATH, reload);
  }

  /** `listener` hears which folders have come or gone. */
  onChange(listener: (folders: readonly string[]) => unknown): void {
    this.listeners.push(listener);
  }

  private async reload(): Promise<void> {
    this.reads += 1;
    const { reads } = this;
    const folders = await foldersWithOthers(this.data);
    // Of several at once, the one that began last counts.
    if (reads !== this.reads) return;
    const before = this.current;
    this.current = folders.toSorted((a, b) => b.length - a.length);
    const changed = [...before, ...folders].filter((folder) => !before.includes(folder) || !folders.includes(folder));
    if (changed.length > 0) await Promise.all(this.listeners.map((listener) => listener(changed)));
  }
}

const known = new WeakMap<DataLayerInternals, SeenFolders>();

export function seenFolders(data: DataLayerInternals): SeenFolders {
  const folders = known.get(data) ?? new SeenFolders(data);
  known.set(data, folders);
  return folders;
}
