/*
 * Answers the messages of sandboxed code by passing its requests to a PluginGate and posting back
 * what comes of them. A request has its method name and arguments checked before the gate is
 * called; methods that go on telling something get a SandboxStream, whose events follow the
 * response. Requests under way and open streams are kept in two maps, so that a cancel, an
 * acknowledgement or `dispose` can find them. Work that the host starts in the guest runs through
 * the same streams, and is ended or given its checkpoint by invocation id.
 */
import { isPluginErrorCode, PLUGIN_ERRORS, type PluginErrorCode } from "../../records/plugin-api/error-codes";
import { describeNamedFault, readNamedArguments } from "../../records/plugin-api/method-calls";
import type { Disposable, PluginCommandContext, PluginSearchStore } from "../../records/plugin-api/method-types";
import type { PluginJobRunContext } from "../../records/plugin-api/method-values";
import { isPluginMethodName, isStreamMethod, methodOf, type PluginMethodName } from "../../records/plugin-api/methods";
import { PluginContributionError, PluginHostError } from "../contracts/errors";
import type { PluginGate } from "../host/plugin-gate";
import { pluginError } from "../services/errors";
import {
  SANDBOX_PROTOCOL_LIMITS,
  SANDBOX_PROTOCOL_VERSION,
  type SandboxErrorRecord,
  type SandboxRequest,
  type SandboxStreamControl,
} from "./protocol/messages";
import { readGuestMessage } from "./protocol/read-message";
import { SandboxStream } from "./stream";

export interface SandboxSessionOptions {
  /**
   * Whoever passes the port has to start it, and to close it as well: `dispose` leaves it open.
   */
  readonly port: MessagePort;
  /** Asked for everything. It knows who is at the other end. */
  readonly gate: PluginGate;
  /** The other end broke the rules of the protocol, and can't be trusted to keep to any. */
  onViolation(): void;
  /** A request was refused that will be refused again. The plug-in hears no more than a code; its author reads this. */
  onMistake(message: string): void;
}

/** The host's end of a port at whose other end code runs in a cage. */
export class SandboxBrokerSession {
  readonly sessionId: string = crypto.randomUUID();
  /**
   * Holds a request from its arrival until it has been answered, by the id that the guest chose.
   */
  private readonly running = new Map<string, AbortController>();
  private readonly streams = new Map<string, SandboxStream>();
  private readonly port: MessagePort;
  private readonly gate: PluginGate;
  private readonly onMistake: SandboxSessionOptions["onMistake"];
  private isClosed = false;

  constructor({ port, gate, onViolation, onMistake }: SandboxSessionOptions) {
    this.port = port;
    this.onMistake = onMistake;
    this.gate = gate;
    port.addEventListener("message", ({ data }) => {
      if (this.isClosed) return;
      const message = readGuestMessage(data, this.sessionId);
      // The violation is reported and no more. The session goes on reading until its owner calls
      // `dispose`.
      if (!message) onViolation();
      else if (message.type === "request") void this.answer(message);
      else if (message.type === "cancel") this.running.get(message.requestId)?.abort();
      else this.controlStream(message);
    });
    this.post({ type: "handshake" });
  }

  private post(message: object): void {
    // Throws if a value can't be cloned. In `answer` that turns into a failed response; in a
    // stream's `send` it ends the stream.
    this.port.postMessage({ version: SANDBOX_PROTOCOL_VERSION, sessionId: this.sessionId, ...message });
  }

  private async answer({ requestId, method, params }: SandboxRequest): Promise<void> {
    // Checked before the `try`, so that the `finally` below doesn't remove the entry of the first
    // request, which is still running under this id.
    if (this.running.has(requestId)) {
      this.fail(requestId, pluginError("invalid-input"));
      return;
    }
    const controller = new AbortController();
    this.running.set(requestId, controller);
    let stream: SandboxStream | null = null;
    try {
      if (!isPluginMethodName(method)) throw pluginError("permission-denied");
      const values = readNamedArguments(method, params);
      if (!values) throw pluginError("invalid-input", describeNamedFault(method, params));
      let result: unknown;
      if (isStreamMethod(method)) {
        // Opened before the gate is called, so a session at its limit of streams is refused before
        // the host has registered anything.
        stream = this.openStream();
        result = this.feed(stream, method, values);
      } else result = await this.gate.call(method, values, controller.signal);
      // The response has to go before `activate`: the guest learns the stream's id from it. What
      // is published before then waits in the stream's queue.
      if (!this.isClosed) this.post({ type: "response", requestId, ok: true, result: result ?? null });
      stream?.activate();
    } catch (error) {
      stream?.dispose();
      if (error instanceof PluginHostError) {
        // A request doesn't say which invocation it was made for, so each stream is told. Those
        // that run nothing ignore it; the others reject with this error if their run then ends as
        // failed.
        for (const each of this.streams.values()) each.noteRefusal(error);
        if (MISTAKES.includes(error.code)) this.onMistake(`${method}: ${error.message}`);
      }
      this.fail(requestId, error);
    } finally {
      this.running.delete(requestId);
    }
  }

