import type { Disposable } from "../../records/plugin-api/method-types";
import type { PluginJobRunContext } from "../../records/plugin-api/method-values";
import { PluginCodeError, type PluginHostError } from "../contracts/errors";
import { pluginError } from "../services/errors";
import { SANDBOX_PROTOCOL_LIMITS } from "./protocol/messages";

export interface SandboxStreamPorts {
  readonly id: string;
  /** Sends one event. Throws when it can't be sent. */
  send(sequence: number, snapshot: unknown): void;
  onDispose(): void;
}

type Checkpoint = PluginJobRunContext["checkpoint"];

interface Invocation {
  readonly id: string;
  /** Of a job: what it keeps for its next run. */
  readonly checkpoint: Checkpoint | null;
  /** What was refused last since it began. */
  refusal: PluginHostError | null;
  settle(error: Error | null): void;
}

/** Sends what changes to code in a cage, one event at a time. Who is slow misses values between, never the last. */
export class SandboxStream {
  private readonly queue: { readonly sequence: number; readonly snapshot: unknown }[] = [];
  private resource: Disposable | null = null;
  private sequence = 0;
  private awaited: number | null = null;
  private isActive = false;
  private isDisposed = false;
  private invocation: Invocation | null = null;

  constructor(private readonly ports: SandboxStreamPorts) {}

  get id(): string {
    return this.ports.id;
  }

  /** Keeps what feeds the stream. */
  setResource(resource: Disposable): void {
    this.resource = resource;
    if (this.isDisposed) resource.dispose();
  }

  publish(snapshot: unknown): void {
    if (this.isDisposed) return;
    this.sequence += 1;
    const isFull = this.queue.length >= SANDBOX_PROTOCOL_LIMITS.streamBufferedSnapshots;
    const left = isFull ? this.queue.pop()!.snapshot : null;
    // Names of what has changed say nothing of what had changed before.
    const told = isNameList(left) && isNameList(snapshot) ? [...new Set([...left, ...snapshot])] : snapshot;
    this.queue.push({ sequence: this.sequence, snapshot: told });
    this.flush();
  }

  /** To be called once the other end knows of the stream. */
  activate(): void {
    this.isActive = true;
    this.flush();
  }

  ack(sequence: number): void {
    if (sequence !== this.awaited) return;
    this.awaited = null;
    this.flush();
  }

  private flush(): void {
    if (!this.isActive || this.isDisposed || this.awaited !== null) return;
    const next = this.queue.shift();
    if (!next) return;
    this.awaited = next.sequence;
    try {
      this.ports.send(next.sequence, next.snapshot);
    } catch {
      this.dispose();
    }
  }

  /** Has the other end run something, and answers when it says that it has ended. */
  invoke(payload: object, signal: AbortSignal, checkpoint: Checkpoint | null = null): Promise<void> {
    if (this.isDisposed || signal.aborted) return Promise.reject(pluginError("cancelled"));
    if (this.invocation) return Promise.reject(pluginError("conflict", "This command is still running."));
    return new Promise((resolve, reject) => {
      const id = crypto.randomUUID();
      const cancel = () => {
        this.publish({ type: "cancel", invocationId: id });
        this.invocation?.settle(pluginError("cancelled"));
      };
      signal.addEventListener("abort", cancel, { once: true });
      this.invocation = {
        ...{ id, checkpoint, refusal: null },
        settle: (error) => {
          this.invocation = null;
          signal.removeEventListener("abort", cancel);
          if (error) reject(error);
          else resolve();
        },
      };
      this.publish({ type: "invoke", invocationId: id, ...payload });
    });
  }

  /** Null unless this stream runs that job now. */
  checkpointOf(invocationId: string): Checkpoint | null {
    return this.invocation?.id === invocationId ? this.invocation.checkpoint : null;
  }

  /** To be called when the other end was refused something: what it runs meanwhile may end because of that. */
  noteRefusal(refusal: PluginHostError): void {
    if (this.invocation) this.invocation.refusal = refusal;
  }

  /** Whether the invocation was this stream's. */
  complete(invocationId: string, isOk: boolean, problem?: string): boolean {
    if (this.invocation?.id !== invocationId) return false;
    this.invocation.settle(isOk ? null : (this.invocation.refusal ?? new PluginCodeError(problem)));
    return true;
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.queue.length = 0;
    this.invocation?.settle(pluginError("cancelled"));
    this.resource?.dispose();
    this.ports.onDispose();
  }
}

function isNameList(snapshot: unknown): snapshot is readonly string[] {
  return Array.isArray(snapshot) && snapshot.every((name) => typeof name === "string");
}
