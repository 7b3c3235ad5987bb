import { VaultStorageUnavailableError } from "../../../shared/fs/errors";
import type { IVaultFs, IVaultWatcher, VaultFsStat, VaultWatchEvent } from "../../../shared/fs/types";
import type { ManagedRoot, WorkspacePolicy } from "../data-layer/workspace/workspace-context";
import { createIndexChangeBatch } from "./change-batch";
import { ChangeQueue } from "./change-queue";
import type { IndexChangeBatch } from "./changes";
import { ExpectedChanges, type ExpectedPathChange } from "./expected-changes";
import { canonicalPath, isNotePath, isRootEventPath } from "./path-rules";
import type { ObservedChange, VaultIndex } from "./ports";
import { classifyObservedPath, SharedFoldersGuard } from "./shared-folders-guard";
import type { WorkspaceIssueStatus } from "./workspace-issues";

export interface WorkspaceWatcherOptions {
  readonly fs: IVaultFs;
  readonly watcher: IVaultWatcher;
  readonly index: VaultIndex;
  /** The folder to watch; empty for the whole storage. */
  readonly vaultRoot?: string;
  /** Programs save in several steps; what comes within this time is taken in as one. */
  readonly debounceMs?: number;
  /** Between two looks at the whole vault. */
  readonly rootEventCooldownMs?: number;
  /** False where going through the vault costs too much: then only watched files are looked at. */
  readonly allowRootCatchUpScan?: boolean;
  /** Only a policy of a shared workspace makes a difference. */
  getWorkspacePolicy?(): WorkspacePolicy;
  /** Whether a Markdown file in a shared folder counts among the shared notes. */
  admitsSharedMarkdownPath?(path: string): boolean;
  onWorkspaceStatus?(status: WorkspaceIssueStatus): void;
  onManagedRootSuspended?(root: ManagedRoot): void;
  onRenamed?(from: string, to: string): void;
  onMarkdownCreated?(path: string): void;
  readonly now?: () => number;
}

export interface WorkspaceWatcher {
  start(options?: { readonly signal?: AbortSignal; readonly scanManagedRoots?: boolean }): Promise<void>;
  /** Forgets what it has not taken in yet: the next start begins with a look at the whole vault. */
  stop(): void;
  /** What is shared has changed. */
  refreshWorkspace(options?: { readonly scanManagedRoots?: boolean }): Promise<void>;
  /** Sync is changing a file, so the event that reports it is no news. */
  markExpectedPathChange(path: string, change: ExpectedPathChange): void;
}

/** With so many changes at once, one look at the whole vault costs less. */
const OVERFLOW = 2_000;
/** Other programs may hold a file back while they write it. */
const RETRY_MS = 2_000;
const MAX_TRIES = 5;

/** Keeps the index in line with the vault's files while the application runs. */
export function createWorkspaceWatcher(options: WorkspaceWatcherOptions): WorkspaceWatcher {
  return new Watcher(options);
}

class Watcher implements WorkspaceWatcher {
  private readonly guard: SharedFoldersGuard;
  private readonly expected: ExpectedChanges;
  private readonly now: () => number;
  private unsubscribe: (() => void) | null = null;
  private timer: ReturnType<typeof setTimeout> | null = null;
  private readonly queue = new ChangeQueue();
  private readonly tries = new Map<string, number>();
  /** Something changed, but nobody can say what: the whole vault has to be looked at. */
  private owesScan = false;
  private isScanning = false;
  private nextScanAt = 0;
  private failures = 0;

  constructor(private readonly options: WorkspaceWatcherOptions) {
    // Somebody may set the system's clock back.
    this.now = options.now ?? (() => performance.now());
    this.guard = new SharedFoldersGuard(options);
    this.expected = new ExpectedChanges(this.now);
  }

