import type { PowerEvents } from "./ports";

const TICK_MS = 1_000;
const SLEPT_MS = 3_500;

/** Tells a wake from sleep by the wall clock, which runs on while timers stand still. */
export function createPowerEvents(now: () => number = Date.now): PowerEvents & { stop(): void } {
  const listeners = new Set<() => void>();
  let last = now();
  const timer = setInterval(() => {
    const time = now();
    const slept = time - last > SLEPT_MS;
    last = time;
    if (slept) for (const listener of [...listeners]) listener();
  }, TICK_MS);
  timer.unref();
  return {
    onResume(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    stop: () => clearInterval(timer),
  };
}
