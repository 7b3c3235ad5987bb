import { PLUGIN_ERRORS } from "../../plugin-api/records/error-codes";
import { isPluginMethodName } from "../../plugin-api/records/methods";
import type { JsonValue } from "../../plugin-api/records/shapes";
import { SandboxRpcClient } from "../../sandbox/protocol/rpc-client";
import { type LiveErrorRecord, LivePluginEvaluatorError, toLivePluginEvaluatorError } from "../evaluator-error";
import { checkLivePluginSource } from "../source-check";
import { LiveInterpreter } from "./interpreter";
import type { FromLiveWorker, LiveLifecyclePort, LiveUiMethod, ToLiveWorker } from "./messages";

const UI_METHODS: readonly string[] = ["ui.setView", "ui.updateView", "ui.clearView"] satisfies LiveUiMethod[];
const MAX_TIMERS = 64;
const SHORTEST_DELAY_MS = 10;

/** What the script sends. Everything in it may be made up. */
type ScriptMessage =
  | {
      readonly type: "call" | "subscribe";
      readonly id: string;
      readonly lifecycleId: string | null;
      readonly method: string;
      readonly params: Readonly<Record<string, unknown>>;
    }
  | { readonly type: "unsubscribe" | "timer-end"; readonly id: string }
  | { readonly type: "timer"; readonly id: string; readonly delay: number; readonly isRepeated: boolean }
  | { readonly type: "settled"; readonly id: string | null; readonly error: string | null }
  | { readonly type: "diagnostic"; readonly level: string; readonly message: string };

/** Runs one live plug-in in a worker: hands its script what the window says, and the window what the script asks for. */
export class LiveScriptHost {
  private interpreter: LiveInterpreter | null = null;
  private controllerId = "";
  private readonly clients = new Map<string, SandboxRpcClient>();
  /** By the script's own ids. */
  private readonly streams = new Map<string, { readonly client: SandboxRpcClient; readonly streamId: string }>();
  private readonly timers = new Map<string, ReturnType<typeof setInterval>>();

  constructor(
    private readonly send: (message: FromLiveWorker) => void,
    private readonly now = () => performance.now(),
  ) {}

  async receive(message: ToLiveWorker): Promise<void> {
    switch (message.type) {
      case "initialize":
        return this.start(message.requestId, message.source, message.controller);
      case "attach":
        return this.attach(message);
      case "detach":
        this.clients.get(message.lifecycleId)?.close();
        this.clients.delete(message.lifecycleId);
        return this.tell({ type: "detach", id: message.requestId, instanceId: message.lifecycleId });
      case "ui-mount":
        return this.tell({ type: "mount", id: message.requestId, event: message.event });
      case "ui-action":
        return this.tell({ type: "action", event: message.event });
      case "ui-response":
        return this.answer(message.requestId, null, message.error);
    }
  }

  private async start(requestId: string, source: string, controller: LiveLifecyclePort): Promise<void> {
    this.controllerId = controller.lifecycleId;
    this.attach(controller);
    try {
      this.interpreter = await LiveInterpreter.start(checkLivePluginSource(source), {
        onMessage: (text) => this.hearScript(JSON.parse(text) as ScriptMessage),
        now: this.now,
      });
    } catch (error) {
      this.send({ type: "done", requestId, error: toLivePluginEvaluatorError(error).toDto() });
      return;
    }
    this.tell({ type: "activate", id: requestId });
  }

  private attach({ lifecycleId, port }: LiveLifecyclePort): void {
    this.clients.set(lifecycleId, new SandboxRpcClient(port));
  }

  /** A script that has lost itself, or taken all its memory, can't be trusted with anything further. */
  private tell(message: object): void {
    try {
      this.interpreter?.receive(message);
    } catch (error) {
      this.send({ type: "failure", error: toLivePluginEvaluatorError(error, "live.worker-failed").toDto() });
    }
  }

  private answer(id: string, result: unknown, error: LiveErrorRecord | null): void {
    this.tell(error ? { type: "answer", id, ok: false, error } : { type: "answer", id, ok: true, result });
  }

  private hearScript(message: ScriptMessage): void {
    switch (message.type) {
      case "call":
      case "subscribe":
        // The script still runs, and hears the answer in a turn of its own.
        queueMicrotask(() => void this.ask(message));
        break;
      case "unsubscribe":
        this.endStream(message.id);
        break;
      case "timer":
        this.startTimer(message.id, message.delay, message.isRepeated);
        break;
      case "timer-end":
        clearInterval(this.timers.get(message.id));
        this.timers.delete(message.id);
        break;
      case "settled":
        this.settle(message.id, message.error);
        break;
      case "diagnostic":
        this.send(message);
    }
  }

  private settle(requestId: string | null, message: string | null): void {
    if (requestId !== null) {
      const error = message === null ? null : new LivePluginEvaluatorError("live.activation-failed", message).toDto();
      this.send({ type: "done", requestId, error });
    } else if (message !== null) this.send({ type: "diagnostic", level: "error", message });
  }

  private async ask(message: Extract<ScriptMessage, { readonly type: "call" | "subscribe" }>): Promise<void> {
    const { type, id, lifecycleId, method, params } = message;
    if (lifecycleId !== null && UI_METHODS.includes(method)) {
      this.send({ type: "ui-request", requestId: id, lifecycleId, method: method as LiveUiMethod, params });
      return;
    }
    try {
      const client = this.clients.get(lifecycleId ?? this.controllerId);
      if (!client) {
        const text = "The live plugin requested a detached lifecycle instance.";
        throw new LivePluginEvaluatorError("live.marshal-invalid", text);
      }
      if (!isPluginMethodName(method)) {
        const text = "The live plugin requested an unsupported API method.";
        throw new LivePluginEvaluatorError("live.marshal-invalid", text);
      }
      if (type === "call") this.answer(id, (await client.request(method, params)) ?? null, null);
      else {
        const tell = (snapshot: JsonValue) => this.tell({ type: "event", id, snapshot });
        const { streamId, initial = null } = await client.subscribe(method, params, tell);
        this.streams.set(id, { client, streamId });
        this.answer(id, initial, null);
      }
    } catch (error) {
      this.answer(id, null, requestFailure(error));
    }
  }

  private endStream(id: string): void {
    const stream = this.streams.get(id);
    this.streams.delete(id);
    stream?.client.unsubscribe(stream.streamId).catch(() => undefined);
  }

  private startTimer(id: string, delay: number, isRepeated: boolean): void {
    if (this.timers.size >= MAX_TIMERS) {
      this.send({ type: "diagnostic", level: "error", message: `A live plugin has at most ${MAX_TIMERS} timers.` });
      return;
    }
    const ring = () => {
      if (!isRepeated) this.timers.delete(id);
      this.tell({ type: "timer", id });
    };
    const wait = Math.max(SHORTEST_DELAY_MS, delay);
    this.timers.set(id, isRepeated ? setInterval(ring, wait) : setTimeout(ring, wait));
  }
}

/** What the script is told of a request that failed: the contract's code, and a sentence. */
function requestFailure(error: unknown): LiveErrorRecord {
  if (error instanceof LivePluginEvaluatorError) return error.toDto();
  const { code, message, retryable } = error as { readonly [name: string]: unknown };
  const isKnown = typeof code === "string" && Object.hasOwn(PLUGIN_ERRORS, code);
  const text = isKnown || error instanceof TypeError ? String(message) : "The live plugin API request failed.";
  const liveCode = code === "cancelled" ? "live.cancelled" : "live.activation-failed";
  return new LivePluginEvaluatorError(liveCode, text, retryable === true, code).toDto();
}
