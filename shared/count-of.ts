/** A number of things: "1 meal", "2,000 meals", and "2 matches" with a plural that isn't regular. */
export function countOf(count: number, noun: string, plural = `${noun}s`): string {
  return `${count.toLocaleString()} ${count === 1 ? noun : plural}`;
}

/** Names what a work on many has left out: "“Plan”", or "3 notes, among them “Plan”,". */
export function nameOfRest(names: readonly string[], noun: string): string {
  const first = `“${names[0] || "Untitled"}”`;
  return names.length === 1 ? first : `${countOf(names.length, noun)}, among them ${first},`;
}

/** How far a work came before somebody ended it: "5 of 9 files, then stopped". `all` counts what was wanted. */
export function countUntilStop(done: number, all: string): string {
  return `${done.toLocaleString()} of ${all}, then stopped`;
}
