import type { PluginTimers } from "../host/timers";
import { LivePluginEvaluatorError, toLivePluginEvaluatorError } from "./evaluator-error";
import type { LiveMountEvent, LiveUiActionEvent } from "./ui-records";
import {
  type FromLiveWorker,
  LIVE_WORKER_PROTOCOL_VERSION,
  type LiveLifecyclePort,
  type LiveUiMethod,
  type ToLiveWorker,
  type Versioned,
} from "./worker/messages";

export interface LiveUiRequest {
  readonly lifecycleId: string;
  readonly method: LiveUiMethod;
  readonly params: unknown;
}

export interface LiveWorkerPorts {
  readonly createWorker: () => Worker;
  readonly timers: PluginTimers;
  /** Draws what a view wants to show. Throws when it can't be drawn. */
  onUiRequest(request: LiveUiRequest): void;
  onDiagnostic(level: string, message: string): void;
  /** What somebody asked for in a view went wrong, and the plug-in hasn't dealt with it. */
  onActionFailure(lifecycleId: string): void;
  /** The worker has ended, for this reason. */
  onClose(reason: LivePluginEvaluatorError): void;
}

/** How long a plug-in may take to start, to show a view and to let go of one. */
const TASK_MS = 10_000;
/** Reading a large script takes seconds where everything starts at once. One that runs on by itself ends sooner. */
const LOAD_MS = 60_000;

interface Task {
  readonly end: (error: LivePluginEvaluatorError | null) => void;
}

/** The window's end of the worker in which a live plug-in runs. */
export class LiveWorkerClient {
  private readonly worker: Worker;
  private readonly tasks = new Map<string, Task>();
  private readonly lifecycles = new Set<string>();
  private isClosed = false;

  constructor(private readonly ports: LiveWorkerPorts) {
    this.worker = ports.createWorker();
    this.worker.onmessage = ({ data }: MessageEvent<Versioned<FromLiveWorker>>) => this.receive(data);
    const fail = () => {
      this.close(new LivePluginEvaluatorError("live.worker-failed", "The live plugin worker failed."));
    };
    this.worker.onerror = fail;
    this.worker.onmessageerror = fail;
  }

  /** Reads a plug-in's code, without activating it. */
  load(source: string): Promise<void> {
    const late = "The live plugin worker did not load before its deadline.";
    return this.run(late, (requestId) => [{ type: "load", requestId, source }], LOAD_MS);
  }

  /** `controller` is the end of a port that asks for the plug-in itself. */
  activate(controller: LiveLifecyclePort): Promise<void> {
    const late = "The live plugin worker did not start before its deadline.";
    return this.run(late, (requestId) => [{ type: "activate", requestId, controller }, controller.port]);
  }

  attachLifecycle(lifecycle: LiveLifecyclePort): void {
    if (this.isClosed) throw new LivePluginEvaluatorError("live.cancelled", "The live plugin worker is closed.");
    this.lifecycles.add(lifecycle.lifecycleId);
    this.post({ type: "attach", ...lifecycle }, lifecycle.port);
  }

  async detachLifecycle(lifecycleId: string): Promise<void> {
    if (!this.lifecycles.delete(lifecycleId) || this.isClosed) return;
    const late = "The live plugin lifecycle did not detach before its deadline.";
    await this.run(late, (requestId) => [{ type: "detach", requestId, lifecycleId }]);
  }

  async mountLifecycle(event: LiveMountEvent): Promise<void> {
    if (this.isClosed || !this.lifecycles.has(event.instanceId)) {
      throw new LivePluginEvaluatorError("live.cancelled", "The live plugin lifecycle is not active.");
    }
    const late = "The live plugin view did not mount before its deadline.";
    await this.run(late, (requestId) => [{ type: "ui-mount", requestId, event }]);
  }

  dispatchAction(event: LiveUiActionEvent): void {
    if (this.isClosed) throw new LivePluginEvaluatorError("live.cancelled", "The live plugin worker is not active.");
    this.post({ type: "ui-action", event });
  }

  /** Has the worker do something. One that doesn't answer in time has stopped answering, and ends. */
  private run(
    late: string,
    build: (requestId: string) => readonly [ToLiveWorker, MessagePort?],
    limitMs = TASK_MS,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      if (this.isClosed) {
        reject(new LivePluginEvaluatorError("live.cancelled", "The live plugin worker is closed."));
        return;
      }
      const requestId = crypto.randomUUID();
      const expire = () => this.close(new LivePluginEvaluatorError("live.timeout", late, true));
      const timer = this.ports.timers.setTimeout(expire, limitMs);
      this.tasks.set(requestId, {
        end: (error) => {
          this.tasks.delete(requestId);
          this.ports.timers.clearTimeout(timer);
          if (error) reject(error);
          else resolve();
        },
      });
      this.post(...build(requestId));
    });
  }

  private post(message: ToLiveWorker, port?: MessagePort): void {
    this.worker.postMessage({ ...message, version: LIVE_WORKER_PROTOCOL_VERSION }, port ? [port] : []);
  }

  private receive(message: FromLiveWorker): void {
    if (this.isClosed) return;
    switch (message.type) {
      case "done":
        this.tasks.get(message.requestId)?.end(message.error && toLivePluginEvaluatorError(message.error));
        break;
      case "failure":
        this.close(toLivePluginEvaluatorError(message.error, "live.worker-failed"));
        break;
      case "action-failed":
        this.ports.onActionFailure(message.lifecycleId);
        break;
      case "diagnostic":
        this.ports.onDiagnostic(message.level, message.message);
        break;
      case "ui-request":
        this.post({ type: "ui-response", requestId: message.requestId, error: this.draw(message) });
    }
  }

  private draw(request: LiveUiRequest) {
    try {
      this.ports.onUiRequest(request);
      return null;
    } catch (error) {
      return toLivePluginEvaluatorError(error, "live.marshal-invalid").toDto();
    }
  }

  /** Ends the plug-in at once, wherever it is. */
  close(reason = new LivePluginEvaluatorError("live.cancelled", "The live plugin worker was closed.")): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.worker.terminate();
    for (const task of [...this.tasks.values()]) task.end(reason);
    this.ports.onClose(reason);
  }
}
