/**
 * Lets everything that waits on the event loop run first. Browsers hold nested timers back for 4 ms each, a
 * message comes through at once.
 */
export function nextTurn(): Promise<void> {
  // A channel costs a window far more, and the garbage collector closes thousands of them in a single pause.
  const { scheduler } = globalThis as { scheduler?: { postTask(task: () => void): Promise<void> } };
  if (scheduler) return scheduler.postTask(() => {});
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/** The same, but also lets whatever comes meanwhile run first. */
export function idleTurn(): Promise<void> {
  const { scheduler } = globalThis as { scheduler?: { postTask(task: () => void, options: object): Promise<void> } };
  return scheduler ? scheduler.postTask(() => {}, { priority: "background" }) : nextTurn();
}

/** In characters. One pass over a text of this length takes some milliseconds. */
const LONG_TEXT = 200_000;

/** Between two passes over a long text, the person's keys get their turn. */
export async function nextTurnIfLong(text: string): Promise<void> {
  if (text.length > LONG_TEXT) await nextTurn();
}
