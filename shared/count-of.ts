/** A number of things: "1 meal", "2,000 meals", and "2 matches" with a plural that isn't regular. */
export function countOf(count: number, noun: string, plural = `${noun}s`): string {
  return `${count.toLocaleString()} ${count === 1 ? noun : plural}`;
}

/** How far a work came before somebody ended it: "5 of 9 files, then stopped". `all` counts what was wanted. */
export function countUntilStop(done: number, all: string): string {
  return `${done.toLocaleString()} of ${all}, then stopped`;
}