  private fail(requestId: string, error: unknown): void {
    if (!this.isClosed) this.post({ type: "response", requestId, ok: false, error: errorRecordOf(error) });
  }

  private openStream(): SandboxStream {
    if (this.streams.size >= SANDBOX_PROTOCOL_LIMITS.streamsPerSession) throw pluginError("quota-exceeded");
    const id = crypto.randomUUID();
    const stream = new SandboxStream({
      id,
      send: (sequence, snapshot) => this.post({ type: "event", streamId: id, sequence, snapshot }),
      onDispose: () => this.streams.delete(id),
    });
    this.streams.set(id, stream);
    return stream;
  }

  /** Has a method feed a stream, and gives what its opening answers. */
  private feed(stream: SandboxStream, method: PluginMethodName, values: readonly unknown[]): object {
    const { gate } = this;
    const { id: streamId } = stream;
    const tell = (snapshot: unknown) => stream.publish(snapshot);
    switch (methodOf(method).kind) {
      case "store": {
        const store = gate.call(method, values) as PluginSearchStore;
        // Set before subscribing, so that the store is destroyed with the stream even if
        // `subscribe` throws.
        stream.setResource({ dispose: () => store.destroy() });
        store.subscribe(tell);
        return { streamId, snapshot: store.snapshot };
      }
      case "registration": {
        // A signal and a checkpoint can't cross the port. The stream keeps them on this side and
        // sends the remaining values as the payload.
        const run =
          method === "jobs.register"
            ? ({ jobId, reason, reasons, signal, checkpoint }: PluginJobRunContext) =>
                stream.invoke({ jobId, reason, reasons }, signal, checkpoint)
            : (input: unknown, { signal }: PluginCommandContext) => stream.invoke({ input: input ?? null }, signal);
        // The callback goes last: `commands.register` is called with its declaration and then
        // `run`.
        stream.setResource(gate.call(method, [...values, run]) as Disposable);
        return { streamId };
      }
      default:
        stream.setResource(gate.call(method, [...values, tell]) as Disposable);
        return { streamId };
    }
  }

  /** Ends what the host had the other end run. */
  complete(invocationId: string, isOk: boolean, problem?: string): void {
    // Stops at the stream that owns the id. An id whose run has already ended belongs to none, and
    // is refused like an invented one.
    if ([...this.streams.values()].some((stream) => stream.complete(invocationId, isOk, problem))) return;
    throw pluginError("permission-denied");
  }

  /** What the job keeps that the other end runs now. */
  checkpointOf(invocationId: string): PluginJobRunContext["checkpoint"] {
    // A command's invocation has no checkpoint, so its id is refused here just as an unknown one
    // is.
    for (const stream of this.streams.values()) {
      const checkpoint = stream.checkpointOf(invocationId);
      if (checkpoint) return checkpoint;
    }
    throw pluginError("permission-denied");
  }

  private controlStream(control: SandboxStreamControl): void {
    const stream = this.streams.get(control.streamId);
    // An acknowledgement gets no response, and one for a stream that has ended meanwhile is
    // ignored.
    if (control.action === "ack") {
      stream?.ack(control.sequence);
      return;
    }
    const { requestId } = control;
    if (!stream) {
      this.fail(requestId, pluginError("permission-denied"));
      return;
    }
    // This also takes the stream out of the map, so a second request to end it gets
    // "permission-denied".
    stream.dispose();
    this.post({ type: "response", requestId, ok: true, result: null });
  }

  dispose(): void {
    if (this.isClosed) return;
    // Set first, so that requests ending because of the aborts below post no response.
    this.isClosed = true;
    for (const controller of this.running.values()) controller.abort();
    for (const stream of [...this.streams.values()]) stream.dispose();
  }
}

/**
 * Failures that the same request would meet again. A "timeout" isn't among them, so it isn't
 * reported to the author.
 */
const MISTAKES: readonly string[] = ["invalid-input", "permission-denied", "size-limit", "quota-exceeded"];

/** Codes of the host beyond the contract's, by the words in them. */
const MAPPED: readonly (readonly [RegExp, PluginErrorCode])[] = [
  [/permission|undeclared|side-effect-denied/, "permission-denied"],
  [/workspace|scope\.disposed/, "workspace-unavailable"],
  [/size|large/, "result-too-large"],
];

/** What the other end is told of a failure: a code of the contract, with its own sentence. */
function errorRecordOf(error: unknown): SandboxErrorRecord {
  const isOwn = error instanceof PluginHostError || error instanceof PluginContributionError;
  const found = isOwn ? error.code : "";
  // A code of the contract is kept. Otherwise the first matching pattern decides:
  // "scope.disposed", unless the contract has it, becomes "workspace-unavailable". An error of
  // another class, such as a plain Error, becomes "internal", and its message stays with the host.
  const code = isPluginErrorCode(found) ? found : (MAPPED.find(([pattern]) => pattern.test(found))?.[1] ?? "internal");
  return { code, ...PLUGIN_ERRORS[code] };
}
