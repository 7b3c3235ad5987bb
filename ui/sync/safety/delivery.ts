import { EndpointDeliveryWindow } from "./delivery-window";

/** An entry of an outbox, as far as its delivery goes. */
export interface DeliveryEntry {
  /** Each version of an entry has a new one. */
  readonly clientSeq: number;
  readonly attempts: number;
  readonly nextAttemptAt: number;
}

/** A message that could never be sent, however often it is tried. */
export class WireCapacityError extends Error {
  override readonly name = "WireCapacityError";
  constructor(readonly code: string) {
    super(`The server takes no such message: ${code}.`);
  }
}

/** What an answer makes of an entry. "keep": it is stored as it should be. */
export type SettleOutcome = "remove" | "retry" | "conflict" | "keep";

export interface EndpointDeliveryOptions<E extends DeliveryEntry> {
  readonly maxInFlight: number;
  readonly maxInFlightBytes: number;
  readonly sendTimeoutMs: number;
  readonly ackTimeoutMs: number;
  /** The waiting time after so many failed attempts. */
  retryDelay(attempts: number): number;
  now(): number;
  /** In the order in which they are to be tried. */
  entries(): Iterable<E>;
  get(id: string): E | undefined;
  id(entry: E): string;
  put(entry: E): Promise<void>;
  remove(entry: E): Promise<void>;
  blocked(entry: E): boolean;
  /** The entry as one that isn't sent any more because of this error; null when it may be tried again. */
  block(entry: E, error: unknown): E | null;
  /** The places on the server that the entry changes. */
  addresses(entry: E): readonly string[];
  eligible?(entry: E): boolean;
  /** The message with its size; null when the entry isn't to be sent now. */
  prepare(entry: E): Promise<{ readonly bytes: Uint8Array; readonly entry: E } | null>;
  /** Resolves once the message was handed over. */
  send(message: Uint8Array, entry: E): Promise<void>;
  /** The version to store when an answer asks for another try. */
  rebase?(entry: E): E;
  changed?(): void;
  ackTimedOut?(): void;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

/** While something is under way, others wait this long at least: answers come in bursts. */
const SHORTEST_WAIT_MS = 50;
/** So many bytes even a slow line takes in a second. */
const SLOW_LINE_BYTES = 16 * 1024;
/** Counts as so many failed attempts. */
const FAILURES_OF_STORAGE = 4;

/**
 * Sends the entries of an outbox over one line. Those whose answer doesn't come, or whose line breaks, stay and are
 * sent again. What concerns an older version of an entry changes nothing.
 */
export class EndpointDelivery<E extends DeliveryEntry> {
  private readonly window: EndpointDeliveryWindow;
  private readonly ackTimers = new Map<string, unknown>();
  private readonly settling = new Set<string>();
  /** How long messages are for which there was no room, by their entries' versions. Packing them takes a while. */
  private readonly refused = new Map<number, number>();
  private connected = false;
  /** Grows with each lost line. */
  private generation = 0;
  private changes: Promise<unknown> = Promise.resolve();
  private draining: Promise<void> | null = null;
  private retryTimer: unknown = null;

  constructor(private readonly options: EndpointDeliveryOptions<E>) {
    this.window = new EndpointDeliveryWindow(options.maxInFlight, options.maxInFlightBytes);
  }

  get inFlight(): number {
    return this.window.count;
  }

  /** Whether the entry is under way, or its answer is being looked at. */
  has(id: string): boolean {
    return this.window.token(id) !== undefined || this.settling.has(id);
  }

  setConnected(connected: boolean): void {
    this.connected = connected;
    if (connected) {
      this.start();
      return;
    }
    this.generation += 1;
    // It may hang on the old line for a while.
    this.draining = null;
    this.clearRetry();
    for (const id of [...this.ackTimers.keys()]) this.release(id);
    this.window.clear();
    this.options.changed?.();
  }

