import { messageOf } from "../../shared/error-message";

/** What a worker sends: parts of its result as they come, then the rest of it, or why there is none. */
type TaskMessage<Result, Part> =
  { readonly part: Part } | { readonly result: Result } | { readonly failure: Readonly<Record<string, unknown>> };

/** Makes a worker answer the one request that it is started for. */
export function answerTask<Request, Result, Part = never>(
  work: (request: Request, emit: (part: Part) => void) => Result | Promise<Result>,
): void {
  const send = (message: TaskMessage<Result, Part>) => postMessage(message);
  addEventListener("message", async ({ data }: MessageEvent<Request>) => {
    try {
      send({ result: await work(data, (part) => send({ part })) });
    } catch (error) {
      send({ failure: describe(error) });
    }
  });
}

/** Errors lose their own fields, such as a code, when they are sent as they are. */
function describe(error: unknown): Readonly<Record<string, unknown>> {
  const fields = Object.entries(error instanceof Error ? error : {}).filter(([, value]) => typeof value === "string");
  const name = error instanceof Error ? error.name : "Error";
  return { ...Object.fromEntries(fields), name, message: messageOf(error) };
}

export interface TaskOptions<Part> {
  /** Ends the worker. The answer is then an `AbortError`. */
  readonly signal?: AbortSignal | null | undefined;
  onPart?(part: Part): void;
}

/** Hands work to a worker of its own, so that the window never waits for it, and ends the worker afterwards. */
export async function runTask<Request, Result, Part = never>(
  start: () => Worker,
  request: Request,
  { signal, onPart }: TaskOptions<Part> = {},
): Promise<Result> {
  const aborted = () => new DOMException("The work was called off.", "AbortError");
  if (signal?.aborted) throw aborted();
  const worker = start();
  let onAbort = () => {};
  try {
    return await new Promise<Result>((resolve, reject) => {
      onAbort = () => reject(aborted());
      signal?.addEventListener("abort", onAbort);
      worker.onmessage = ({ data }: MessageEvent<TaskMessage<Result, Part>>) => {
        if ("part" in data) onPart?.(data.part);
        else if ("result" in data) resolve(data.result);
        else reject(Object.assign(new Error(), data.failure));
      };
      worker.onerror = () => reject(new Error("The work could not be started."));
      worker.postMessage(request);
    });
  } finally {
    signal?.removeEventListener("abort", onAbort);
    worker.terminate();
  }
}
