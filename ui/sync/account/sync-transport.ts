/*
 * Keeps one socket connection to the sync server alive and carries frames both ways. `connect`
 * starts a numbered attempt, and `open` takes the connection, sends the first messages, reports
 * "open" and empties the queue. A broken or silent line goes through `drop` to `scheduleRetry`,
 * whose timer calls `connect` again. Network and visibility signals shorten or stretch that wait.
 * Since almost every step awaits something, code that resumes compares its line or attempt number
 * with the current one before it touches shared state.
 */
import { SYNC_SOCKET_PATH } from "../../../shared/account/calls";
import { encodeClientFrame } from "../../../shared/account/encode-frame";
import { isPlainObject } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";
import { metrics } from "../../vault/fs/metrics";
import { WireCapacityError } from "../safety/delivery";
import {
  FIRST_RECONNECT_MS,
  HEARTBEAT_MS,
  LONGEST_RECONNECT_MS,
  LONGEST_SEND_QUEUE,
  MISSED_ANSWERS,
  OFFLINE_RETRY_MS,
  STABLE_CONNECTION_MS,
} from "./constants";
import { type ConnectivitySignal, createNetworkSignal, createVisibilitySignal } from "./signals";
import type { SocketConnection, SocketConnector } from "./socket-connector";

/**
 * "connecting" lasts until the first attempt succeeds or is given up; later attempts count as
 * "reconnecting". "closed" is final.
 */
export type TransportState = "connecting" | "open" | "reconnecting" | "closed";

/** A frame, or the bytes that `encodeClientFrame` made of one. */
export type OutgoingMessage = object | Uint8Array<ArrayBuffer>;

