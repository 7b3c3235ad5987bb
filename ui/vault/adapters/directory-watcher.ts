/*
 * Turns changes in a browser's folder into vault events. Where the browser has an observer, its
 * records are translated one by one. Where it has none, refuses the folder or reports an error, a
 * timer lists a limited number of folders at each tick and compares them with their last
 * snapshots. The first look at a folder the watch starts with sets that snapshot and tells
 * nothing. Whoever subscribes gets one function that ends whichever way is at work.
 */
import { joinPath, normalizeVaultFilename } from "../../../shared/fs/paths";
import type { IVaultFs, IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";

export interface DirectoryWatcherOptions {
  readonly pollIntervalMs?: number;
  /** How many folders one look takes in. */
  readonly dirsPerTick?: number;
  /**
   * Asked while polling, for files and folders alike. An ignored folder is never queued, so
   * nothing below it is listed.
   */
  isIgnored?(path: string): boolean;
}

type Listener = (event: VaultWatchEvent) => void;

/** A record of the browser's own observer, which not every browser has. */
interface ChangeRecord {
  readonly type: string;
  readonly relativePathComponents: readonly string[];
  readonly relativePathMovedFrom?: readonly string[] | null;
}

interface DirectoryObserver {
  observe(handle: FileSystemDirectoryHandle, options: { readonly recursive: boolean }): Promise<void>;
  disconnect(): void;
}

type DirectoryObserverClass = new (callback: (records: readonly ChangeRecord[]) => void) => DirectoryObserver;

/**
 * A move is not here because it has two paths. A type without an entry gives no event.
 */
const EVENT_OF_RECORD: Readonly<Record<string, "created" | "modified" | "deleted">> = {
  appeared: "created",
  disappeared: "deleted",
  modified: "modified",
};

/** Hears what changes in a folder of the browser, or looks for it folder by folder. */
export class DirectoryWatcher implements IVaultWatcher {
  constructor(
    private readonly root: FileSystemDirectoryHandle,
    private readonly fs: Pick<IVaultFs, "list">,
    private readonly options: DirectoryWatcherOptions = {},
  ) {}

  subscribe(root: string, listener: Listener): () => void {
    // Looked up at each subscription and not when the module loads.
    const Observer = (globalThis as { FileSystemObserver?: DirectoryObserverClass }).FileSystemObserver;
    if (!Observer) return this.poll(root, listener);
    let stop = () => observer.disconnect();
    let isStopped = false;
    // The browser may have an observer and none for this folder, or lose it.
    const pollInstead = () => {
      // The observer may fail after the subscriber has left; a timer started then would never be
      // cleared.
      if (isStopped) return;
      stop();
      stop = this.poll(root, listener);
    };
    const observer = new Observer((records) => {
      for (const record of records) {
        const event = eventOf(record, root);
        if (event) listener(event);
        else if (record.type === "errored") return pollInstead();
        else console.debug("A change of an unknown kind in the vault's folder:", record.type);
      }
    });
    observer.observe(this.root, { recursive: true }).catch(pollInstead);
    return () => {
      isStopped = true;
      stop();
    };
  }

  private poll(root: string, listener: Listener): () => void {
    const { pollIntervalMs = 2000 } = this.options;
    const rounds = new PollingRounds(this.fs, root, listener, this.options);
    // Looks at once, so that changes count from now and not from the first interval on.
    void rounds.tick();
    const timer = setInterval(() => void rounds.tick(), pollIntervalMs);
    return () => {
      clearInterval(timer);
      rounds.stop();
    };
  }
}

/** The files of one folder, with what changes when they do, and its folders. */
interface Snapshot {
  readonly files: ReadonlyMap<string, string>;
  readonly folders: ReadonlySet<string>;
}

/**
 * Differs from having no snapshot: compared with this one, every file found is new, while a folder
 * without a snapshot is taken in silently.
 */
const NOTHING: Snapshot = { files: new Map(), folders: new Set() };

/** Looks at some folders at a time, round and round. */
class PollingRounds {
  private readonly snapshots = new Map<string, Snapshot>();
  /**
   * A set keeps the order of insertion and holds a folder once. Taking a folder out and adding it
   * again puts it at the end, which makes the rounds fair.
   */
  private readonly queue: Set<string>;
  private isStopped = false;
  private isRunning = false;

  constructor(
    private readonly fs: Pick<IVaultFs, "list">,
    private readonly root: string,
    private readonly listener: Listener,
    private readonly options: DirectoryWatcherOptions,
  ) {
    this.queue = new Set([root]);
  }

  stop(): void {
    this.isStopped = true;
    this.snapshots.clear();
  }

  async tick(): Promise<void> {
    // A look may take longer than the interval; a second one at the same time would compare with
    // the same snapshots.
    if (this.isRunning) return;
    this.isRunning = true;
    // With 40 known folders and the default of 32, the first tick leaves 8, and the next takes
    // those 8 and then 24 that had their turn.
    const folders = [...this.queue].slice(0, this.options.dirsPerTick ?? 32);
    for (const folder of folders) {
      this.queue.delete(folder);
      // A failed listing is no empty folder: nothing is compared, so no file in it is told as
      // deleted.
      const found = await this.look(folder).catch(() => null);
      if (this.isStopped) return;
      if (found) this.compare(folder, found);
      // Its parent tells whether one that can't be listed is gone. The first has none.
      if (found || folder === this.root) this.queue.add(folder);
    }
    this.isRunning = false;
  }

  private async look(folder: string): Promise<Snapshot> {
    const files = new Map<string, string>();
    const folders = new Set<string>();
    for await (const { path, kind, size, modifiedAt } of this.fs.list(folder)) {
      // The listing is cut short here, but the tick drops it before comparing.
      if (this.isStopped) break;
      if (this.options.isIgnored?.(path)) continue;
      // Size and time make up the state, so a file written with the same size still differs when
      // its time does.
      if (kind === "dir") folders.add(path);
      else files.set(path, `${size} ${modifiedAt}`);
    }
    return { files, folders };
  }

  private compare(folder: string, found: Snapshot): void {
    const before = this.snapshots.get(folder);
    this.snapshots.set(folder, found);
    for (const path of found.folders) {
      // What a new folder holds is new, too; at the beginning everything is as it was.
      if (before && !before.folders.has(path)) this.snapshots.set(path, NOTHING);
      this.queue.add(path);
    }
    // Without an earlier snapshot there is nothing to compare with; the folders found are queued
    // already.
    if (!before) return;
    for (const [path, state] of found.files) {
      const known = before.files.get(path);
      if (known !== state) this.listener({ type: known === undefined ? "created" : "modified", path });
    }
    for (const path of before.files.keys()) if (!found.files.has(path)) this.listener({ type: "deleted", path });
    // A folder that is gone can't be listed any more, so its files are told as deleted from the
    // last snapshots.
    for (const path of before.folders) if (!found.folders.has(path)) this.forget(path);
  }

  /** A folder that went away, with all it held. */
  private forget(folder: string): void {
    // A folder that was queued but never looked at has no snapshot, and nothing is told of it.
    const gone = this.snapshots.get(folder);
    this.snapshots.delete(folder);
    this.queue.delete(folder);
    for (const path of gone?.files.keys() ?? []) this.listener({ type: "deleted", path });
    for (const path of gone?.folders ?? []) this.forget(path);
  }
}

function eventOf(record: ChangeRecord, root: string): VaultWatchEvent | null {
  const pathOf = (components: readonly string[]) => joinPath(root, normalizeVaultFilename(components.join("/")));
  const path = pathOf(record.relativePathComponents);
  if (record.type === "moved") {
    return { type: "renamed", from: pathOf(record.relativePathMovedFrom ?? record.relativePathComponents), to: path };
  }
  const type = EVENT_OF_RECORD[record.type];
  // Null stands for errored records as well as unknown ones; the caller tells them apart.
  return type ? { type, path } : null;
}
