/*
 * Stands between the window and the script of one plug-in. The window's messages become texts for
 * the interpreter, and what the script sends back becomes API requests on the port of a lifecycle,
 * drawing requests to the window, timers or reports. A load has to succeed first, since without an
 * interpreter nothing reaches the script; the activation then names the lifecycle that stands for
 * the plug-in itself. The script's own ids run through all of this, so an answer, a stream's event
 * or a finished drawing finds its way back to the call it belongs to.
 */
import { PLUGIN_ERRORS } from "../../../records/plugin-api/error-codes";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import { isPluginMethodName } from "../../../records/plugin-api/methods";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { SandboxRpcClient } from "../../sandbox/protocol/rpc-client";
import { type LiveErrorRecord, LivePluginEvaluatorError, toLivePluginEvaluatorError } from "../evaluator-error";
import { checkLivePluginSource } from "../source-check";
import { checkLiveUiView } from "../ui-check";
import { LiveInterpreter } from "./interpreter";
import type { FromLiveWorker, LiveLifecyclePort, LiveUiMethod, ToLiveWorker } from "./messages";

/**
 * Typed as plain strings so that any name a script sends can be looked up in it, while `satisfies`
 * still checks that each entry is a method of the protocol.
 */
const UI_METHODS: readonly string[] = ["ui.setView", "ui.updateView", "ui.clearView"] satisfies LiveUiMethod[];
/**
 * One-time and repeated timers count together.
 */
const MAX_TIMERS = 64;
/** How many answers a script may wait for at once. */
const MAX_WAITING = 128;
/** Of one message: more than any request may hold. */
const MAX_MESSAGE_CHARACTERS = 2 * PLUGIN_LIMITS.serializedMessageBytes;
/** What a script says is for whoever wrote it, who reads no more than that of one turn. */
const MAX_SAID = 20;
/**
 * Of one diagnostic. With 20 of them, a turn comes to at most 80,000 characters.
 */
const MAX_SAID_CHARACTERS = 4_000;
/**
 * Also holds for a delay of zero or less, so a script can't keep the worker busy with timers that
 * ring at once.
 */
const SHORTEST_DELAY_MS = 10;

/** What the script sends. Everything in it may be made up. */
type ScriptMessage =
  | {
      /**
       * Both get one answer. A subscription that succeeds goes on under the same id, by which its
       * events reach the listener.
       */
      readonly type: "call" | "subscribe";
      readonly id: string;
      /**
       * Null stands for the plug-in itself, whose port came with the activation.
       */
      readonly lifecycleId: string | null;
      readonly method: string;
      readonly params: Readonly<Record<string, unknown>>;
    }
  | { readonly type: "unsubscribe" | "timer-end"; readonly id: string }
  | { readonly type: "timer"; readonly id: string; readonly delay: number; readonly isRepeated: boolean }
  | {
      readonly type: "settled";
      /**
       * The id of a task that the window waits for. Null after an action, an event or a timer, for
       * which nobody does.
       */
      readonly id: string | null;
      readonly error: string | null;
      /**
       * Set when the handler of an action has failed, so that the window can be told in which
       * view.
       */
      readonly instanceId?: string | null;
    }
  | { readonly type: "diagnostic"; readonly level: string; readonly message: string };

type Settled = Extract<ScriptMessage, { readonly type: "settled" }>;
type DrawingRequest = Extract<FromLiveWorker, { readonly type: "ui-request" }>;

/** What the window draws in one place, and what it is to draw there next. */
interface Drawing {
  /**
   * The id of the script's call, which the window sends back when it has drawn.
   */
  readonly requestId: string;
  /**
   * At most one request waits here. A newer one takes its place.
   */
  next: DrawingRequest | null;
}

