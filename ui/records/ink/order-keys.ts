import { compareText } from "../../../shared/json/values";
import { INK_LIMITS } from "./constants";
import { InkCommandError } from "./errors";

// Records stand in the order of their keys, so that one can be put between two others without touching them. A key
// reads as a fraction: its characters are the digits after the point. Files hold these keys: the digits never change.

const DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
const BASE = DIGITS.length;
const ZERO = DIGITS[0]!;

export interface OrderedRecord {
  readonly id: string;
  readonly orderKey: string;
}

export interface SiblingKeyAllocation {
  /** The key of the new record. */
  readonly orderKey: string;
  /** New keys for all siblings; empty unless there was no room between the neighbours. */
  readonly rekeys: readonly OrderedRecord[];
}

export function isOrderKey(value: unknown): value is string {
  return typeof value === "string" && value.length <= INK_LIMITS.orderKeyLength && /^[\dA-Za-z]+$/.test(value);
}

/** The order of siblings on every device. */
export function compareInkSiblings(a: OrderedRecord, b: OrderedRecord): number {
  return compareText(a.orderKey, b.orderKey) || compareText(a.id, b.id);
}

/** A key between two others, either of which may be missing, or null when there is no room for one. */
export function orderKeyBetween(lower?: string | null, upper?: string | null): string | null {
  for (const bound of [lower, upper]) {
    if (bound !== null && bound !== undefined && !isOrderKey(bound)) {
      throw new InkCommandError("Invalid order-key boundary");
    }
  }
  if (lower && upper && lower >= upper) return null;
  const key = upper?.endsWith(ZERO) ? upper.slice(0, -1) : midpointOrderKey(lower ?? "", upper ?? null);
  return isOrderKey(key) && (!lower || key > lower) && (!upper || key < upper) ? key : null;
}

/** The short key near the middle of two fractions. Without an upper one the middle to 1 is taken. */
export function midpointOrderKey(lower: string, upper: string | null = null): string {
  let prefix = "";
  let low = lower;
  let high = upper;
  while (true) {
    if (high !== null) {
      let common = 0;
      while (common < high.length && (low[common] ?? ZERO) === high[common]) common += 1;
      prefix += high.slice(0, common);
      low = low.slice(common);
      high = high.slice(common);
    }
    const from = low === "" ? 0 : digitValue(low[0]!);
    const to = high === null || high === "" ? BASE : digitValue(high[0]!);
    if (to - from > 1) return prefix + DIGITS[Math.round((from + to) / 2)]!;
    if (high !== null && high.length > 1) return prefix + high[0]!;
    prefix += DIGITS[from]!;
    low = low.slice(1);
    high = null;
  }
}

/** How many digits count on when records are added one after the other: enough for millions of them. */
const COUNTED_DIGITS = 4;

/**
 * A key after all others. Writing goes on and on at the end, where halving the room that is left would soon need very
 * long keys.
 */
export function orderKeyAfter(last: string | null | undefined): string | null {
  if (!last) return orderKeyBetween();
  const digits = Array.from({ length: COUNTED_DIGITS }, (_, at) => digitValue(last[at] ?? ZERO));
  let at = COUNTED_DIGITS - 1;
  while (at >= 0 && digits[at] === BASE - 1) at -= 1;
  if (at < 0) return orderKeyBetween(last);
  // The digits that run over start again at 1: nothing would fit before a key that ends in zero.
  return digits.map((digit, index) => DIGITS[index < at ? digit : index === at ? digit + 1 : 1]!).join("");
}

/** So many keys in order, with equal room around each. */
export function spreadOrderKeys(count: number): readonly string[] {
  if (!(count > 0)) return Object.freeze([]);
  let width = 1;
  while (BASE ** width < (count + 1) * BASE) width += 1;
  const span = BASE ** width;
  return Object.freeze(
    Array.from({ length: count }, (_, index) => {
      let rest = Math.floor(((index + 1) * span) / (count + 1));
      let key = "";
      for (let digit = 0; digit < width; digit++) {
        key = DIGITS[rest % BASE]! + key;
        rest = Math.floor(rest / BASE);
      }
      // Nothing would fit before a key that ends in zero.
      return key.endsWith(ZERO) ? key + DIGITS[1]! : key;
    }),
  );
}

/** So many keys in order between two others, or null when there is no room for all of them. */
export function orderKeysBetween(
  lower: string | null | undefined,
  upper: string | null | undefined,
  count: number,
): readonly string[] | null {
  if (count <= 0) return Object.freeze([]);
  const middle = orderKeyBetween(lower, upper);
  if (middle === null) return null;
  const before = orderKeysBetween(lower, middle, Math.floor((count - 1) / 2));
  const after = orderKeysBetween(middle, upper, Math.ceil((count - 1) / 2));
  return before && after && Object.freeze([...before, middle, ...after]);
}

/** The key of a new record before a sibling, or after all of them. */
export function allocateSiblingKey(siblings: readonly OrderedRecord[], beforeId?: string | null): SiblingKeyAllocation {
  const isList =
    Array.isArray(siblings) &&
    siblings.length <= INK_LIMITS.strokes &&
    new Set(siblings.map((sibling) => sibling?.id)).size === siblings.length;
  if (!isList) throw new InkCommandError("Invalid sibling list");
  if (!siblings.every((sibling) => isOrderKey(sibling?.orderKey)))
    throw new InkCommandError("Invalid sibling order key");
  const ordered = [...siblings].sort(compareInkSiblings);
  const hasNeighbor = beforeId !== undefined && beforeId !== null;
  const position = hasNeighbor ? ordered.findIndex(({ id }) => id === beforeId) : ordered.length;
  if (position < 0) throw new InkCommandError("Missing insertion neighbor");
  const orderKey = orderKeyBetween(ordered[position - 1]?.orderKey, ordered[position]?.orderKey);
  if (orderKey !== null) return Object.freeze({ orderKey, rekeys: Object.freeze([]) });
  const keys = spreadOrderKeys(ordered.length + 1);
  const rekeys = ordered.map(({ id }, index) =>
    Object.freeze({ id, orderKey: keys[index < position ? index : index + 1]! }),
  );
  return Object.freeze({ orderKey: keys[position]!, rekeys: Object.freeze(rekeys) });
}

function digitValue(digit: string): number {
  return DIGITS.indexOf(digit);
}
