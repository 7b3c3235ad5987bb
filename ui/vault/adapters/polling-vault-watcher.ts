/*
 * Finds changes by walking the vault at intervals and comparing each file's size and time with
 * what was last told. The first successful look only sets the baseline and tells nothing. Later
 * looks report deletions at once, while new and changed files go straight to the listener or, if a
 * rest time is set, wait on a timer of their own until they stop changing. Stopping clears the
 * timers and makes a look still under way drop its result.
 */
import type { IVaultFs, IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import { isSynced } from "../../records/sync/path-kinds";
import { recordStorageDiagnostic } from "./storage-diagnostics";

export interface PollingVaultWatcherOptions {
  readonly intervalMs?: number;
  isIgnored?(path: string): boolean;
  /** Holds an event back until the file has rested. */
  readonly stability?: { readonly stabilityThresholdMs?: number; readonly pollIntervalMs?: number };
}

const DEFAULT_INTERVAL_MS = 30_000;
/** Each look walks through the whole vault. */
const SHORTEST_INTERVAL_MS = 5000;
const IOS_INTERVAL_MS = 10_000;
const SAMPLE = 5;

type Listener = (event: VaultWatchEvent) => void;

/** For storages that tell of no changes: looks at all files now and then. */
export class PollingVaultWatcher implements IVaultWatcher {
  constructor(
    private readonly fs: Pick<IVaultFs, "walk" | "stat">,
    private readonly options: PollingVaultWatcherOptions = {},
  ) {}

  subscribe(root: string, listener: Listener): () => void {
    const polling = new Polling(this.fs, this.options, root, listener);
    // Shorter intervals are raised to the minimum: 1000 becomes 5000, while a missing value gives
    // 30000.
    const interval = Math.max(SHORTEST_INTERVAL_MS, this.options.intervalMs ?? DEFAULT_INTERVAL_MS);
    void polling.tick();
    const timer = setInterval(() => void polling.tick(), interval);
    return () => {
      clearInterval(timer);
      polling.stop();
    };
  }
}

/**
 * Sets no stability, so a change is told by the first look that sees it.
 */
export class IosDocumentsWatcher extends PollingVaultWatcher {
  constructor(fs: Pick<IVaultFs, "walk" | "stat">) {
    super(fs, { intervalMs: IOS_INTERVAL_MS });
  }
}

/**
 * Replaced as a whole and not altered, so that checkRest can tell by identity whether its entry is
 * still current.
 */
interface Pending {
  readonly state: string;
  readonly detectedAt: number;
  readonly timer: ReturnType<typeof setTimeout>;
}

class Polling {
  /** What each file was like when it was last told of. Null until all were seen once. */
  private known: Map<string, string> | null = null;
  private readonly pending = new Map<string, Pending>();
  private readonly restMs: number;
  private readonly checkMs: number;
  private isStopped = false;
  private isLooking = false;

  constructor(
    private readonly fs: Pick<IVaultFs, "walk" | "stat">,
    private readonly options: PollingVaultWatcherOptions,
    private readonly root: string,
    private readonly listener: Listener,
  ) {
    this.restMs = options.stability?.stabilityThresholdMs ?? 0;
    // Without its own interval, a check comes after the full rest time. The minimum of 1 keeps the
    // delay above zero.
    this.checkMs = Math.max(1, options.stability?.pollIntervalMs ?? this.restMs);
  }

  stop(): void {
    this.isStopped = true;
    for (const { timer } of this.pending.values()) clearTimeout(timer);
    this.pending.clear();
  }

  async tick(): Promise<void> {
    // A look at a large vault may take longer than the time between two.
    if (this.isLooking) return;
    this.isLooking = true;
    // A failed look gives null and is skipped, since an empty result would make every known file
    // seem deleted.
    const found = await this.look().catch(() => null);
    this.isLooking = false;
    if (found && !this.isStopped) this.compare(found);
  }

  private async look(): Promise<Map<string, string>> {
    const found = new Map<string, string>();
    for await (const { path, kind, ...stat } of this.fs.walk(this.root)) {
      // The map is incomplete then, but tick drops it because the watcher has stopped.
      if (this.isStopped) break;
      if (kind === "file" && isSynced(path) && !this.options.isIgnored?.(path)) found.set(path, stateOf(stat));
    }
    return found;
  }

  private compare(found: Map<string, string>): void {
    const { known } = this;
    if (!known) {
      this.known = found;
      recordStorageDiagnostic("polling-first-tick", { size: found.size });
      return;
    }
    // Both lists are taken before the loops below change the known files. This one serves only the
    // diagnostics, as deliver decides for itself what is new.
    const created = [...found.keys()].filter((path) => !known.has(path));
    const deleted = [...known.keys()].filter((path) => !found.has(path));
    for (const [path, state] of found) {
      // A file that is back in its last told state before it has rested causes no event.
      if (known.get(path) === state) this.forgetPending(path);
      else this.report(path, state);
    }
    for (const path of deleted) {
      // Otherwise the waiting timer would still check a file already told of as deleted.
      this.forgetPending(path);
      known.delete(path);
      this.listener({ type: "deleted", path });
    }
    recordStorageDiagnostic("polling-tick", {
      prevSize: known.size,
      nextSize: found.size,
      createdCount: created.length,
      deletedCount: deleted.length,
      createdSample: created.slice(0, SAMPLE),
      deletedSample: deleted.slice(0, SAMPLE),
    });
  }

  private report(path: string, state: string): void {
    if (this.restMs > 0) this.waitForRest(path, state);
    else this.deliver(path, state);
  }

  private deliver(path: string, state: string): void {
    // A file that is new and changes again while waiting isn't known yet, so it is told of once,
    // as created.
    const type = this.known?.has(path) ? "modified" : "created";
    this.known?.set(path, state);
    this.listener({ type, path });
  }

  private waitForRest(path: string, state: string): void {
    const now = performance.now();
    const before = this.pending.get(path);
    // The rest time starts anew only if the state differs. A look that finds the same state again
    // resets the timer but keeps the start, so looking doesn't put off the event.
    const detectedAt = before?.state === state ? before.detectedAt : now;
    clearTimeout(before?.timer);
    // With a rest of 500 and checks every 100, a fresh change waits 500 ms. One seen 450 ms ago
    // has 50 left but waits 100.
    const delay = Math.max(this.checkMs, this.restMs - (now - detectedAt));
    const timer = setTimeout(() => void this.checkRest(path), delay);
    this.pending.set(path, { state, detectedAt, timer });
  }

  private async checkRest(path: string): Promise<void> {
    // Kept to compare after the await, by which time a look may have replaced the entry or stop
    // cleared it.
    const waiting = this.pending.get(path);
    const stat = await this.fs.stat(path).catch(() => null);
    // A look may have come in between.
    if (!waiting || this.pending.get(path) !== waiting) return;
    // Nothing is told here, and the known state stays as it was. The next successful look reports
    // the deletion of a known file, or the change if only this check failed.
    if (stat?.kind !== "file") {
      this.pending.delete(path);
      return;
    }
    const state = stateOf(stat);
    if (state === waiting.state && performance.now() - waiting.detectedAt >= this.restMs) {
      this.pending.delete(path);
      this.deliver(path, state);
    } else this.waitForRest(path, state);
  }

  private forgetPending(path: string): void {
    clearTimeout(this.pending.get(path)?.timer);
    this.pending.delete(path);
  }
}

function stateOf({ size, modifiedAt }: { readonly size: number; readonly modifiedAt: number }): string {
  // Size 12 and time 1700 give "12 1700". Content isn't read, so a change shows only through one
  // of these two.
  return `${size} ${modifiedAt}`;
}
