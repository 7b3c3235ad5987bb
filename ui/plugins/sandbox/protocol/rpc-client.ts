/*
 * Carries requests and streams over one MessagePort, from the handshake to the close. A request
 * waits for the handshake, gets an id and stays in `pending` until an answer, a time limit, an
 * abort or the close ends it; its id then moves to `settled`, where late answers are still
 * recognized. A subscription is a request whose answer names a stream, and the events of that
 * stream go to its listener and are acknowledged one by one. Whatever arrives passes through
 * readHostMessage first, and a breach of the rules closes the whole client, which rejects all that
 * is pending.
 */
import type { Disposable } from "../../../records/plugin-api/method-types";
import { isStreamMethod, methodOf, type PluginMethodName } from "../../../records/plugin-api/methods";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { checkMessageAllocation } from "./message-guard";
import {
  REQUEST_ID_ATTEMPTS,
  SANDBOX_PROTOCOL_LIMITS,
  type SandboxErrorRecord,
  type SandboxEvent,
  type SandboxHandshake,
  type SandboxResponse,
  type SandboxStreamHandle,
  SETTLED_REQUESTS,
} from "./messages";
import { isRequestId, readHostMessage } from "./read-message";

/** The host refused a request, or never answered it. */
export class SandboxRpcError extends Error {
  override readonly name = "SandboxRpcError";
  readonly code: string;
  readonly retryable: boolean;

  constructor({ code, message, retryable }: SandboxErrorRecord) {
    super(message);
    this.code = code;
    this.retryable = retryable;
  }
}

/** The other end broke the rules of the protocol. */
export class SandboxRpcProtocolError extends Error {
  override readonly name = "SandboxRpcProtocolError";
}

export interface SandboxRpcOptions {
  readonly timers?: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
  readonly createRequestId?: () => string;
  readonly defaultTimeoutMilliseconds?: number;
}

export interface SandboxRequestOptions {
  /** By default the time that the method has at the host, and none where a person answers. */
  readonly timeoutMilliseconds?: number;
  readonly signal?: AbortSignal;
}

interface PendingRequest {
  /** Null for the end of a stream. */
  readonly method: PluginMethodName | null;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

interface OpenStream {
  readonly method: PluginMethodName;
  readonly listener: (snapshot: JsonValue) => void;
  /**
   * The last sequence heard. It starts at 0, below the first that a message may carry.
   */
  sequence: number;
}

const cancelled = () =>
  new SandboxRpcError({ code: "cancelled", message: "The sandbox RPC request was cancelled.", retryable: false });
const timedOut = (what: string) =>
  new SandboxRpcError({
    code: "timeout",
    message: `The sandbox RPC ${what} exceeded its time limit.`,
    retryable: true,
  });

const isLimit = (value: number) => Number.isSafeInteger(value) && value > 0;

/** The end of a port at which code in a cage asks the host. */
export class SandboxRpcClient {
  /** Settles when the host has shaken hands. */
  readonly ready: Promise<SandboxHandshake>;
  private readonly port: MessagePort;
  /**
   * Its functions are called as methods of this object, because browsers refuse setTimeout on a
   * foreign receiver.
   */
  private readonly timers: NonNullable<SandboxRpcOptions["timers"]>;
  private readonly createRequestId: () => string;
  private readonly defaultTimeout: number;
  /**
   * Requests that still wait, by id. Entries leave through `end` in `ask`, which also clears the
   * timer and the abort listener.
   */
  private readonly pending = new Map<string, PendingRequest>();
  /** What was asked by requests that ended here. Their answers may still come. */
  private readonly settled = new Map<string, PluginMethodName | null>();
  private readonly streams = new Map<string, OpenStream>();
  private readonly closeListeners = new Set<(reason: unknown) => void>();
  private readonly listening = new AbortController();
  private readonly handshakeTimer: ReturnType<typeof setTimeout>;
  /**
   * Set while the constructor runs, as a promise calls its executor at once.
   */
  private settleReady!: { resolve(handshake: SandboxHandshake): void; reject(reason: unknown): void };
  /**
   * Null until the host's first message. `send` relies on it, so nothing may be sent before
   * `ready` has resolved.
   */
  private handshake: SandboxHandshake | null = null;
  private isClosed = false;