  async start({ signal, scanManagedRoots }: { signal?: AbortSignal; scanManagedRoots?: boolean } = {}): Promise<void> {
    signal?.throwIfAborted();
    const { watcher, vaultRoot = "" } = this.options;
    if (!this.unsubscribe) {
      this.unsubscribe = watcher.subscribe(vaultRoot, (event) => this.enqueue(event));
      console.debug("started watching", vaultRoot);
    }
    const policy = this.sharedPolicy();
    if (!policy) return;
    const roots = await this.guard.evaluateManagedRoots(policy, signal);
    if (scanManagedRoots) await this.catchUpManagedRoots(roots);
    signal?.throwIfAborted();
  }

  stop(): void {
    if (!this.unsubscribe) return;
    this.unsubscribe();
    this.unsubscribe = null;
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    this.queue.take();
    this.tries.clear();
    this.expected.clear();
    this.owesScan = false;
    console.debug("stopped watching");
  }

  async refreshWorkspace({ scanManagedRoots }: { scanManagedRoots?: boolean } = {}): Promise<void> {
    const policy = this.sharedPolicy();
    const roots = await this.guard.refresh(policy);
    if (policy && scanManagedRoots) await this.catchUpManagedRoots(roots);
  }

  markExpectedPathChange(path: string, change: ExpectedPathChange): void {
    this.expected.add(canonicalPath(path), change);
  }

  private sharedPolicy(): WorkspacePolicy | null {
    const policy = this.options.getWorkspacePolicy?.();
    return policy?.kind === "shared-workspace" ? policy : null;
  }

  private enqueue(event: VaultWatchEvent): void {
    if (isRootEventPath(event.type === "renamed" ? event.to : event.path, this.options.vaultRoot)) this.owesScan = true;
    else this.queue.add(event);
    if (this.owesScan || this.queue.size > 0) this.flushIn(this.options.debounceMs ?? 250);
  }