  /** Sends what is due. Calls during a pass share it. Answers are taken in meanwhile, however slow the line is. */
  drain(): Promise<void> {
    if (this.draining) return this.draining;
    const pass = this.drainOnce().finally(() => {
      if (this.draining !== pass) return;
      this.draining = null;
      // Whoever called after the last entry was looked at was given this pass, too.
      this.schedule();
    });
    this.draining = pass;
    return pass;
  }

  /**
   * Takes in an answer. `decide` runs while the entry isn't sent again, and may have removed it already. False when
   * there is no such entry any more, or its answer is being looked at. `onFailure` says what becomes of the entry when
   * `decide` fails, which the caller hears of too.
   */
  async settle(
    id: string,
    matches: (entry: E) => boolean,
    decide: (entry: E) => Promise<SettleOutcome>,
    onFailure: "retry" | "block" = "retry",
  ): Promise<boolean> {
    const entry = await this.mutate(async () => {
      const stored = this.options.get(id);
      if (!stored || !matches(stored) || this.settling.has(id)) return null;
      this.settling.add(id);
      this.release(id);
      return stored;
    });
    if (!entry) return false;
    try {
      const outcome = await decide(entry);
      await this.mutate(async () => {
        const current = this.current(entry);
        if (current) await this.finish(current, outcome);
      });
    } catch (error) {
      await this.mutate(async () => {
        const current = this.current(entry);
        const blocked = current && onFailure === "block" ? this.options.block(current, error) : null;
        if (blocked) await this.options.put(blocked);
        else if (current) await this.retry(current);
      });
      throw error;
    } finally {
      this.settling.delete(id);
      this.options.changed?.();
      this.schedule();
    }
    return true;
  }

  /** Takes an entry out of the window, as when it is replaced or given up. */
  release(id: string): void {
    this.window.finish(id);
    this.clearTimer(this.ackTimers.get(id));
    this.ackTimers.delete(id);
  }

  private async finish(entry: E, outcome: SettleOutcome): Promise<void> {
    const { rebase } = this.options;
    if (outcome === "keep") return;
    if (outcome === "remove") return this.options.remove(entry);
    if (outcome === "retry") return this.retry(rebase ? rebase(entry) : entry);
    const blocked = this.options.block(entry, new Error("conflict"));
    if (!blocked) throw new Error("EndpointDelivery: conflict requires a durable block policy");
    await this.options.put(blocked);
  }

  private async drainOnce(): Promise<void> {
    const { generation } = this;
    const canGoOn = () => this.connected && this.generation === generation;
    for (const entry of this.options.entries()) {
      if (!canGoOn() || this.window.isFull) break;
      if (entry.nextAttemptAt > this.options.now() || !this.isEligible(entry)) continue;
      const isRoomLeft = this.mayFit(entry) && (await this.sendEntry(entry, canGoOn));
      if (!isRoomLeft) break;
    }
  }

  /** False when the window has no room for the message now. */
  private async sendEntry(entry: E, canGoOn: () => boolean): Promise<boolean> {
    const { options } = this;
    const id = options.id(entry);
    try {
      const prepared = await options.prepare(entry);
      if (!prepared || !this.current(entry)) return true;
      if (!canGoOn()) return false;
      const { bytes } = prepared;
      if (bytes.length > options.maxInFlightBytes) throw new WireCapacityError("wire-capacity-exceeded");
      const { clientSeq } = entry;
      if (!this.window.start(id, clientSeq, options.addresses(prepared.entry), bytes.length)) {
        this.refused.set(clientSeq, bytes.length);
        return false;
      }
      this.refused.delete(clientSeq);
      options.changed?.();
      await this.withinTime(options.send(bytes, prepared.entry));
      if (canGoOn() && this.window.token(id) === clientSeq) this.awaitAnswer(prepared.entry);
    } catch (error) {
      // A lost line is no failed attempt.
      if (!canGoOn()) return false;
      await this.mutate(async () => {
        const current = this.current(entry);
        // The answer may have come although the line never said that it took the message.
        if (!current || this.settling.has(id)) return;
        this.release(id);
        const blocked = options.block(current, error);
        if (!blocked) return this.retry(current);
        await options.put(blocked);
        options.changed?.();
      });
    }
    return true;
  }