  constructor(
    port: MessagePort,
    {
      timers = globalThis,
      createRequestId = () => crypto.randomUUID(),
      defaultTimeoutMilliseconds = SANDBOX_PROTOCOL_LIMITS.defaultTimeoutMilliseconds,
    }: SandboxRpcOptions = {},
  ) {
    if (typeof port?.postMessage !== "function" || typeof port.addEventListener !== "function") {
      throw new TypeError("Sandbox RPC client requires one transferred MessagePort.");
    }
    if (!isLimit(defaultTimeoutMilliseconds)) {
      throw new TypeError("Sandbox RPC default timeout must be a positive safe integer.");
    }
    this.port = port;
    this.timers = timers;
    this.createRequestId = createRequestId;
    this.defaultTimeout = defaultTimeoutMilliseconds;
    this.ready = new Promise((resolve, reject) => {
      this.settleReady = { resolve, reject };
    });
    // Whoever asks hears of it.
    this.ready.catch(() => undefined);
    // One signal for all listeners on the port, so that `close` can take them off together.
    const { signal } = this.listening;
    port.addEventListener("message", ({ data }) => this.receive(data), { signal });
    for (const end of ["messageerror", "close"]) port.addEventListener(end, () => this.close(), { signal });
    this.handshakeTimer = timers.setTimeout(() => this.close(timedOut("handshake")), defaultTimeoutMilliseconds);
    // With addEventListener a port holds its messages back until it is started. Starting it last
    // means that the listeners and the timer are in place when the handshake arrives.
    port.start();
  }

  get closed(): boolean {
    return this.isClosed;
  }

  onClose(listener: (reason: unknown) => void): Disposable {
    if (typeof listener !== "function") throw new TypeError("Sandbox RPC close listener must be a function.");
    // Whoever comes too late is called at once, with a general cancellation instead of the reason
    // for which the client closed.
    if (this.isClosed) listener(cancelled());
    else this.closeListeners.add(listener);
    return Object.freeze({ dispose: () => void this.closeListeners.delete(listener) });
  }

  async request(
    method: PluginMethodName,
    params: Readonly<Record<string, unknown>> = {},
    { timeoutMilliseconds, signal }: SandboxRequestOptions = {},
  ): Promise<unknown> {
    // Rejects with the reason of the close when the client ended before the handshake. An end
    // after it is caught by the next line.
    await this.ready;
    if (this.isClosed) throw cancelled();
    if (timeoutMilliseconds !== undefined && !isLimit(timeoutMilliseconds)) {
      throw new TypeError("Sandbox RPC request timeout must be a positive safe integer.");
    }
    // An abort event that has already fired doesn't come again, so the listener added in `ask`
    // would never hear of it.
    if (signal?.aborted) throw cancelled();
    const ownLimit = methodOf(method).timeoutMs;
    // A time given by the caller counts as it is, even a shorter one. Otherwise the default is the
    // least: with 30,000, a method's 10,000 becomes 30,000, while 60,000 stays. Null means that no
    // timer is set.
    const limit = timeoutMilliseconds ?? (ownLimit === null ? null : Math.max(ownLimit, this.defaultTimeout));
    const maxTransferredBytes = methodOf(method).bytes.request;
    return this.ask(method, limit, signal, (requestId) => {
      const message = { type: "request", requestId, method, params };
      const allowances = maxTransferredBytes > 0 ? { maxTransferredBytes, allowBytesAt: () => true } : {};
      // Measured before anything is registered or posted. A message that is too large therefore
      // rejects this one call and leaves the session as it was.
      const allocation = checkMessageAllocation(message, allowances);
      if (allocation.ok) return message;
      throw new TypeError(`Sandbox RPC message failed allocation guard: ${allocation.code}.`);
    });
  }

