import { isAcceptedInkRecord } from "../records/validate";

/**
 * Estimates the memory that a value holds. What stands in it several times counts once. Stops at the limit, so that
 * measuring something huge costs no more than measuring the limit.
 */
export function estimateRetainedBytes(value: unknown, limit: number): number {
  const seen = new Set<object>();
  let sum = 0;
  const pending: unknown[] = [value];
  while (pending.length > 0 && sum <= limit) {
    const next = pending.pop();
    if (typeof next !== "object" || next === null) {
      sum += scalarBytes(next);
      continue;
    }
    if (seen.has(next)) continue;
    seen.add(next);
    if (isAcceptedInkRecord(next)) {
      sum += recordBytes(next);
    } else if (Array.isArray(next)) {
      sum += 64 + 8 * next.length;
      for (const item of next) pending.push(item);
    } else {
      sum += 64;
      for (const [key, member] of Object.entries(next)) {
        sum += 16 + 2 * key.length;
        pending.push(member);
      }
    }
  }
  return Math.min(sum, limit + 1);
}

function scalarBytes(value: unknown): number {
  return typeof value === "string" ? 16 + 2 * value.length : 8;
}

const knownBytes = new WeakMap<object, number>();

/** Records of a sheet never change and share nothing, so each is measured once. */
function recordBytes(record: object): number {
  let bytes = knownBytes.get(record);
  if (bytes === undefined) {
    bytes = deepBytes(record);
    knownBytes.set(record, bytes);
  }
  return bytes;
}

function deepBytes(value: unknown): number {
  if (typeof value !== "object" || value === null) return scalarBytes(value);
  if (Array.isArray(value)) {
    let sum = 64 + 8 * value.length;
    for (const item of value) sum += deepBytes(item);
    return sum;
  }
  let sum = 64;
  for (const [key, member] of Object.entries(value)) sum += 16 + 2 * key.length + deepBytes(member);
  return sum;
}