  private withinTime(sending: Promise<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      const late = () => reject(new Error("EndpointDelivery: send timed out"));
      const timer = this.setTimer(late, this.options.sendTimeoutMs);
      sending.then(resolve, reject).finally(() => this.clearTimer(timer));
    });
  }

  private awaitAnswer(entry: E): void {
    const id = this.options.id(entry);
    this.clearTimer(this.ackTimers.get(id));
    const onTimeout = () => {
      this.ackTimers.delete(id);
      const giveUp = this.mutate(async () => {
        const current = this.current(entry);
        if (this.window.token(id) !== entry.clientSeq || !current) return;
        this.options.ackTimedOut?.();
        this.release(id);
        await this.retry(current);
      });
      giveUp.catch(() => {}).finally(() => this.schedule());
    };
    // Whatever is under way has to arrive first. Sent once more, it would only make the way longer.
    const wayMs = (1000 * this.window.bytes) / SLOW_LINE_BYTES;
    this.ackTimers.set(id, this.setTimer(onTimeout, this.options.ackTimeoutMs + wayMs));
  }

  private async retry(entry: E): Promise<void> {
    const attempts = entry.attempts + 1;
    const nextAttemptAt = this.options.now() + this.options.retryDelay(attempts);
    await this.options.put({ ...entry, attempts, nextAttemptAt });
    this.options.changed?.();
  }

  /** Wakes for the next entry that is due. */
  schedule(): void {
    this.clearRetry();
    if (!this.connected || this.window.isFull) return;
    let next = Number.POSITIVE_INFINITY;
    for (const entry of this.options.entries()) {
      if (entry.nextAttemptAt < next && this.isEligible(entry)) next = entry.nextAttemptAt;
      // Most often one of the first is due, and there may be very many.
      if (next <= this.options.now()) break;
    }
    if (next === Number.POSITIVE_INFINITY) return;
    const shortest = this.window.count > 0 ? SHORTEST_WAIT_MS : 0;
    this.wakeIn(Math.max(shortest, next - this.options.now()));
  }

  private start(): void {
    // This device's own storage refuses to note what was tried. It gets a while to recover.
    this.drain().catch(() => this.wakeIn(this.options.retryDelay(FAILURES_OF_STORAGE)));
  }

  private wakeIn(ms: number): void {
    this.clearRetry();
    this.retryTimer = this.setTimer(() => {
      this.retryTimer = null;
      if (this.connected) this.start();
    }, ms);
  }

  private mayFit({ clientSeq }: E): boolean {
    return this.window.bytes + (this.refused.get(clientSeq) ?? 0) <= this.options.maxInFlightBytes;
  }

  private isEligible(entry: E): boolean {
    const { options } = this;
    return (
      !options.blocked(entry) &&
      !this.has(options.id(entry)) &&
      !options.addresses(entry).some((address) => this.window.hasAddress(address)) &&
      (options.eligible?.(entry) ?? true)
    );
  }

  /** The stored entry, if it still is the version that was at work. */
  private current(entry: E): E | null {
    const stored = this.options.get(this.options.id(entry));
    return stored?.clientSeq === entry.clientSeq ? stored : null;
  }

  /** Changes of the delivery's state run one after the other. */
  private mutate<T>(work: () => Promise<T>): Promise<T> {
    const result = this.changes.then(work, work);
    this.changes = result.catch(() => {});
    return result;
  }

  private clearRetry(): void {
    this.clearTimer(this.retryTimer);
    this.retryTimer = null;
  }

  private setTimer(work: () => void, ms: number): unknown {
    return (this.options.setTimer ?? setTimeout)(work, ms);
  }

  private clearTimer(timer: unknown): void {
    if (timer == null) return;
    if (this.options.clearTimer) this.options.clearTimer(timer);
    else clearTimeout(timer as ReturnType<typeof setTimeout>);
  }
}