  /** Hears what a method goes on to say. `initial` is the state from which it starts, where there is one. */
  async subscribe(
    method: PluginMethodName,
    params: Readonly<Record<string, unknown>>,
    listener: (snapshot: JsonValue) => void,
    options: SandboxRequestOptions = {},
  ): Promise<{ readonly streamId: string; readonly initial?: JsonValue }> {
    if (typeof listener !== "function") throw new TypeError("Sandbox RPC stream listener must be a function.");
    const handle = (await this.request(method, params, options)) as SandboxStreamHandle | null;
    if (typeof handle?.streamId !== "string") {
      throw new TypeError("Sandbox RPC subscription returned an invalid stream handle.");
    }
    const { streamId, snapshot } = handle;
    // Two streams under one id couldn't be told apart when an event comes, so the whole session
    // ends.
    if (this.streams.has(streamId)) {
      const error = new SandboxRpcProtocolError("The sandbox host reused an active stream handle.");
      this.close(error);
      throw error;
    }
    // Runs in the microtasks that follow the answer, before the port hands over its next message.
    // Waiting for anything else in between could let the first event arrive for an unknown stream,
    // which closes the client.
    this.streams.set(streamId, { method, listener, sequence: 0 });
    // `initial` is left out when there is no snapshot, while a snapshot of null is passed on.
    return Object.freeze({ streamId, ...(snapshot !== undefined && { initial: snapshot }) });
  }

  async unsubscribe(streamId: string): Promise<void> {
    await this.ready;
    if (this.isClosed) return;
    await this.ask(null, this.defaultTimeout, undefined, (requestId) => {
      return { type: "stream", streamId, action: "unsubscribe", requestId };
    });
    // Removed only after the host has confirmed, because events already on their way must still
    // find their stream. When the request fails, the stream stays registered.
    this.streams.delete(streamId);
  }

  /** Sends what `build` makes of a new id, and waits for the answer. */
  private ask(
    method: PluginMethodName | null,
    limit: number | null,
    signal: AbortSignal | undefined,
    build: (requestId: string) => object,
  ): Promise<unknown> {
    const id = this.newRequestId();
    // Built before the promise and the timer exist, so that a throw from `build` leaves nothing
    // behind to clean up.
    const message = build(id);
    return new Promise((resolve, reject) => {
      /** Ends the request before its answer has come, and tells the host that nobody waits for it. */
      const giveUp = (error: Error) => {
        // Rejected first, which takes the request out of `pending`. Should the cancel message fail
        // and close the client, this request isn't ended a second time.
        request.reject(error);
        if (method !== null) this.post({ type: "cancel", requestId: id });
      };
      const timer = limit === null ? null : this.timers.setTimeout(() => giveUp(timedOut("request")), limit);
      const cancel = () => giveUp(cancelled());
      const end = () => {
        this.pending.delete(id);
        // Answered requests are remembered too, so a second answer to one of them is ignored
        // rather than treated as a breach.
        this.settled.set(id, method);
        // A Map keeps the order of insertion, so the first key is the oldest: the 257th entry
        // pushes out the first. An answer to a forgotten id closes the client.
        if (this.settled.size > SETTLED_REQUESTS) this.settled.delete(this.settled.keys().next().value!);
        if (timer !== null) this.timers.clearTimeout(timer);
        signal?.removeEventListener("abort", cancel);
      };
      const request: PendingRequest = {
        method,
        resolve(result) {
          end();
          resolve(result);
        },
        reject(error) {
          end();
          reject(error);
        },
      };
      // Registered before sending, so that a failure in `send` finds a complete request to end.
      this.pending.set(id, request);
      signal?.addEventListener("abort", cancel, { once: true });
      try {
        this.send(message);
      } catch {
        // Whatever made the port throw, the caller sees a cancellation. The client itself stays
        // open, unlike after a failure in `post`.
        request.reject(cancelled());
      }
    });
  }