export interface TransportOptions {
  readonly connector: SocketConnector;
  readonly serverUrl: string;
  /** What goes first over each new line. */
  buildSubscribe(): Promise<OutgoingMessage | readonly OutgoingMessage[]>;
  onStateChange(state: TransportState): void;
  onMessage(
    message: Readonly<Record<string, unknown>>,
    context: { readonly connectionGeneration: number },
  ): void | Promise<void>;
  /** Nothing that goes wrong ends the transport. */
  onError(error: unknown): void;
  /** The server ended the line, or it broke. */
  onDrop?(reason: string): void;
  readonly access?: string;
  readonly heartbeatMs?: number;
  readonly maxReconnectMs?: number;
  readonly maxQueueSize?: number;
  readonly offlineRetryMs?: number;
  /**
   * Has no default: when left out, a hidden window retries as often as a visible one.
   */
  readonly hiddenRetryMs?: number;
  readonly stableConnectionMs?: number;
  readonly network?: ConnectivitySignal;
  readonly visibility?: ConnectivitySignal;
  readonly now?: () => number;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

/**
 * Options are spread over these, so one that is passed as `undefined` replaces its default. Leave
 * it out instead.
 */
const DEFAULTS = {
  access: "",
  heartbeatMs: HEARTBEAT_MS,
  maxReconnectMs: LONGEST_RECONNECT_MS,
  maxQueueSize: LONGEST_SEND_QUEUE,
  offlineRetryMs: OFFLINE_RETRY_MS,
  stableConnectionMs: STABLE_CONNECTION_MS,
  now: () => Date.now(),
  setTimer: (work: () => void, ms: number): unknown => setTimeout(work, ms),
  clearTimer: (timer: unknown) => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

const LABELS = { transport: "normal" };
/**
 * Malformed UTF-8 throws instead of turning into replacement characters, and `receive` hands the
 * error to `onError`.
 */
const decoder = new TextDecoder("utf-8", { fatal: true });

/**
 * The object itself is the line's identity: handlers compare it with `this.line` to learn whether
 * they are out of date.
 */
interface OpenLine {
  readonly connection: SocketConnection;
  readonly generation: number;
  /** Null until everything that goes first has left. */
  openedAt: number | null;
}

/** Starts to connect at once. */
export function createSyncTransport(options: TransportOptions): SyncTransport {
  return new SyncTransport(options);
}

/**
 * Keeps a line to the server open for as long as it lives. Each attempt has a number: whatever an older one still has
 * to tell is ignored.
 */
export class SyncTransport {
  private current: TransportState = "connecting";
  private readonly options: TransportOptions & typeof DEFAULTS;
  private readonly network: ConnectivitySignal;
  private readonly visibility: ConnectivitySignal;
  private readonly stopListening: (() => void)[] = [];
  private isOffline: boolean;
  private isSuspended = false;
  private generation = 0;
  /**
   * Set before the first messages leave, so a line here doesn't yet mean that the state is "open".
   */
  private line: OpenLine | null = null;
  private attempt: AbortController | null = null;
  private retry: unknown = null;
  private heartbeat: unknown = null;
  private unanswered = 0;
  /**
   * How many beats without an answer end a line. It outlives the line, so that a slow connection
   * keeps its extra time on the next one.
   */
  private patience = MISSED_ANSWERS;
  private nextDelay = FIRST_RECONNECT_MS;
  private queue: Uint8Array<ArrayBuffer>[] = [];

  constructor(options: TransportOptions) {
    this.options = { ...DEFAULTS, ...options };
    this.network = options.network ?? createNetworkSignal();
    this.visibility = options.visibility ?? createVisibilitySignal();
    this.isOffline = !this.network.current();
    this.stopListening.push(
      this.network.subscribe((isOnline) => this.networkChanged(isOnline)),
      this.visibility.subscribe((isVisible) => {
        if (isVisible && this.current === "reconnecting") this.connectNow();
      }),
    );
    // Whoever made it has to have it before the first state comes.
    queueMicrotask(() => this.connect());
  }

  get state(): TransportState {
    return this.current;
  }

  /** Sends a message, or keeps it for the next line. One that the server wouldn't take throws. */
  async send(message: OutgoingMessage): Promise<void> {
    const bytes = encode(message);
    const { line } = this;
    // While `open` is still emptying the queue the state is already "open", so new messages have
    // to join the end or they would overtake older ones.
    if (line && this.current === "open" && this.queue.length === 0) return this.sendOver(line, bytes);
    this.queue.push(bytes);
    // The oldest goes first: with room for two, a, b and c leave b and c.
    if (this.queue.length > this.options.maxQueueSize) this.queue.shift();
  }

  /** Lets go of the line until `resume`. */
  suspend(): void {
    if (this.current === "closed" || this.isSuspended) return;
    this.isSuspended = true;
    metrics.counter("sync.app_transport_lifecycle", { ...LABELS, state: "suspended" }).inc();
    // Counted before `abandon`, which clears the attempt.
    if (this.attempt) metrics.counter("sync.app_transport_connect_cancelled", LABELS).inc();
    this.abandon();
    this.setState("reconnecting");
  }

  resume(): void {
    if (this.current === "closed" || !this.isSuspended) return;
    this.isSuspended = false;
    metrics.counter("sync.app_transport_lifecycle", { ...LABELS, state: "resumed" }).inc();
    this.setState("reconnecting");
    this.connect();
  }

  close(): void {
    if (this.current === "closed") return;
    this.isSuspended = false;
    this.abandon();
    for (const stop of this.stopListening) stop();
    this.setState("closed");
  }

  private abandon(): void {
    // From here on the pending attempt is out of date: its failure is ignored in `connect`, and a
    // connection that still arrives is closed in `open`.
    this.generation += 1;
    this.attempt?.abort();
    this.attempt = null;
    this.cancelRetry();
    this.stopHeartbeat();
    this.line?.connection.close().catch(() => {});
    this.line = null;
  }

  private connect({ evenOffline = false } = {}): void {
    // At most one line or attempt exists at a time, so surplus calls are harmless.
    if (this.current === "closed" || this.isSuspended || this.line || this.attempt) return;
    // Only the retry timer passes `evenOffline`. The system may be wrong about the network, so it
    // is tried now and then all the same.
    if (this.isOffline && !evenOffline) {
      this.scheduleRetry();
      return;
    }
    const attempt = new AbortController();
    this.attempt = attempt;
    this.generation += 1;
    const { generation } = this;
    this.setState(this.current === "connecting" ? "connecting" : "reconnecting");
    this.open(attempt.signal, generation).catch((error: unknown) => {
      if (generation !== this.generation) return;
      this.attempt = null;
      this.options.onError(error);
      this.scheduleRetry();
    });
  }

  private async open(signal: AbortSignal, generation: number): Promise<void> {
    const { connector, serverUrl, access } = this.options;
    const connection = await connector.connect(toSyncSocketUrl(serverUrl), access, { signal });
    // No field refers to this late connection, so it would stay open if it weren't closed here.
    if (generation !== this.generation) return void connection.close().catch(() => {});
    const line: OpenLine = { connection, generation, openedAt: null };
    this.line = line;
    this.attempt = null;
    connection.onMessage((message) => void this.receive(line, message));
    connection.onClose((reason) => {
      if (this.line !== line) return;
      this.options.onDrop?.(reason);
      this.drop(line);
    });
    try {
      const first = await this.options.buildSubscribe();
      const slices = new Slices();
      // A `Uint8Array` isn't an array to `Array.isArray`, so encoded bytes count as one message.
      for (const message of Array.isArray(first) ? first : [first]) {
        // Thousands of files take several long messages.
        if (slices.due()) await slices.rest();
        // Building the messages, resting and sending all take time in which the line may have been
        // dropped or replaced.
        if (this.line !== line) return;
        // Not through `sendOver`, which swallows errors: a line whose first messages failed has to
        // be dropped.
        await connection.send(encode(message));
      }
    } catch (error) {
      if (this.line !== line) return;
      this.options.onError(error);
      return this.drop(line);
    }
    if (this.line !== line) return;
    line.openedAt = this.options.now();
    this.setState("open");
    this.startHeartbeat(line);
    // If the line goes, the rest of the queue waits for the next one. A message already taken out
    // isn't put back when its sending fails.
    while (this.line === line && this.queue.length > 0) await this.sendOver(line, this.queue.shift()!);
  }

  private async receive(line: OpenLine, text: string | Uint8Array): Promise<void> {
    if (this.line !== line) return;
    try {
      const message: unknown = JSON.parse(typeof text === "string" ? text : decoder.decode(text));
      if (!isPlainObject(message)) throw new TypeError("A message of the server is no frame.");
      if (message["type"] !== "pong") {
        // Awaited so that a rejection of the handler reaches `onError` too. The line stays open
        // after a bad message, and later messages don't wait for this one.
        await this.options.onMessage(message, { connectionGeneration: line.generation });
      }
    } catch (error) {
      this.options.onError(error);
    }
  }

  private async sendOver(line: OpenLine, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    try {
      await line.connection.send(bytes);
    } catch (error) {
      if (this.line === line) this.options.onError(error);
    }
  }

  private drop(line: OpenLine): void {
    if (this.line !== line) return;
    const { now, stableConnectionMs } = this.options;
    this.stopHeartbeat();
    // Must come before `scheduleRetry`, which reads the delay. A line that never finished its
    // first messages has no `openedAt` and leaves the delay growing.
    if (line.openedAt !== null && now() - line.openedAt >= stableConnectionMs) this.nextDelay = FIRST_RECONNECT_MS;
    // Cleared before closing, so that the close handler finds another line and doesn't report or
    // schedule a second time.
    this.line = null;
    line.connection.close().catch(() => {});
    this.scheduleRetry();
  }

  private scheduleRetry(): void {
    if (this.current === "closed" || this.isSuspended || this.retry !== null) return;
    this.setState("reconnecting");
    this.retry = this.options.setTimer(() => {
      // Cleared first, or a failure of this attempt could schedule no further one.
      this.retry = null;
      this.connect({ evenOffline: true });
    }, this.retryDelay());
  }

  /**
   * Changes `nextDelay` as well, so call it once per scheduled retry. Offline and hidden waits
   * leave the delay as it is.
   */
  private retryDelay(): number {
    const { offlineRetryMs, hiddenRetryMs, maxReconnectMs } = this.options;
    if (this.isOffline) return offlineRetryMs;
    if (hiddenRetryMs !== undefined && !this.visibility.current()) return Math.max(hiddenRetryMs, maxReconnectMs);
    // Starting from 1000 with a limit of 5000, the waits are 1000, 2000, 4000, 5000 and 5000.
    const delay = Math.min(this.nextDelay, maxReconnectMs);
    this.nextDelay = delay * 2;
    return delay;
  }

  private connectNow(): void {
    // A timer left in `retry` would keep `scheduleRetry` from setting a new one with the right
    // delay.
    this.cancelRetry();
    this.connect();
  }

  private cancelRetry(): void {
    if (this.retry !== null) this.options.clearTimer(this.retry);
    this.retry = null;
  }

  private networkChanged(isOnline: boolean): void {
    // Ignores a signal that repeats what is known, so it neither resets the delay nor counts
    // twice.
    if (this.current === "closed" || this.isOffline === !isOnline) return;
    this.isOffline = !isOnline;
    metrics.counter("sync.network_signal", { ...LABELS, state: isOnline ? "online" : "offline" }).inc();
    if (isOnline) {
      this.nextDelay = FIRST_RECONNECT_MS;
      this.connectNow();
    } else if (this.retry !== null) {
      // Going offline leaves an open line alone, but a waiting retry is set anew with the offline
      // delay.
      this.cancelRetry();
      this.scheduleRetry();
    }
  }

  private startHeartbeat(line: OpenLine): void {
    const { connection } = line;
    this.unanswered = 0;
    connection.onPong?.(() => {
      if (this.line !== line) return;
      // Only an answer to a counted ping takes the extra patience back; a pong that comes unasked
      // doesn't.
      if (this.unanswered > 0) this.patience = MISSED_ANSWERS;
      this.unanswered = 0;
    });
    const beat = () => {
      // The next beat is set before anything can return, so beats go on while the window is
      // hidden. `drop` clears it again.
      this.heartbeat = this.options.setTimer(beat, this.options.heartbeatMs);
      if (!connection.ping || !connection.onPong || !this.visibility.current()) return;
      this.unanswered += 1;
      // With a patience of 2, the first beat pings and the second, if still unanswered, gives the
      // line up. The next line then has 4: three pings, and the end at the fourth beat.
      if (this.unanswered < this.patience) return connection.ping();
      // A long message may have kept the answer back on a slow line. It gets more time on the next one.
      this.patience *= 2;
      this.options.onDrop?.("no answer");
      this.drop(line);
    };
    this.heartbeat = this.options.setTimer(beat, this.options.heartbeatMs);
  }

  private stopHeartbeat(): void {
    if (this.heartbeat !== null) this.options.clearTimer(this.heartbeat);
    this.heartbeat = null;
  }

  private setState(state: TransportState): void {
    if (this.current === state) return;
    // Set before the callback, so that a listener that reads `state` sees the new one.
    this.current = state;
    this.options.onStateChange(state);
  }
}

function encode(message: OutgoingMessage): Uint8Array<ArrayBuffer> {
  // Bytes pass unchecked, since they are taken to be encoded already.
  if (message instanceof Uint8Array) return message as Uint8Array<ArrayBuffer>;
  const encoded = encodeClientFrame(message);
  if (!encoded.ok) throw new WireCapacityError(encoded.reason);
  return encoded.bytes;
}

/** Where the socket of a server is. */
export function toSyncSocketUrl(serverUrl: string): string {
  const url = new URL(serverUrl);
  // Replaces just the beginning, so "https:" becomes "wss:" and "ws:" stays as it is.
  const protocol = url.protocol.replace(/^http/, "ws");
  if (protocol !== "ws:" && protocol !== "wss:") {
    throw new Error(`Unsupported sync server URL scheme: ${url.protocol}`);
  }
  // `/api/` becomes `/api` and then `/api/sync`, without a double slash.
  const path = url.pathname.replace(/\/+$/, "");
  const socketPath = path.endsWith(SYNC_SOCKET_PATH) ? path : path + SYNC_SOCKET_PATH;
  // `host` includes a port but no user name or password, so those in the address are left behind.
  return `${protocol}//${url.host}${socketPath}${url.search}${url.hash}`;
}
