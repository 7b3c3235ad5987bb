import { messageOf } from "../../shared/error-message";

type ToWorker<Request> =
  | { readonly id: number; readonly request: Request }
  /** Nobody waits for that answer any more. */
  | { readonly id: number; readonly cancelled: true };

/** Parts of a result as they come, then the rest of it, or why there is none. */
type FromWorker<Result, Part> = { readonly id: number } & (
  | { readonly part: Part }
  | { readonly result: Result }
  | { readonly failure: Readonly<Record<string, unknown>> }
);

export interface TaskContext<Part> {
  emit(part: Part): void;
  readonly signal: AbortSignal;
  /** Memory within the result that goes over in place of a copy. Copying large files holds the window up. */
  handOver(...bytes: readonly (Uint8Array | null)[]): void;
}

/** Makes a worker answer the requests that it is sent. */
export function answerTasks<Request, Result, Part = never>(
  work: (request: Request, context: TaskContext<Part>) => Result | Promise<Result>,
): void {
  const running = new Map<number, AbortController>();
  const send = (message: FromWorker<Result, Part>, transfer: Transferable[] = []) => postMessage(message, { transfer });
  addEventListener("message", async ({ data }: MessageEvent<ToWorker<Request>>) => {
    const { id } = data;
    if ("cancelled" in data) {
      running.get(id)?.abort();
      return;
    }
    const own = new AbortController();
    running.set(id, own);
    const memory = new Set<ArrayBuffer>();
    const context: TaskContext<Part> = {
      emit: (part) => send({ id, part }),
      signal: own.signal,
      handOver(...bytes) {
        for (const each of bytes) if (each) memory.add(each.buffer as ArrayBuffer);
      },
    };
    try {
      send({ id, result: await work(data.request, context) }, [...memory]);
    } catch (error) {
      send({ id, failure: describe(error) });
    } finally {
      running.delete(id);
    }
  });
}

/** Errors lose their own fields, such as a code, when they are sent as they are. */
function describe(error: unknown): Readonly<Record<string, unknown>> {
  const isPlain = ([, value]: [string, unknown]) => typeof value === "string" || typeof value === "number";
  const fields = Object.entries(error instanceof Error ? error : {}).filter(isPlain);
  const name = error instanceof Error ? error.name : "Error";
  return { ...Object.fromEntries(fields), name, message: messageOf(error) };
}

export interface TaskOptions<Part> {
  /** Calls the work off. The answer is then an `AbortError`. */
  readonly signal?: AbortSignal | null | undefined;
  /** What the worker takes over, in place of a copy. */
  readonly transfer?: Transferable[];
  onPart?(part: Part): void;
}

interface WaitingTask {
  onPart(part: unknown): void;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** A worker that is sent requests, so that the window never waits for them. It lives until it is ended. */
export class TaskWorker<Request> {
  private readonly worker: Worker;
  private readonly waiting = new Map<number, WaitingTask>();
  private lastId = 0;

  constructor(start: () => Worker) {
    this.worker = start();
    this.worker.onmessage = ({ data }: MessageEvent<FromWorker<unknown, unknown>>) => {
      const task = this.waiting.get(data.id);
      if ("part" in data) task?.onPart(data.part);
      else if ("result" in data) task?.resolve(data.result);
      else task?.reject(Object.assign(new Error(), data.failure));
    };
    this.worker.onerror = () => this.rejectAll(new Error("The work could not be started."));
  }

  async run<Result, Part = never>(
    request: Request,
    { signal, transfer = [], onPart }: TaskOptions<Part> = {},
  ): Promise<Result> {
    if (signal?.aborted) throw calledOff();
    const id = ++this.lastId;
    let cancel = () => {};
    try {
      return await new Promise<Result>((resolve, reject) => {
        this.waiting.set(id, {
          onPart: (part) => onPart?.(part as Part),
          resolve: (result) => resolve(result as Result),
          reject,
        });
        cancel = () => {
          this.post({ id, cancelled: true });
          reject(calledOff());
        };
        signal?.addEventListener("abort", cancel);
        this.post({ id, request }, transfer);
      });
    } finally {
      signal?.removeEventListener("abort", cancel);
      this.waiting.delete(id);
    }
  }

  /** Ends the worker, wherever it is. */
  end(): void {
    this.worker.terminate();
    this.rejectAll(calledOff());
  }

  private post(message: ToWorker<Request>, transfer: Transferable[] = []): void {
    this.worker.postMessage(message, transfer);
  }

  private rejectAll(error: Error): void {
    for (const { reject } of this.waiting.values()) reject(error);
  }
}

/** Bytes that can be handed over: a copy where others may still need what lies in the same memory. */
export function ownMemory(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const isAlone = bytes.length === bytes.buffer.byteLength && bytes.buffer instanceof ArrayBuffer;
  return isAlone ? (bytes as Uint8Array<ArrayBuffer>) : Uint8Array.from(bytes);
}

const calledOff = () => new DOMException("The work was called off.", "AbortError");

/** Hands one request to a worker of its own. */
export async function runTask<Request, Result, Part = never>(
  start: () => Worker,
  request: Request,
  options?: TaskOptions<Part>,
): Promise<Result> {
  const worker = new TaskWorker<Request>(start);
  try {
    return await worker.run<Result, Part>(request, options);
  } finally {
    worker.end();
  }
}
