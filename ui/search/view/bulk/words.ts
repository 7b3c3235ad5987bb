/**
 * Puts a count into words: 1 gives "1 file", 0 gives "0 files".
 */
export function countFiles(count: number): string {
  return `${count} file${count === 1 ? "" : "s"}`;
}
