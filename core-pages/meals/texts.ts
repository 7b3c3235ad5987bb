/** "1 meal", "2 meals" */
export function countOf(count: number, noun: string): string {
  // Only exactly 1 drops the "s": 0 gives "0 meals".
  return `${count} ${noun}${count === 1 ? "" : "s"}`;
}