/** Runs one live plug-in in a worker: hands its script what the window says, and the window what the script asks for. */
export class LiveScriptHost {
  /**
   * Null until a load has succeeded; what is told to the script before that goes nowhere.
   */
  private interpreter: LiveInterpreter | null = null;
  /**
   * Set by the activation. Calls without a lifecycle go to the client of this one.
   */
  private controllerId = "";
  private readonly clients = new Map<string, SandboxRpcClient>();
  /** By the script's own ids. */
  private readonly streams = new Map<string, { readonly client: SandboxRpcClient; readonly streamId: string }>();
  /**
   * By the script's own ids. An entry goes when a one-time timer rings or the script stops the
   * timer, which makes room under the limit.
   */
  private readonly timers = new Map<string, ReturnType<typeof setInterval>>();
  /** What the script was given to do and hasn't ended. */
  private readonly tasks = new Set<string>();
  /** The calls that have no answer yet, by the script's own ids. */
  private readonly waiting = new Set<string>();
  /** By lifecycle. */
  private readonly drawings = new Map<string, Drawing>();
  /**
   * How many diagnostics there were since the script was last told something, including those that
   * weren't passed on.
   */
  private said = 0;

  constructor(
    private readonly send: (message: FromLiveWorker) => void,
    private readonly now = () => performance.now(),
  ) {}

  /**
   * Resolves when the script has had its turn, not when a task is finished: "done" is sent when
   * the script reports the end, perhaps many turns later.
   */
  async receive(message: ToLiveWorker): Promise<void> {
    switch (message.type) {
      case "load":
        return this.load(message.requestId, message.source);
      case "activate":
        // The id and the client are in place before the script runs, so what it asks for while it
        // is activated finds its port.
        this.controllerId = message.controller.lifecycleId;
        this.attach(message.controller);
        return this.give({ type: "activate", id: message.requestId });
      case "attach":
        return this.attach(message);
      case "detach":
        // The client goes before the script hears of it. An API call that the view's clean-up
        // still makes is answered with an error about a detached lifecycle.
        this.clients.get(message.lifecycleId)?.close();
        this.clients.delete(message.lifecycleId);
        return this.give({ type: "detach", id: message.requestId, instanceId: message.lifecycleId });
      case "ui-mount":
        return this.give({ type: "mount", id: message.requestId, event: message.event });
      case "ui-action":
        // Told rather than given, as no "done" is owed for an action. If it fails, `settle`
        // reports that with the view's id.
        return this.tell({ type: "action", event: message.event });
      case "ui-response":
        return this.finishDrawing(message.requestId, message.error);
    }
  }

  /**
   * The script can already send messages while it is being started, as its top-level code runs
   * then. A refused source, a script that throws and an interpreter that can't be set up all end
   * as the error of "done", and leave the interpreter unset.
   */
  private async load(requestId: string, source: string): Promise<void> {
    let error: LiveErrorRecord | null = null;
    try {
      this.interpreter = await LiveInterpreter.start(checkLivePluginSource(source), {
        onMessage: (text) => {
          // The script hears of it where it sends the message.
          if (text.length > MAX_MESSAGE_CHARACTERS) throw new RangeError("The message is too large.");
          this.hearScript(JSON.parse(text) as ScriptMessage);
        },
        now: this.now,
      });
    } catch (cause) {
      error = toLivePluginEvaluatorError(cause).toDto();
    }
    this.send({ type: "done", requestId, error });
  }

  private attach({ lifecycleId, port }: LiveLifecyclePort): void {
    this.clients.set(lifecycleId, new SandboxRpcClient(port));
  }

  /** Has the script do something for which the window waits. */
  private give(task: { readonly type: string; readonly id: string; readonly [name: string]: unknown }): void {
    // Has to come before the script is told: a short task settles within that same turn, and
    // `settle` ignores an id it doesn't find here.
    this.tasks.add(task.id);
    this.tell(task);
  }

  /** A script that has lost itself, or taken all its memory, can't be trusted with anything further. */
  private tell(message: object): void {
    // Each message to the script begins a new turn, with a new allowance of diagnostics.
    this.said = 0;
    try {
      this.interpreter?.receive(message);
    } catch (error) {
      // The window closes the whole worker on this message, and all tasks that still wait end with
      // this error.
      this.send({ type: "failure", error: toLivePluginEvaluatorError(error, "live.worker-failed").toDto() });
    }
  }

