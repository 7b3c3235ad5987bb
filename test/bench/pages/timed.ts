export interface Passage {
  readonly ms: number;
  /** The longest time in which the page could do nothing else. */
  readonly blocked: number;
}

/** Runs the work, and looks all the while whether the page can do anything else. */
export async function timed(work: () => Promise<unknown>): Promise<Passage> {
  const start = performance.now();
  let [last, blocked] = [start, 0];
  const look = () => {
    const now = performance.now();
    blocked = Math.max(blocked, now - last);
    last = now;
  };
  const timer = setInterval(look, 5);
  await work();
  clearInterval(timer);
  look();
  return { ms: last - start, blocked };
}
