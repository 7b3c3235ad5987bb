import { PluginHostError } from "../contracts/errors";
import type { PluginTimers } from "./timers";

export interface TimeLimit {
  readonly limitMs: number;
  readonly timers: PluginTimers;
  /** What the failure says when the time is over. */
  readonly code: string;
  readonly message: string;
  /** Ends the wait as well. */
  readonly signal?: AbortSignal;
}

/** Waits for work, but no longer than it may take. The work itself can't be stopped; nobody hears of it any more. */
export async function withTimeLimit<T>(work: Promise<T>, limit: TimeLimit): Promise<T> {
  const { limitMs, timers, code, message, signal } = limit;
  // Whatever ends the wait, a later failure of the work is nobody's.
  work.catch(() => undefined);
  let stop = () => {};
  const stopped = new Promise<never>((_, reject) => {
    const onTime = () => reject(new PluginHostError(code, message));
    const onAbort = () => reject(activationCancelled());
    const timer = limitMs > 0 ? timers.setTimeout(onTime, limitMs) : null;
    signal?.addEventListener("abort", onAbort, { once: true });
    stop = () => {
      if (timer !== null) timers.clearTimeout(timer);
      signal?.removeEventListener("abort", onAbort);
    };
    if (signal?.aborted) onAbort();
    else if (timer === null) onTime();
  });
  try {
    return await Promise.race([stopped, work]);
  } finally {
    stop();
  }
}

/** Somebody ended a plug-in before it was there, which is no fault of its own. */
export function activationCancelled(): PluginHostError {
  const message = "Plugin activation was cancelled because its scope stopped.";
  return new PluginHostError("plugin.activation-cancelled", message);
}