  private answer(id: string, result: unknown, error: LiveErrorRecord | null): void {
    // Freed before the script runs, so that it can make a new request in the turn that brings the
    // answer, even when it was at the limit.
    this.waiting.delete(id);
    this.tell(error ? { type: "answer", id, ok: false, error } : { type: "answer", id, ok: true, result });
  }

  /**
   * Runs inside the script's turn, called from its send function. So nothing here may tell the
   * script something directly: that would enter the interpreter again while it is still running.
   */
  private hearScript(message: ScriptMessage): void {
    switch (message.type) {
      case "call":
      case "subscribe":
        // With 127 calls waiting another is accepted; with 128 the next one throws. The script's
        // send function throws in turn, which rejects the promise of that call.
        if (this.waiting.size >= MAX_WAITING) {
          const text = "The live plugin has too many outstanding API requests.";
          throw new LivePluginEvaluatorError("live.rpc-limit", text);
        }
        // Counted at once and not when the request is made, so a loop that asks many times within
        // one turn meets the limit too.
        this.waiting.add(message.id);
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
        // Stops either kind of timer, as timeouts and intervals share their ids. For an id that
        // isn't there it does nothing.
        clearInterval(this.timers.get(message.id));
        this.timers.delete(message.id);
        break;
      case "settled":
        this.settle(message);
        break;
      case "diagnostic":
        this.say(message.level, message.message);
    }
  }

  private say(level: string, message: string): void {
    this.said += 1;
    if (this.said > MAX_SAID) return;
    // The text comes from the script, so it is made a string before it is cut.
    this.send({ type: "diagnostic", level, message: String(message).slice(0, MAX_SAID_CHARACTERS) });
  }

  /**
   * An id belongs to a task, which gets its "done", with or without an error. Without an id there
   * is something to tell only after a failure: it is said as an error, and the view is named if it
   * was an action.
   */
  private settle({ id: requestId, error: message, instanceId }: Settled): void {
    if (requestId !== null) {
      // The first report counts. An id that is made up, or was settled before, changes nothing.
      if (!this.tasks.delete(requestId)) return;
      const error = message === null ? null : new LivePluginEvaluatorError("live.activation-failed", message).toDto();
      this.send({ type: "done", requestId, error });
    } else if (message !== null) {
      this.say("error", message);
      // `say` has counted this failure already. So the twentieth of a turn still reaches the
      // window, and the twenty-first is neither said nor reported.
      if (instanceId && this.said <= MAX_SAID) this.send({ type: "action-failed", lifecycleId: instanceId });
    }
  }

  private async ask(message: Extract<ScriptMessage, { readonly type: "call" | "subscribe" }>): Promise<void> {
    const { type, id, lifecycleId, method, params } = message;
    if (lifecycleId !== null && UI_METHODS.includes(method)) {
      // The script's id serves as the request's id, so the window's response can be passed on as
      // the answer to that call. No port is needed for this.
      this.draw({ type: "ui-request", requestId: id, lifecycleId, method: method as LiveUiMethod, params });
      return;
    }
    try {
      const client = this.clients.get(lifecycleId ?? this.controllerId);
      if (!client) {
        const text = "The live plugin requested a detached lifecycle instance.";
        // Thrown to reach the catch below, like every failure in this block, so the script gets an
        // answer and its call no longer counts as waiting.
        throw new LivePluginEvaluatorError("live.marshal-invalid", text);
      }
      if (!isPluginMethodName(method)) {
        const text = "The live plugin requested an unsupported API method.";
        throw new LivePluginEvaluatorError("live.marshal-invalid", text);
      }
      // A result of undefined would be dropped from the JSON text, and the script would get
      // undefined instead of null.
      if (type === "call") this.answer(id, (await client.request(method, params)) ?? null, null);
      else {
        const tell = (snapshot: JsonValue) => this.tell({ type: "event", id, snapshot });
        const { streamId, initial = null } = await client.subscribe(method, params, tell);
        // Stored before the answer, because the script may dispose of the subscription in the very
        // turn that brings it, and `endStream` has to find it then.
        this.streams.set(id, { client, streamId });
        this.answer(id, initial, null);
      }
    } catch (error) {
      this.answer(id, null, requestFailure(error));
    }
  }

