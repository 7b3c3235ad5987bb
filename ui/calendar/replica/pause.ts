import type { ConnectivitySignal } from "../../sync/account/signals";
import { FIRST_RETRY_MS, MAX_COUNTED_FAILURES } from "./constants";

/** Resolves after some time, or at once when the network comes back or the run ends. */
export function pause(ms: number, signal: AbortSignal, network: ConnectivitySignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      leave();
      signal.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    const leave = network.subscribe((isOnline) => isOnline && end());
    signal.addEventListener("abort", end);
    if (signal.aborted) end();
  });
}

/** The time before the next try, somewhat different on each device so that they don't all come at once. */
export function retryDelay(failures: number, longest: number, random: () => number): number {
  const base = FIRST_RETRY_MS * 2 ** (Math.min(failures, MAX_COUNTED_FAILURES) - 1);
  return Math.floor(Math.min(base, longest) * (0.75 + 0.5 * random()));
}
