/*
 * Keeps a vault's event notes in step with a server feed for as long as a run lasts, and publishes
 * a status on the way. A run is one `AbortController`; the network, visibility, a timer and the
 * feed stream are tied to it, and each can ask for a `refresh`. That lets one `pull` work at a
 * time, which repeats feed passes until no further one is wanted. Batches from the passes and from
 * authority lookups share one queue on their way to the vault. Stopping aborts requests but waits
 * for batches that are already queued.
 */
import { isCalendarEventKey } from "../../../shared/calendar/identity";
import {
  type CalendarReconcileOperation,
  calendarAuthorityOperation,
  toCalendarReplicaError,
} from "../../../shared/calendar/operations";
import { untilAborted } from "../../../shared/until-aborted";
import { WriteQueues } from "../../../shared/write-queues";
import type { CalendarReconcileResult } from "../../vault/data-layer/operations/calendar-events";
import { AUTHORITY_BATCH, FALLBACK_PASS_MS, LONGEST_RETRY_MS } from "./constants";
import { CalendarFeedFailure, type CalendarReplicaPorts, type CalendarReplicaStatus } from "./contracts";
import { FeedPasses } from "./feed-passes";
import { followFeedStream } from "./feed-stream";
import { retryDelay } from "./pause";
import { ReplicaStore } from "./replica-store";

const AT_REST: CalendarReplicaStatus = {
  phase: "stopped",
  checkpoint: 0,
  highWaterVersion: 0,
  lastSuccessAt: null,
  nextRetryAt: null,
  error: null,
  leftAlone: [],
};

/** Mirrors the calendar feed of one of the account's vaults in the event notes of this folder. */
export class CalendarReplica {
  private current = AT_REST;
  /** From a start to the next stop. */
  private run: AbortController | null = null;
  /**
   * Set by `refresh` and cleared right before a pass begins, so a wish that comes during a pass
   * outlives it and leads to another one.
   */
  private isWanted = false;
  private pulling: Promise<void> | null = null;
  private listening: Promise<void> = Promise.resolve();
  /**
   * Failed passes in a row. The retry delay is worked out from it, and a pass that succeeds takes
   * it back to 0.
   */
  private failures = 0;
  /** How far the vault had followed the feed before that was forgotten. */
  private followedTo: number | null = null;
  private retry: ReturnType<typeof setTimeout> | undefined;
  /** The vault takes one batch at a time, whoever it is from. */
  private readonly batches = new WriteQueues();
  private readonly store: ReplicaStore;

  constructor(private readonly ports: CalendarReplicaPorts) {
    const { state, localStateId, serverVaultId } = ports;
    if (!localStateId || !serverVaultId) {
      throw new TypeError("Calendar replica requires local and server vault identities.");
    }
    this.store = new ReplicaStore(state, localStateId, serverVaultId, (code) => {
      console.warn("calendar replica state rejected", code);
      const message = "Calendar replica state was invalid and will be rebuilt safely.";
      this.tell({ error: { code, message, retryable: true } });
    });
  }

  status(): CalendarReplicaStatus {
    return this.current;
  }

  start(): void {
    if (this.run) return;
    const run = new AbortController();
    const { signal } = run;
    const { network, foreground } = this.ports;
    this.run = run;
    this.tell({ phase: "starting", error: null, nextRetryAt: null });
    const fallback = setInterval(() => this.refresh(), FALLBACK_PASS_MS);
    const leaving = [
      network.subscribe((isOnline) => (isOnline ? this.refresh() : this.tell({ phase: "offline" }))),
      foreground.subscribe((isVisible) => isVisible && this.refresh()),
      () => clearInterval(fallback),
    ];
    // `abort()` runs this synchronously, so the timer and the subscriptions are gone before `stop`
    // begins to wait.
    signal.addEventListener("abort", () => {
      for (const leave of leaving) leave();
    });
    this.listening = followFeedStream(this.ports, signal, {
      onHighWater: (version) => this.hear(version),
      onPolicy: (version) => this.ports.onPolicyChange?.(version),
      // A pass finds out whether anything is missing, says so, and tries again until it isn't.
      onBroken: () => this.current.phase === "idle" && this.refresh(),
    });
    this.refresh();
  }

  /** Resolves once nothing of the replica runs any more. */
  async stop(): Promise<void> {
    this.run?.abort();
    this.run = null;
    this.isWanted = false;
    clearTimeout(this.retry);
    // Stopping goes on even if one of these rejects. An authority lookup belongs to neither, so a
    // batch it has queued is waited for through `batches`.
    await Promise.allSettled([this.pulling, this.listening]);
    await this.batches.settled();
    this.tell({ phase: "stopped", nextRetryAt: null });
  }

  /** Forgets what this device knows of the feed. The next start reads it from its beginning; notes stay. */
  async resetLocalCache(): Promise<void> {
    await this.stop();
    // Must be read before `clearAll` wipes it. A second reset in a row finds no active state and
    // keeps the earlier number: 40 stays 40. The next full read may not set its checkpoint above
    // it.
    this.followedTo = (await this.store.readActive())?.checkpoint ?? this.followedTo;
    await this.store.clearAll();
    this.failures = 0;
    this.tell({ ...AT_REST, lastSuccessAt: this.current.lastSuccessAt });
  }

  /** Looks for news. Any number of wishes while it looks make it look once more. */
  refresh(): void {
    const { run } = this;
    if (!run) return;
    this.isWanted = true;
    if (this.pulling) return;
    this.pulling = this.pull(run.signal).finally(() => {
      // Emptied first, or the `refresh` below would return at its guard. A wish that came while
      // the last pass was failing is still set here and gets a new pull without waiting for the
      // retry.
      this.pulling = null;
      if (this.isWanted && this.run === run) this.refresh();
    });
  }