  /** Spares the window what it can't draw, and what would be replaced before anybody has seen it. */
  private draw(request: DrawingRequest): void {
    const { requestId, lifecycleId, method, params } = request;
    try {
      // Clearing shows nothing, so there is no view to check.
      if (method !== "ui.clearView") checkLiveUiView((params as { readonly view?: unknown } | null)?.view);
    } catch (error) {
      // Whoever writes the plug-in finds the reason among what it has said.
      this.say("error", String(error));
      const text = "The live UI request failed validation.";
      // A refused view leaves the drawing under way and the one that waits as they are.
      this.answer(requestId, null, new LivePluginEvaluatorError("live.marshal-invalid", text).toDto());
      return;
    }
    const drawing = this.drawings.get(lifecycleId);
    if (!drawing) {
      this.startDrawing(request);
      return;
    }
    const replaced = drawing.next;
    drawing.next = request;
    // The replaced call succeeds without having been drawn, so a script that awaits it goes on. If
    // A is being drawn and B waits, a request for C answers B at once and leaves C waiting.
    if (replaced) this.answer(replaced.requestId, null, null);
  }

  private startDrawing(request: DrawingRequest): void {
    this.drawings.set(request.lifecycleId, { requestId: request.requestId, next: null });
    this.send(request);
  }

  /**
   * The window allows the next drawing by answering the last one, whether it succeeded or not. A
   * failure goes to the call that asked for it and doesn't hold up what waits.
   */
  private finishDrawing(requestId: string, error: LiveErrorRecord | null): void {
    const done = [...this.drawings].find(([, drawing]) => drawing.requestId === requestId);
    if (done) {
      const [lifecycleId, { next }] = done;
      // Removed first, since `startDrawing` makes a new entry for the same lifecycle. Without one
      // that waits, the place is free and the next request is sent at once.
      this.drawings.delete(lifecycleId);
      if (next) this.startDrawing(next);
    }
    this.answer(requestId, null, error);
  }

  private endStream(id: string): void {
    const stream = this.streams.get(id);
    this.streams.delete(id);
    // The script doesn't wait for this, so a failure has nobody to go to and would otherwise be an
    // unhandled rejection.
    stream?.client.unsubscribe(stream.streamId).catch(() => undefined);
  }

  private startTimer(id: string, delay: number, isRepeated: boolean): void {
    // With 64 timers running, another isn't set, and a diagnostic says so. The script isn't
    // stopped for it.
    if (this.timers.size >= MAX_TIMERS) {
      this.say("error", `A live plugin has at most ${MAX_TIMERS} timers.`);
      return;
    }
    const ring = () => {
      // Removed before the script hears of it, so a callback can start its next timer even when
      // all 64 places were taken.
      if (!isRepeated) this.timers.delete(id);
      this.tell({ type: "timer", id });
    };
    // A delay of 0 becomes 10, and one of 250 stays as it is.
    const wait = Math.max(SHORTEST_DELAY_MS, delay);
    this.timers.set(id, isRepeated ? setInterval(ring, wait) : setTimeout(ring, wait));
  }
}

/** What the script is told of a request that failed: the contract's code, and a sentence. */
function requestFailure(error: unknown): LiveErrorRecord {
  // The host's own errors already have a code and a sentence for the script.
  if (error instanceof LivePluginEvaluatorError) return error.toDto();
  const { code, message, retryable } = error as { readonly [name: string]: unknown };
  // Looks at the table's own entries alone, so a code such as "toString", which every object
  // inherits, isn't taken for a known one.
  const isKnown = typeof code === "string" && Object.hasOwn(PLUGIN_ERRORS, code);
  // The message of an error without a known code is replaced by a general sentence, unless it is a
  // TypeError.
  const text = isKnown || error instanceof TypeError ? String(message) : "The live plugin API request failed.";
  const liveCode = code === "cancelled" ? "live.cancelled" : "live.activation-failed";
  // The request's own code goes along beside the live one, and the script sees it in preference
  // where the record has it. Anything but a plain true counts as not retryable.
  return new LivePluginEvaluatorError(liveCode, text, retryable === true, code).toDto();
}
