import type { EngineProcess, FromEngine, ToEngine } from "./engine-protocol";

export const REPLY_TIMEOUT_MS = 30_000;

/** Why the engine didn't do what it was asked. The code is all that the interface learns. */
export class EngineRequestError extends Error {
  override readonly name = "EngineRequestError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

interface PendingReply {
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: EngineRequestError) => void;
  readonly timer: NodeJS.Timeout;
}

type AskEngine = ToEngine & { readonly id: number };
type WithoutId<Message> = Message extends unknown ? Omit<Message, "id"> : never;

/** One process of the engine, from its start to its end. */
export class EngineConnection {
  /** Fails when the engine doesn't get as far as to hear requests. */
  readonly ready: Promise<void>;
  private readonly pending = new Map<number, PendingReply>();
  private nextReplyId = 1;
  private settleStart: { readonly resolve: () => void; readonly reject: (error: Error) => void } | null = null;

  constructor(
    readonly process: EngineProcess,
    onExit: () => void,
  ) {
    this.ready = new Promise<void>((resolve, reject) => {
      this.settleStart = { resolve, reject };
    });
    // Whoever waits for the start hears of its failure. There may be nobody.
    this.ready.catch(() => {});
    const timer = setTimeout(() => {
      this.settleStart?.reject(new Error("The engine did not start."));
      // Otherwise the next request would wait for it as well.
      process.kill();
    }, REPLY_TIMEOUT_MS);
    this.ready.then(
      () => clearTimeout(timer),
      () => clearTimeout(timer),
    );
    process.onMessage((message) => this.receive(message));
    process.onExit(() => {
      this.fail();
      onExit();
    });
  }

  send(message: ToEngine): void {
    this.process.postMessage(message);
  }

  request(message: WithoutId<AskEngine>): Promise<unknown> {
    const id = this.nextReplyId++;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pending.delete(id);
        reject(new EngineRequestError("timeout", "The engine did not answer."));
      }, REPLY_TIMEOUT_MS);
      this.pending.set(id, { resolve, reject, timer });
      this.process.postMessage({ ...message, id } as AskEngine);
    });
  }

  dispose(): void {
    this.process.kill();
    this.fail();
  }

  private receive(message: FromEngine): void {
    if (message.type === "ready") {
      this.settleStart?.resolve();
      return;
    }
    const reply = this.pending.get(message.id);
    if (!reply) return;
    this.pending.delete(message.id);
    clearTimeout(reply.timer);
    if (message.code === undefined) reply.resolve(message.value);
    else reply.reject(new EngineRequestError(message.code, "Request failed."));
  }

  private fail(): void {
    this.settleStart?.reject(new Error("The engine stopped."));
    for (const { reject, timer } of this.pending.values()) {
      clearTimeout(timer);
      reject(new EngineRequestError("engine-crashed", "The engine stopped."));
    }
    this.pending.clear();
  }
}