  /** Asks the server what it holds of some events, and has the vault say so. False when the replica doesn't run. */
  async reconcileCurrentAuthorities(eventKeys: readonly string[]): Promise<boolean> {
    const { run } = this;
    if (!run || eventKeys.length === 0) return false;
    const isUsable = eventKeys.every(isCalendarEventKey) && new Set(eventKeys).size === eventKeys.length;
    if (!isUsable || eventKeys.length > AUTHORITY_BATCH) {
      throw new TypeError("Calendar authority lookup keys are invalid.");
    }
    const { client, session, serverVaultId } = this.ports;
    const { authorities, highWaterVersion } = await untilAborted(
      session.withSession((token) => client.getCalendarAuthorities(token, serverVaultId, eventKeys, run.signal)),
      run.signal,
    );
    // Answers are matched by position, so the reply needs the same keys in the same order. This is
    // also why duplicate keys are refused above.
    if (authorities.length !== eventKeys.length || authorities.some(({ eventKey }, i) => eventKey !== eventKeys[i])) {
      throw new CalendarFeedFailure("calendar-authority-invalid", "Calendar authority response was invalid.");
    }
    const operations = authorities.map(({ eventKey, change }) =>
      calendarAuthorityOperation(eventKey, change, highWaterVersion),
    );
    await this.apply(operations, "calendar-authority-reconcile-not-durable");
    // The lookup covers only the events asked for and leaves the checkpoint alone. With a
    // checkpoint of 40 and a reply at 43, a normal pass still has to fetch the rest.
    this.hear(highWaterVersion);
    return true;
  }

  /** Whether the feed has something that the vault lacks. */
  private hear(highWaterVersion: number): boolean {
    // The known maximum only rises here, but the answer depends on the checkpoint. With 12 known
    // and a checkpoint of 10, hearing 11 changes no status and still asks for a pass.
    if (highWaterVersion > this.current.highWaterVersion) this.tell({ highWaterVersion });
    if (highWaterVersion <= this.current.checkpoint) return false;
    this.refresh();
    return true;
  }

  private async pull(signal: AbortSignal): Promise<void> {
    const passes = new FeedPasses(
      {
        ...this.ports,
        store: this.store,
        followedTo: this.followedTo,
        apply: (operations) => this.apply(operations, "calendar-reconcile-not-durable"),
        tell: (change) => this.tell(change),
      },
      signal,
    );
    while (this.isWanted && !signal.aborted) {
      this.isWanted = false;
      // No retry is planned here: the network subscription calls `refresh` once the device is
      // online again.
      if (!this.ports.network.current()) return this.tell({ phase: "offline" });
      try {
        const hasMore = await passes.run();
        if (signal.aborted) return;
        // `||=` keeps a wish that arrived during the pass; a plain assignment would lose it
        // whenever the pass reports nothing more.
        this.isWanted ||= hasMore;
      } catch (error) {
        if (!signal.aborted) this.fail(error);
        return;
      }
      this.failures = 0;
      clearTimeout(this.retry);
      const lastSuccessAt = new Date(this.ports.now()).toISOString();
      // Between two passes there is still something to do.
      this.tell({ ...(!this.isWanted && { phase: "idle" }), lastSuccessAt, nextRetryAt: null, error: null });
    }
  }

  private fail(failure: unknown): void {
    const { network, now, random } = this.ports;
    const error = toCalendarReplicaError(failure);
    this.failures += 1;
    console.warn("calendar replica pass failed", error.code, this.failures);
    const delay = retryDelay(this.failures, LONGEST_RETRY_MS, random);
    // Without a retry time no timer is set below either. A later signal, such as the fallback
    // interval, can still start a pass.
    const nextRetryAt = error.retryable ? new Date(now() + delay).toISOString() : null;
    this.tell({ phase: network.current() ? "error" : "offline", nextRetryAt, error });
    clearTimeout(this.retry);
    if (error.retryable) this.retry = setTimeout(() => this.refresh(), delay);
  }

  private async apply(
    operations: readonly CalendarReconcileOperation[],
    code: "calendar-reconcile-not-durable" | "calendar-authority-reconcile-not-durable",
  ): Promise<void> {
    const result = await this.batches.run("vault", () => this.ports.reconcile(operations));
    // Noted before the check, so that conflicts show in the status even if the batch is then
    // refused.
    this.noteLeftAlone(result);
    if (!result.checkpointSafe || result.results.length !== operations.length) {
      throw new CalendarFeedFailure(code, "Calendar reconciliation was not durable.");
    }
  }

  private noteLeftAlone({ results }: CalendarReconcileResult): void {
    // Starts from what is known, because a batch speaks only for its own notes. Any outcome but a
    // conflict takes a note off the list.
    const leftAlone = new Set(this.current.leftAlone);
    for (const { noteId, outcome } of results) {
      if (outcome === "conflict") leftAlone.add(noteId);
      else leftAlone.delete(noteId);
    }
    // Equal size plus every old id still present means equal sets, and then listeners aren't told
    // again.
    const isSame =
      leftAlone.size === this.current.leftAlone.length && this.current.leftAlone.every((id) => leftAlone.has(id));
    if (!isSame) this.tell({ leftAlone: [...leftAlone] });
  }

  private tell(change: Partial<CalendarReplicaStatus>): void {
    this.current = { ...this.current, ...change };
    this.ports.onStatus?.(this.current);
  }
}
