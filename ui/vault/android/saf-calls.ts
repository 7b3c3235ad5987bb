/*
 * Runs native calls under a shared limit, measures how long they wait and run, and turns failures
 * into news about the storage's health. A call waits for a permit, runs, is counted and gives the
 * permit back, whether it worked or not. A failure other than a missing document either marks the
 * permission as lost or starts a probe. The probe goes through the same permits, flagged so that
 * its own failure starts no further one.
 */
import type { StorageAvailability } from "../../../shared/fs/types";
import { metrics } from "../fs/metrics";
import { StorageHealth } from "../fs/storage-health";
import { IO_PRIORITY_DEFAULT, IoPrioritySemaphore } from "./io-priority";
import { isSafNotFound, messageText, nullIfUnimplemented, type SafPlugin } from "./saf-plugin";

const STATE_FOLDER = ".quimbel/state";
export const HEALTH_SENTINEL_PATH = `${STATE_FOLDER}/storage-health`;
const PERMITS = 2;
/** Android tells of a change some time after it was made. */
const OWN_ACTIVITY_MS = 2000;

export interface SafCallOptions {
  /** What the call is counted as. */
  readonly metric: string;
  readonly priority?: number;
  /** Set for calls that find out about the storage's health themselves. */
  readonly isHealthCheck?: boolean;
}

/** The one way to the native side of a granted folder: few calls at once, counted, and each failure looked into. */
export class SafCalls {
  readonly health: StorageHealth;
  private readonly semaphore = new IoPrioritySemaphore(PERMITS);
  private inFlight = 0;
  private lastEndedAt = 0;

  constructor(
    readonly plugin: SafPlugin,
    readonly treeUri: string,
  ) {
    this.health = new StorageHealth(() => this.askHealth());
  }

  /**
   * The call must not use run() itself, as it would hold its permit while it waits for another.
   * Two such calls at once would wait forever, and so would a single background call with a
   * background one inside.
   */
  async run<T>(call: () => Promise<T>, options: SafCallOptions): Promise<T> {
    const { metric, priority = IO_PRIORITY_DEFAULT, isHealthCheck = false } = options;
    const askedAt = performance.now();
    const release = await this.semaphore.acquire(priority);
    const startedAt = performance.now();
    countWait(startedAt - askedAt, priority);
    this.countActive();
    try {
      return await call();
    } catch (error) {
      if (!isHealthCheck) this.noteFailure(error);
      throw error;
    } finally {
      metrics.counter(`fs.saf_${metric}_calls`).inc();
      metrics.counter(`fs.saf_${metric}_ms_total`).inc(Math.max(0, Math.round(performance.now() - startedAt)));
      // This part runs after a failure too; otherwise the permit would be lost to later calls.
      this.inFlight -= 1;
      this.lastEndedAt = Date.now();
      release();
    }
  }

  /** Whether a change that names no file may well be the application's own. */
  isRecentlyActive(): boolean {
    // True when the last call ended 1500 ms ago, false at 2000 ms. Calls that still wait for a
    // permit don't count.
    return this.inFlight > 0 || Date.now() - this.lastEndedAt < OWN_ACTIVITY_MS;
  }

  async initializeHealth(): Promise<StorageAvailability> {
    const { plugin, treeUri, health } = this;
    if (!plugin.ensureHealthSentinel) return health.current;
    try {
      const folder = { treeUri, path: STATE_FOLDER };
      // The folder comes first because the sentinel lies in it.
      await this.run(() => plugin.ensureDirs(folder), { metric: "ensure_dirs", isHealthCheck: true });
      const sentinel = { treeUri, path: HEALTH_SENTINEL_PATH };
      const create = () => nullIfUnimplemented(plugin.ensureHealthSentinel?.(sentinel));
      await this.run(create, { metric: "health_sentinel", isHealthCheck: true });
    } catch (error) {
      // Because of `isHealthCheck`, run() has left this failure alone. A probe started here isn't
      // waited for, so the state returned next may be the one from before.
      this.noteFailure(error);
      return health.current;
    }
    return health.probe();
  }

  private async askHealth(): Promise<StorageAvailability> {
    const { plugin, treeUri, health } = this;
    if (!plugin.probeTreeHealth) return health.current;
    try {
      const ask = () => nullIfUnimplemented(plugin.probeTreeHealth?.({ treeUri, path: HEALTH_SENTINEL_PATH }));
      const kind = (await this.run(ask, { metric: "health_probe", isHealthCheck: true }))?.state ?? "available";
      if (kind === "available") return { kind };
      // Keeps the first moment while the trouble lasts: unavailable since 1000 and asked again at
      // 5000, it stays 1000, even if the kind has changed.
      return { kind, since: health.current.kind === "available" ? Date.now() : health.current.since };
    } catch (error) {
      return { kind: isPermissionFailure(error) ? "permission-lost" : "temporarily-unavailable", since: Date.now() };
    }
  }

  private noteFailure(error: unknown): void {
    // A missing document tells something about one path, not about the storage.
    if (isSafNotFound(error)) return;
    if (isPermissionFailure(error)) this.health.set({ kind: "permission-lost", since: Date.now() });
    else void this.health.probe();
  }

  private countActive(): void {
    this.inFlight += 1;
    const most = metrics.gauge("fs.saf_active_max");
    if (this.inFlight > most.get()) most.set(this.inFlight);
    if (this.inFlight === PERMITS) metrics.counter("fs.saf_two_active_observed").inc();
    if (this.inFlight > PERMITS) metrics.counter("fs.saf_permit_limit_violations").inc();
  }
}

function countWait(milliseconds: number, priority: number): void {
  // A call that got its permit at once comes here too, with a fraction of a millisecond that is no
  // wait.
  if (milliseconds < 1) return;
  const rounded = Math.round(milliseconds);
  const urgency =
    priority < IO_PRIORITY_DEFAULT ? "background" : priority > IO_PRIORITY_DEFAULT ? "foreground" : "default";
  metrics.counter("fs.saf_queue_wait_ms").inc(rounded);
  metrics.counter("fs.saf_queue_waits").inc();
  metrics.counter(`fs.saf_queue_wait_${urgency}_ms`).inc(rounded);
  metrics.counter(`fs.saf_queue_wait_${urgency}_calls`).inc();
}

function isPermissionFailure(error: unknown): boolean {
  return /permission|security/.test(messageText(error));
}