  private newRequestId(): string {
    for (let attempt = 0; attempt < REQUEST_ID_ATTEMPTS; attempt += 1) {
      const id = this.createRequestId();
      // An id in `settled` can't be used again, as a late answer to the old request would be taken
      // for the answer to the new one.
      if (isRequestId(id) && !this.pending.has(id) && !this.settled.has(id)) return id;
    }
    throw new TypeError("Sandbox RPC could not allocate a unique request ID.");
  }

  private send(message: object): void {
    const { version, sessionId } = this.handshake!;
    this.port.postMessage({ version, sessionId, ...message });
  }

  /** Sends what the host has to know. Without it, the session is of no use. */
  private post(message: object): void {
    if (this.isClosed) return;
    try {
      this.send(message);
    } catch {
      this.close();
    }
  }

  private receive(data: unknown): void {
    if (this.isClosed) return;
    // The method decides how many bytes an answer may carry. Looking in `settled` as well lets a
    // late answer with bytes still be read, where it would otherwise count as a breach.
    const askedBy = (id: string) => this.pending.get(id)?.method ?? this.settled.get(id);
    const message = readHostMessage(data, this.handshake?.sessionId ?? null, askedBy);
    if (!this.handshake) {
      // Null, for a message that couldn't be read, ends here as well.
      if (message?.type !== "handshake") {
        this.close(new TypeError("Sandbox RPC handshake is invalid."));
        return;
      }
      // Stored before `ready` resolves, since those who wait for it go on to `send`.
      this.handshake = message;
      this.timers.clearTimeout(this.handshakeTimer);
      this.settleReady.resolve(message);
    } else if (message?.type === "response") this.settle(message);
    else if (message?.type === "event") this.deliver(message);
    else this.refuse();
  }

  private refuse(): void {
    this.close(new SandboxRpcProtocolError("The sandbox host broke the rules of the protocol."));
  }

  private settle(message: SandboxResponse): void {
    const request = this.pending.get(message.requestId);
    if (!request) {
      // A late answer to a request that ended here is dropped; one to an id that was never used,
      // or is forgotten, is a breach.
      if (!this.settled.has(message.requestId)) this.refuse();
    } else if (!message.ok) request.reject(new SandboxRpcError(message.error));
    else if (isResultOf(request.method, message.result)) request.resolve(message.result);
    else this.refuse();
  }

  private deliver({ streamId, sequence, snapshot }: SandboxEvent): void {
    const stream = this.streams.get(streamId);
    // Gaps are allowed but no step back: after 3 a 5 is heard, and then another 5 or a 4 closes
    // the client.
    if (!stream || sequence <= stream.sequence || !methodOf(stream.method).result.accepts(snapshot)) {
      this.refuse();
      return;
    }
    stream.sequence = sequence;
    try {
      stream.listener(snapshot as JsonValue);
    } catch {
      // The next value comes all the same.
    }
    // Comes after the listener has returned or thrown, so the host learns that the value was
    // handled. If the listener closed the client, `post` does nothing.
    this.post({ type: "stream", streamId, action: "ack", sequence });
  }

  close(reason: unknown = cancelled()): void {
    if (this.isClosed) return;
    // Set before anyone is told, so that a listener that calls `close` again returns at once, and
    // one that calls `onClose` is answered directly.
    this.isClosed = true;
    this.timers.clearTimeout(this.handshakeTimer);
    this.listening.abort();
    if (!this.handshake) this.settleReady.reject(reason);
    // A copy, because each rejection deletes its entry from the map.
    for (const request of [...this.pending.values()]) request.reject(reason);
    this.streams.clear();
    // Cleared after the rejections, since each of them has just added its id here.
    this.settled.clear();
    for (const listener of this.closeListeners) {
      try {
        listener(reason);
      } catch {
        // Whoever listens next has to hear of it as well.
      }
    }
    this.closeListeners.clear();
    this.port.close();
  }
}

/** The end of a stream answers nothing, its beginning with a handle, which whoever subscribes looks at. */
function isResultOf(method: PluginMethodName | null, result: unknown): boolean {
  if (method === null) return result === null;
  return isStreamMethod(method) || methodOf(method).result.accepts(result);
}