  private flushIn(delay: number): void {
    if (!this.unsubscribe) return;
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = null;
      void this.flush();
    }, delay);
  }

  private async flush(): Promise<void> {
    const queue = this.queue.take();
    if (queue.size >= OVERFLOW) {
      queue.clear();
      this.owesScan = true;
    }
    const batch = createIndexChangeBatch();
    const scans = this.beginScan();
    try {
      await this.requireStorage();
      await this.apply(queue, batch);
      if (scans) await this.scan(batch);
      this.failures = 0;
    } catch (error) {
      this.owesScan = true;
      this.failures += 1;
      console.warn("Changes of the vault's files could not be taken in. The whole vault will be looked at:", error);
    }
    // Also after a failure: what was taken in until then is in the index.
    this.options.index.commitIndexChanges(batch);
    if (scans) {
      this.isScanning = false;
      this.nextScanAt = this.now() + this.pause();
    }
    if (this.owesScan && !this.isScanning && this.timer === null) this.flushIn(this.pause());
  }

  /** One look at a time, and not without a pause. What is owed meanwhile is done once, after it. */
  private beginScan(): boolean {
    if (!this.owesScan || this.isScanning) return false;
    const wait = this.nextScanAt - this.now();
    if (wait > 0) {
      this.flushIn(wait);
      return false;
    }
    this.owesScan = false;
    this.isScanning = true;
    return true;
  }

  /** Longer after each failure in a row: a drive may be gone for hours. */
  private pause(): number {
    return (this.options.rootEventCooldownMs ?? 2_000) * 2 ** Math.min(this.failures, 5);
  }

  private async scan(batch: IndexChangeBatch): Promise<void> {
    const { fs, index, allowRootCatchUpScan = true } = this.options;
    const policy = this.sharedPolicy();
    if (policy) {
      const roots = await this.guard.evaluateManagedRoots(policy);
      if (allowRootCatchUpScan) await this.scanManagedRoots(roots, batch);
      else await this.detectFileChanges(batch);
    } else if (allowRootCatchUpScan) {
      console.debug("scoped revalidate via catchUpScan");
      await index.catchUpScan(fs, batch);
    } else {
      console.debug("bounded root revalidate without catchUpScan");
      await this.detectFileChanges(batch);
    }
  }

  private async apply(queue: ReadonlyMap<string, ObservedChange>, batch: IndexChangeBatch): Promise<void> {
    const { fs, index } = this.options;
    const news = await this.withoutEchoes(queue);
    const policy = this.sharedPolicy();
    const { changes, rootsChanged } = policy ? this.guard.admit(policy, news) : { changes: news, rootsChanged: false };
    const refused = policy ? [...changes.keys()].filter((path) => !this.admits(path)) : [];
    for (const path of refused) {
      changes.delete(path);
      await index.reindexVaultPath(fs, path, "deleted", batch, { confirmedMissing: true });
    }
    if (changes.size > 0) this.tryAgain(changes, await index.reindexObservedChanges(fs, changes, batch));
    if (policy && rootsChanged) await this.scanManagedRoots(await this.guard.evaluateManagedRoots(policy), batch);
    for (const [path, change] of changes) {
      if (typeof change === "object") this.options.onRenamed?.(change.renamed.from, path);
      else if (change === "created" && isNotePath(path)) this.options.onMarkdownCreated?.(path);
    }
  }

  private admits(path: string): boolean {
    return !isNotePath(path) || (this.options.admitsSharedMarkdownPath?.(path) ?? true);
  }

  private async withoutEchoes(queue: ReadonlyMap<string, ObservedChange>): Promise<Map<string, ObservedChange>> {
    const news = new Map(queue);
    const expected = this.expected.among(queue.keys());
    if (expected.length === 0) return news;
    // Without an answer nothing counts as an echo: a look too many does no harm.
    const stats: Map<string, VaultFsStat> | null = await this.options.fs.statMany(expected).catch(() => null);
    for (const path of expected) if (stats && this.expected.matches(path, stats.get(path) ?? null)) news.delete(path);
    return news;
  }

  /** Files that could not be read come back into the queue, a few times. */
  private tryAgain(changes: ReadonlyMap<string, ObservedChange>, unreadable: readonly string[]): void {
    const failed = new Set(unreadable);
    for (const path of changes.keys()) if (!failed.has(path)) this.tries.delete(path);
    const again = unreadable.filter((path) => (this.tries.get(path) ?? 0) < MAX_TRIES);
    for (const path of again) {
      this.tries.set(path, (this.tries.get(path) ?? 0) + 1);
      this.queue.addAgain(path);
    }
    if (again.length > 0 && this.timer === null) this.flushIn(RETRY_MS);
  }

  private async catchUpManagedRoots(roots: readonly string[]): Promise<void> {
    const batch = createIndexChangeBatch();
    try {
      await this.scanManagedRoots(roots, batch);
    } finally {
      this.options.index.commitIndexChanges(batch);
    }
  }

  private async scanManagedRoots(roots: readonly string[], batch: IndexChangeBatch): Promise<void> {
    const { fs, index } = this.options;
    await index.managedCatchUpScan(fs, batch, roots, (path) => this.admits(path));
    await this.detectFileChanges(batch);
  }

  private detectFileChanges(batch: IndexChangeBatch): Promise<void> {
    const { fs, index } = this.options;
    return index.detectFileFamilyChanges(fs, batch, batch.paths.keys(), (path) => this.isIndexedPath(path));
  }

  private isIndexedPath(path: string): boolean {
    const policy = this.sharedPolicy();
    if (!policy) return true;
    const { kind, root } = classifyObservedPath(policy, path);
    return kind === "local-state" || (kind === "managed-content" && root?.state !== "suspended");
  }

  private async requireStorage(): Promise<void> {
    const { fs } = this.options;
    const availability = fs.probeStorageAvailability ? await fs.probeStorageAvailability() : fs.storageAvailability?.();
    if (availability && availability.kind !== "available") throw new VaultStorageUnavailableError(availability);
  }
}
