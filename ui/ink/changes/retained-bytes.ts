import { isAcceptedInkRecord } from "../records/validate";

/**
 * Estimates the memory that a value holds. What stands in it several times counts once. Stops at the limit, so that
 * measuring something huge costs no more than measuring the limit.
 */
export function estimateRetainedBytes(value: unknown, limit: number): number {
  const seen = new Set<object>();
  const lists: (readonly object[])[] = [];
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
    } else if (isRecordList(next)) {
      sum += 64 + 8 * next.length + newRecordBytes(next, lists);
      lists.push(next);
    } else if (isTextList(next)) {
      sum += textListBytes(next);
    } else if (Array.isArray(next)) {
      sum += 64 + 8 * next.length;
      for (const item of next) pending.push(item);
    } else {
      sum += 64;
      // The last one is taken first: what stood before an edit is measured before what stands after it.
      for (const [key, member] of Object.entries(next).reverse()) {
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

/** Short lists are walked like anything else. */
const LONG_LIST = 64;

function isRecordList(value: object): value is readonly object[] {
  return (
    Array.isArray(value) && value.length > LONG_LIST && typeof value[0] === "object" && isAcceptedInkRecord(value[0])
  );
}

function isTextList(value: object): value is readonly string[] {
  return Array.isArray(value) && value.length > LONG_LIST && typeof value[0] === "string";
}

function textListBytes(list: readonly string[]): number {
  let bytes = knownBytes.get(list);
  if (bytes === undefined) {
    bytes = 64 + 8 * list.length;
    for (const text of list) bytes += scalarBytes(text);
    knownBytes.set(list, bytes);
  }
  return bytes;
}

/**
 * What the records of a list hold that stand in no list before it. The lists of a page before and after an edit, and
 * those of the next edit, differ in a few places only.
 */
function newRecordBytes(list: readonly object[], before: readonly (readonly object[])[]): number {
  const sumOf = (records: readonly object[]) => records.reduce((sum, record) => sum + recordBytes(record), 0);
  const similar = before.find((other) => other[0] === list[0]);
  if (!similar) {
    const bytes = knownBytes.get(list) ?? sumOf(list);
    knownBytes.set(list, bytes);
    return bytes;
  }
  const limit = Math.min(similar.length, list.length);
  let start = 0;
  while (start < limit && similar[start] === list[start]) start += 1;
  let end = 0;
  while (end < limit - start && similar[similar.length - 1 - end] === list[list.length - 1 - end]) end += 1;
  const added = list.slice(start, list.length - end);
  const removed = similar.slice(start, similar.length - end);
  knownBytes.set(list, (knownBytes.get(similar) ?? sumOf(similar)) - sumOf(removed) + sumOf(added));
  const shared = new Set(removed);
  return sumOf(added.filter((record) => !shared.has(record)));
}
