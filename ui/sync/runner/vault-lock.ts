/*
 * Decides, from one small record file, whether this window is the owner or an observer of a
 * folder, and keeps that answer current. Starting, stopping, claiming, resuming and looking all
 * pass through one queue, so they never overlap within a window; only the suspension for an outage
 * cuts in at once. Each look reads the file, judges the record, perhaps rewrites it, and then sets
 * the state and plans the next look. Watcher events bring looks forward, while the timer alone
 * makes an owner renew and an error recover.
 */
import { isDiskFullError, isErrorNamed } from "../../../shared/fs/errors";
import type { IVaultFs, IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import { WriteQueues } from "../../../shared/write-queues";
import { ifStill, untilReplaced, writeOver } from "../../vault/data-layer/writing/replacing";
import { classifyIoError, metrics } from "../../vault/fs/metrics";
import {
  encodeVaultLock,
  MAX_LOCK_BYTES,
  parseVaultLock,
  VAULT_LOCK_PATH,
  type VaultLockRecord,
} from "./vault-lock-record";

/**
 * An owner's acquiredAt is the record's heldSince and survives renewals. An error isn't final:
 * while the manager runs, a timer or the end of the outage leads out of it.
 */
export type VaultLockState =
  | { readonly kind: "idle" }
  | { readonly kind: "owner"; readonly ownerId: string; readonly acquiredAt: number; readonly renewedAt: number }
  | { readonly kind: "observer"; readonly ownerId: string; readonly ownerLabel: string; readonly renewedAt: number }
  | { readonly kind: "error"; readonly error: string };

/** Tells whether other windows of this profile are still there. */
export interface OwnerLiveness {
  /**
   * Written into the record as ownerScopeId. Only an owner with the same scope is probed.
   */
  readonly scopeId: string;
  announce(runnerId: string): () => void;
  /**
   * Only "dead" frees the lock early. "unknown" and a rejected promise both leave it with its
   * owner until its time is over.
   */
  probe(runnerId: string): Promise<"unknown" | "dead">;
}

export interface VaultLockOptions {
  readonly fs: Pick<IVaultFs, "readBounded" | "write" | "writeNew">;
  readonly watcher: Pick<IVaultWatcher, "subscribe">;
  readonly vaultRoot: string;
  readonly runnerId: string;
  readonly runnerSessionId?: string;
  readonly runnerLabel: string;
  readonly ownerLiveness?: OwnerLiveness | null;
  /**
   * Asked anew whenever the times are needed, so a window that comes to the front is more
   * impatient from its next look on.
   */
  isForeground?(): boolean;
  readonly heartbeatMs?: number;
  readonly observerPollMs?: number;
  readonly staleAfterMs?: number;
  readonly foregroundHeartbeatMs?: number;
  readonly foregroundStaleAfterMs?: number;
  /**
   * These three are called as plain functions, without the options object as `this`.
   */
  readonly setTimeoutImpl?: (callback: () => void, ms: number) => unknown;
  readonly clearTimeoutImpl?: (timer: unknown) => void;
  readonly nowImpl?: () => number;
}

const HEARTBEAT_MS = 20_000;
const FOREGROUND_HEARTBEAT_MS = 10_000;
const OBSERVER_POLL_MS = 5000;
/**
 * Six heartbeats long, so a few missed renewals don't cost an owner the lock.
 */
const STALE_AFTER_MS = 120_000;
const MAX_RETRIES = 3;
/**
 * Multiplied by the number of the retry: waits of 2, 4 and 6 seconds. After a heartbeat at 20
 * seconds, the last retry comes 32 seconds after the last renewal.
 */
const RETRY_MS = 2000;
const FIRST_RECOVERY_MS = 2000;
const MAX_RECOVERY_MS = 60_000;

const LOCK_ERROR = "Nobody can tell which window may change this vault. Quimbel keeps trying.";
const FULL_ERROR = "The disk with this vault is full. Make room, and sync goes on by itself.";
const STORAGE_ERROR = "The vault’s folder can’t be reached.";
/** Stands for whoever is writing a record that can't be read yet. */
const UNKNOWN_OWNER = { ownerId: "unknown", ownerLabel: "another window" };

/**
 * The bytes are kept so that a later write can depend on the file still being what was judged.
 * "unavailable" leaves open whether there is a file at all.
 */
type Reading =
  | { readonly kind: "absent" | "unavailable" }
  | { readonly kind: "malformed"; readonly bytes: Uint8Array }
  | { readonly kind: "valid"; readonly bytes: Uint8Array; readonly record: VaultLockRecord };

export function createVaultLockManager(options: VaultLockOptions): VaultLockManager {
  return new VaultLockManager(options);
}

/**
 * Settles which of several windows, maybe on several computers, syncs a folder. A small file in the folder names the
 * owner, who renews it; all others watch it, and take it over once the owner is gone or somebody wants it.
 */
export class VaultLockManager {
  private current: VaultLockState = { kind: "idle" };
  private readonly listeners = new Set<(state: VaultLockState) => void>();
  /**
   * All work uses the same key, "", and so waits in a single line.
   */
  private readonly queue = new WriteQueues();
  private isRunning = false;
  /** The storage is out of reach. */
  private isSuspended = false;
  private timer: unknown = null;
  private retries = 0;
  private recoveryDelay = FIRST_RECOVERY_MS;
  /**
   * When the record was first found unreadable. A readable or absent file clears it; a failed read
   * leaves it as it is.
   */
  private malformedSince: number | null = null;
  /**
   * What stop() has to undo: the announcement and the subscription to the watcher.
   */
  private endings: (() => void)[] = [];

  constructor(private readonly options: VaultLockOptions) {}

  state(): VaultLockState {
    return this.current;
  }

  onStateChange(listener: (state: VaultLockState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  start(): Promise<VaultLockState> {
    return this.inOrder(async () => {
      if (this.current.kind !== "idle") return;
      const { ownerLiveness, runnerId } = this.options;
      // Has to come before settling, because schedule() sets no timer for a manager that isn't
      // running.
      this.isRunning = true;
      this.resetFailures();
      // Announced before the record can name this window, so that others who probe the new owner
      // can find it. Watching also begins before the first read: a change during it queues a look
      // instead of being missed.
      const leave = ownerLiveness?.announce(runnerId);
      if (leave) this.endings.push(leave);
      this.watch();
      await this.settle(() => this.acquire());
    });
  }

  /** Lets go, so that others needn't wait until the lock looks forgotten. */
  stop(): Promise<void> {
    return this.queue.run("", async () => {
      this.isRunning = false;
      this.cancelTimer();
      for (const end of this.endings.splice(0)) end();
      const { current } = this;
      if (current.kind === "owner") {
        // With renewedAt 0 the record is older than any patience, so others take it at their next
        // look. If this write fails, they have to wait until the last renewal is too old.
        const record = this.record(current.acquiredAt, 0);
        await this.replaceOwn(record).catch((error: unknown) => {
          console.debug("[sync] the vault could not be let go", error);
        });
      }
      if (current.kind !== "idle") this.set({ kind: "idle" });
    });
  }

  /** Takes the vault over from whoever has it. */
  claim(): Promise<VaultLockState> {
    return this.inOrder(async () => {
      if (!this.isRunning) return this.set({ kind: "error", error: "Lock manager stopped" });
      this.resetFailures();
      // Marked as a claim so that an observer whose claim fails gets an error state rather than
      // quietly going on polling.
      await this.settle(() => this.acquire(true), true);
    });
  }

  /** Looks at the file now. */
  refresh(): Promise<VaultLockState> {
    return this.inOrder(() => this.look());
  }

  /** At once: whatever waits does nothing any more. */
  suspendForStorageOutage(): void {
    // Runs outside the queue, so a step may be under way. Such a step finds the flag after its
    // await and drops its result; the flag is cleared only by queued work, which comes after that
    // step.
    this.isSuspended = true;
    this.cancelTimer();
    // An observer keeps its state, as it wasn't allowed to sync anyway.
    if (this.current.kind === "owner") this.set({ kind: "error", error: STORAGE_ERROR });
  }

  /** The storage is back. Another computer may have taken the vault over meanwhile, and keeps it. */
  resumeAfterStorageOutage(): Promise<VaultLockState> {
    return this.inOrder(async () => {
      if (!this.isRunning || !this.isSuspended) return;
      this.resetFailures();
      await this.settle(() => this.acquire());
    });
  }

  private inOrder(work: () => void | Promise<void>): Promise<VaultLockState> {
    return this.queue.run("", async () => {
      await work();
      return this.current;
    });
  }

  private watch(): void {
    const { watcher, vaultRoot } = this.options;
    const isLock = (event: VaultWatchEvent) =>
      (event.type === "renamed" ? [event.from, event.to] : [event.path]).includes(VAULT_LOCK_PATH);
    try {
      this.endings.push(watcher.subscribe(vaultRoot, (event) => void (isLock(event) && this.refresh())));
    } catch (error) {
      console.warn("[sync] the vault's lock isn't watched, only looked at now and then", error);
    }
  }

  /** What a change of the file, or of the time, means for this window. */
  private async look(isHeartbeat = false): Promise<void> {
    if (!this.isRunning || this.isSuspended) return;
    // Read once, so an owner that turns observer in this look isn't looked at a second time as an
    // observer.
    const { kind } = this.current;
    if (kind === "owner") await this.settle(() => this.lookAsOwner(isHeartbeat));
    if (kind === "observer") await this.settle(() => this.lookAsObserver());
    // Only the timer retries after an error. Watcher events would otherwise get round the growing
    // pauses.
    if (kind === "error" && isHeartbeat) await this.recover();
  }

  /** Enters the state that `step` gives, null for the same one, and plans the next look. */
  private async settle(step: () => Promise<VaultLockState | null>, isClaim = false): Promise<void> {
    this.cancelTimer();
    try {
      const next = await step();
      // The storage went away meanwhile.
      if (this.isSuspended) return;
      this.retries = 0;
      if (next) this.set(next);
      this.schedule(this.current.kind === "owner" ? this.cadence.heartbeat : this.pollMs);
    } catch (error) {
      if (this.isSuspended) return;
      this.failed(error, isClaim);
    }
  }

  private failed(error: unknown, isClaim: boolean): void {
    const { current } = this;
    metrics.counter("sync.lock_heartbeat_failed", { reason: classifyIoError(error) }).inc();
    console.warn("[sync] the vault's lock could not be looked at", this.retries + 1, error);
    // Retrying quietly is allowed only in the first half of the time after which others may take
    // over, so ownership is given up well before that. With 120 seconds, the limit is 60.
    const isFresh = current.kind === "owner" && this.now() - current.renewedAt < this.cadence.stale / 2;
    if (isFresh && this.retries < MAX_RETRIES) {
      this.retries += 1;
      this.schedule(RETRY_MS * this.retries);
    } else if (current.kind === "observer" && !isClaim) {
      // An observer loses nothing by a failed look and just waits for the next poll.
      this.schedule(this.pollMs);
    } else {
      this.set({ kind: "error", error: isDiskFullError(error) ? FULL_ERROR : LOCK_ERROR });
      this.scheduleRecovery();
    }
  }

  private async recover(): Promise<void> {
    try {
      const next = await this.acquire();
      if (this.isSuspended) return;
      metrics.counter("sync.lock_recovered_after_error").inc();
      this.resetFailures();
      this.set(next);
      this.schedule(next.kind === "owner" ? this.cadence.heartbeat : this.pollMs);
    } catch (error) {
      metrics.counter("sync.lock_recovery_failed").inc();
      console.warn("[sync] the vault's lock is still out of reach", error);
      this.scheduleRecovery();
    }
  }

  /** Takes the lock unless somebody has it, or anyway. */
  private acquire(isForced = false): Promise<VaultLockState> {
    // The file is read inside the callback, so each run of it judges the current content and not
    // an earlier one.
    return untilReplaced(VAULT_LOCK_PATH, async () => {
      const read = await this.read();
      if (!isForced) {
        // An unclear file may belong to a live owner, so this window observes an unnamed one for
        // now. A claim skips both checks and writes even over a record it can't read.
        if (this.isUnclear(read)) {
          return { kind: "observer", ...UNKNOWN_OWNER, renewedAt: this.malformedSince ?? this.now() };
        }
        if (read.kind === "valid" && (await this.isHeldByOther(read.record))) return observerOf(read.record);
      }
      const now = this.now();
      const isOwn = read.kind === "valid" && read.record.ownerId === this.options.runnerId;
      // A record of this same runner continues its hold: one held since 1,000,000 and recovered at
      // 1,176,000 still says 1,000,000. Anybody else's starts a new one.
      const record = this.record(isOwn ? read.record.heldSince : now, now);
      // Depends on nothing that was read. The former owner learns of it when it next looks at the
      // file.
      if (isForced) await this.options.fs.write(VAULT_LOCK_PATH, encodeVaultLock(record));
      else await this.replace(read, record);
      metrics.counter(isForced ? "sync.lock_claimed_forced" : "sync.lock_acquired").inc();
      return ownerOf(record);
    });
  }

  /** Null while nothing has changed. */
  private async lookAsOwner(renews: boolean): Promise<VaultLockState | null> {
    return untilReplaced(VAULT_LOCK_PATH, async () => {
      const read = await this.read();
      if (this.isUnclear(read)) {
        // Thrown so that failed() counts it: an owner that can't renew must not believe in its
        // lock for ever. A look without renewal can let it pass.
        if (renews) throw new Error("The vault's lock can't be read.");
        return null;
      }
      if (read.kind === "valid" && read.record.ownerId === this.options.runnerId) {
        // A renewal is itself a change the watcher may report. Writing again in answer to it would
        // make an endless loop.
        if (!renews) return null;
        const record = this.record(read.record.heldSince, this.now());
        await this.replace(read, record);
        return ownerOf(record);
      }
      metrics.counter("sync.lock_lost_to_other").inc();
      // Another's record is accepted here without asking its age; the next poll does that. Without
      // a usable record the lock is simply taken again.
      return read.kind === "valid" ? observerOf(read.record) : this.acquire();
    });
  }

  private async lookAsObserver(): Promise<VaultLockState | null> {
    const read = await this.read();
    if (this.isUnclear(read)) return null;
    if (read.kind !== "valid" || !(await this.isHeldByOther(read.record))) return this.acquire();
    const { current } = this;
    const next = observerOf(read.record);
    // Keeps listeners from being called at every poll. A newer renewedAt does count as a change.
    const isSame =
      current.kind === "observer" &&
      current.ownerId === next.ownerId &&
      current.ownerLabel === next.ownerLabel &&
      current.renewedAt === next.renewedAt;
    return isSame ? null : next;
  }

  private async read(): Promise<Reading> {
    let bytes: Uint8Array;
    try {
      bytes = await this.options.fs.readBounded(VAULT_LOCK_PATH, MAX_LOCK_BYTES);
    } catch (error) {
      // Only a file that surely isn't there may be created afresh. Any other failure leaves the
      // question open.
      const isAbsent = isErrorNamed(error, "NotFoundError");
      if (isAbsent) this.malformedSince = null;
      else metrics.counter("sync.lock_unavailable").inc();
      return { kind: isAbsent ? "absent" : "unavailable" };
    }
    const record = parseVaultLock(bytes);
    if (!record) {
      this.malformedSince ??= this.now();
      metrics.counter("sync.lock_unreadable").inc();
      return { kind: "malformed", bytes };
    }
    this.malformedSince = null;
    return { kind: "valid", bytes, record };
  }

  /** Somebody may be writing it, or the disk fails: nothing is to be concluded. */
  private isUnclear({ kind }: Reading): boolean {
    // Once the record has been broken for the whole stale time, it counts as abandoned and may be
    // replaced.
    if (kind === "malformed") return this.now() - (this.malformedSince ?? 0) < this.cadence.stale;
    return kind === "unavailable";
  }

  private async isHeldByOther({ ownerId, ownerSessionId, ownerScopeId, renewedAt }: VaultLockRecord): Promise<boolean> {
    const { runnerId, runnerSessionId, ownerLiveness } = this.options;
    // Compares the owner's clock with this one. An owner whose clock is 30 seconds ahead is taken
    // over after 150 seconds instead of 120.
    if (ownerId === runnerId || this.now() - renewedAt >= this.cadence.stale) return false;
    // The same session under another runner id is this window before its reload, so there is
    // nobody to wait for.
    if (runnerSessionId !== undefined && ownerSessionId === runnerSessionId) return false;
    if (!ownerLiveness || ownerScopeId !== ownerLiveness.scopeId) return true;
    return (await ownerLiveness.probe(ownerId).catch(() => "unknown")) !== "dead";
  }

  private async replace(read: Reading, record: VaultLockRecord): Promise<void> {
    // Only an absent file comes here without bytes, because callers turn an unavailable one away
    // first.
    const condition = "bytes" in read ? await ifStill(read.bytes) : {};
    await writeOver(this.options.fs, VAULT_LOCK_PATH, encodeVaultLock(record), condition);
  }

  private async replaceOwn(record: VaultLockRecord): Promise<void> {
    const read = await this.read();
    // Another window may have taken over unnoticed, and its record must not be marked as let go.
    if (read.kind === "valid" && read.record.ownerId === record.ownerId) await this.replace(read, record);
  }

  private record(heldSince: number, renewedAt: number): VaultLockRecord {
    const { runnerId, runnerSessionId, runnerLabel, ownerLiveness } = this.options;
    return {
      ownerId: runnerId,
      ...(runnerSessionId !== undefined && { ownerSessionId: runnerSessionId }),
      ...(ownerLiveness && { ownerScopeId: ownerLiveness.scopeId }),
      ownerLabel: runnerLabel,
      heldSince,
      renewedAt,
    };
  }

  private get pollMs(): number {
    return this.options.observerPollMs ?? OBSERVER_POLL_MS;
  }

  /** Who is looked at answers sooner. */
  private get cadence(): { readonly heartbeat: number; readonly stale: number } {
    const { options, pollMs } = this;
    const heartbeat = options.heartbeatMs ?? HEARTBEAT_MS;
    const stale = options.staleAfterMs ?? STALE_AFTER_MS;
    if (!options.isForeground?.()) return { heartbeat, stale };
    // With the default times the heartbeat becomes 10 seconds and the patience 40: the larger of
    // 20 + 3 × 5 and 4 × 10, at most 120. A background owner renewing every 20 seconds stays
    // within that.
    const sooner = options.foregroundHeartbeatMs ?? Math.min(heartbeat, FOREGROUND_HEARTBEAT_MS);
    // Never so soon that an owner in the background looks gone.
    const patience = Math.min(stale, Math.max(heartbeat + 3 * pollMs, 4 * sooner));
    return { heartbeat: sooner, stale: options.foregroundStaleAfterMs ?? patience };
  }

  private now(): number {
    return (this.options.nowImpl ?? Date.now)();
  }

  private schedule(ms: number): void {
    this.cancelTimer();
    // Work that ends after a stop must not start the timer again.
    if (!this.isRunning) return;
    const { setTimeoutImpl = setTimeout } = this.options;
    this.timer = setTimeoutImpl(() => {
      this.timer = null;
      void this.inOrder(() => this.look(true));
    }, ms);
  }

  private scheduleRecovery(): void {
    this.schedule(this.recoveryDelay);
    // The pauses grow from 2 over 4, 8, 16 and 32 to 60 seconds and stay there until
    // resetFailures().
    this.recoveryDelay = Math.min(2 * this.recoveryDelay, MAX_RECOVERY_MS);
  }

  private cancelTimer(): void {
    const { clearTimeoutImpl = (timer: unknown) => clearTimeout(timer as ReturnType<typeof setTimeout>) } =
      this.options;
    if (this.timer !== null) clearTimeoutImpl(this.timer);
    this.timer = null;
  }

  private resetFailures(): void {
    this.isSuspended = false;
    this.retries = 0;
    this.recoveryDelay = FIRST_RECOVERY_MS;
    this.malformedSince = null;
  }

  private set(next: VaultLockState): void {
    // Set before anyone is told, so a listener that asks state() gets the new one. A listener that
    // throws doesn't keep the others from hearing it.
    this.current = next;
    for (const listener of [...this.listeners]) {
      try {
        listener(next);
      } catch (error) {
        console.warn("[sync] a listener to the vault's lock failed", error);
      }
    }
  }
}

function ownerOf({ ownerId, heldSince, renewedAt }: VaultLockRecord): VaultLockState {
  return { kind: "owner", ownerId, acquiredAt: heldSince, renewedAt };
}

/**
 * The narrower type lets lookAsObserver() compare the fields without first checking the kind.
 */
function observerOf({ ownerId, ownerLabel, renewedAt }: VaultLockRecord) {
  return { kind: "observer", ownerId, ownerLabel, renewedAt } as const;
}
