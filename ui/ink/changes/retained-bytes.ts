import type { InkChange } from "../contracts/change";

/**
 * Estimates the memory that changes take for themselves. What an edit depends on, which may be every stroke of a page,
 * the sheet holds as well: of that only the lists count.
 */
export function estimateRetainedBytes(changes: readonly InkChange[]): number {
  const lists = new Set<readonly unknown[]>();
  let sum = 0;
  for (const { changes: entries, scope, beforeGuard, afterGuard } of changes) {
    for (const { before, after } of entries) sum += bytesOf(before) + bytesOf(after);
    for (const part of [scope, beforeGuard, afterGuard]) {
      for (const member of Object.values(part)) if (Array.isArray(member)) lists.add(member);
    }
  }
  for (const { length } of lists) sum += 64 + 8 * length;
  return sum;
}

function bytesOf(value: unknown): number {
  if (typeof value === "string") return 16 + 2 * value.length;
  if (typeof value !== "object" || value === null) return 8;
  if (Array.isArray(value) && typeof value[0] === "number") return 64 + 8 * value.length;
  let sum = 64;
  for (const [key, member] of Object.entries(value)) sum += 16 + 2 * key.length + bytesOf(member);
  return sum;
}
