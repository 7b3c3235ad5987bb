import { encodeText } from "../../../shared/encode-text";
import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import { WriteQueues } from "../../../shared/write-queues";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import type { SyncStateStore } from "../../records/sync/state-store";

/** Changes with the records. A copy of the folder keeps the one that it was made with, and so does a backup. */
export const FOLDER_MARK_PATH = `${VAULT_CONFIG_FOLDER}/state/sync-mark`;
const KEY = "folder-marks";
const MAX_MARK_BYTES = 64;
/** Changes come in crowds, and a new mark does for all of them. */
const RENEWAL_MS = 1000;

export interface FolderRecordsOptions {
  readonly fs: Pick<IVaultFs, "readBounded" | "write">;
  readonly state: SyncStateStore;
  readonly localStateId: string;
  /** The folder isn't the one that these records tell of, or no longer. They take no more changes. */
  onStrangeFolder(): void;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
}

/**
 * What this device keeps of a folder's sync, whatever scope is asked for. With the records of another time, a file that
 * was restored would count as edited, and would replace what came after it.
 */
export class FolderRecords implements SyncStateStore {
  /** What the folder may have now. Null until somebody looked. */
  private known: readonly (string | null)[] | null = null;
  /** Will be the folder's next one. */
  private next: string | null = null;
  private isStrange = false;
  private isOver = false;
  private readonly queue = new WriteQueues();
  /** What came while something else was being written. */
  private waiting: { readonly changes: Map<string, unknown>; readonly written: Promise<void> } | null = null;

  constructor(private readonly options: FolderRecordsOptions) {}

  /** Records of whatever else syncs in this folder, each under its own scope. */
  apart(): SyncStateStore {
    const { state } = this.options;
    return {
      get: (scope, key) => state.get(scope, key),
      entries: (scope, prefix) => state.entries(scope, prefix),
      write: async (scope, changes) => {
        // The mark goes first: one too many only costs a comparison.
        await this.write("", new Map());
        await state.write(scope, changes);
      },
    };
  }

  get(_scope: string, key: string): Promise<unknown> {
    return this.options.state.get(this.options.localStateId, key);
  }

  entries(_scope: string, prefix: string): AsyncIterable<readonly [key: string, value: unknown]> {
    return this.options.state.entries(this.options.localStateId, prefix);
  }

  async count(_scope: string, prefix: string): Promise<number> {
    const { state, localStateId } = this.options;
    return (await state.count?.(localStateId, prefix)) ?? 0;
  }

  /** The disk takes about as long for one change as for a hundred: those that wait for it go together. */
  write(_scope: string, changes: ReadonlyMap<string, unknown>): Promise<void> {
    if (!this.waiting) {
      const together = new Map<string, unknown>();
      const written = this.queue.run("", () => {
        this.waiting = null;
        return this.writeNow(together);
      });
      this.waiting = { changes: together, written };
    }
    for (const [key, value] of changes) this.waiting.changes.set(key, value);
    return this.waiting.written;
  }

  private async writeNow(changes: ReadonlyMap<string, unknown>): Promise<void> {
    if (this.isOver) throw new Error("Sync has ended.");
    if (!(await this.areOfFolder())) {
      if (!this.isStrange) this.options.onStrangeFolder();
      this.isStrange = true;
      throw new Error("The folder was replaced, and its sync begins anew.");
    }
    if (this.next !== null) return this.store(changes);
    const next = crypto.randomUUID();
    const known = [...this.known!, next];
    await this.store(new Map([...changes, [KEY, known]]));
    this.known = known;
    this.next = next;
    const { setTimer = setTimeout } = this.options;
    setTimer(() => void this.queue.run("", () => this.renew()), RENEWAL_MS);
  }

  /** Sync ends. What comes afterwards, such as the end of a long upload, must not change what the next one knows. */
  close(): Promise<void> {
    return this.queue.run("", async () => {
      await this.renew();
      this.isOver = true;
    });
  }

  /** Whether the folder is as these records left it. */
  async areOfFolder(): Promise<boolean> {
    const mark = await this.readMark();
    this.known ??= ((await this.get("", KEY)) as readonly (string | null)[] | undefined) ?? [mark];
    return this.known.includes(mark);
  }

  /** Whether the folder has a mark of these records. Nobody else could have made it. */
  async haveMarked(): Promise<boolean> {
    const [mark, known] = await Promise.all([this.readMark(), this.get("", KEY)]);
    return Boolean(mark) && Array.isArray(known) && known.includes(mark);
  }

  /** Marks the folder, if something changed since. */
  private async renew(): Promise<void> {
    const { next } = this;
    this.next = null;
    if (next === null) return;
    try {
      if (!(await this.areOfFolder())) return;
      await this.options.fs.write(FOLDER_MARK_PATH, encodeText(next));
      await this.store(new Map([[KEY, [next]]]));
      this.known = [next];
    } catch (error) {
      // The next change tries again.
      console.warn("[sync] the folder could not be marked", error);
    }
  }

  private async readMark(): Promise<string | null> {
    try {
      return new TextDecoder().decode(await this.options.fs.readBounded(FOLDER_MARK_PATH, MAX_MARK_BYTES));
    } catch (error) {
      if (isMissingEntryError(error)) return null;
      // Something else lies there, far larger than a mark.
      if (isErrorNamed(error, "RangeError")) return "";
      throw error;
    }
  }

  private store(changes: ReadonlyMap<string, unknown>): Promise<void> {
    return this.options.state.write(this.options.localStateId, changes);
  }
}
