/**
 * Lets everything that waits on the event loop run first. Browsers hold nested timers back for 4 ms each, a
 * message comes through at once.
 */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
