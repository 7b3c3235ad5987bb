const DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

/** Texts that sort between two others, in their order. Null is the end, the empty text the beginning. */
export function ranksBetween(before: string, after: string | null, count: number): string[] {
  if (count <= 0) return [];
  const middle = rankBetween(before, after);
  const left = Math.floor((count - 1) / 2);
  return [...ranksBetween(before, middle, left), middle, ...ranksBetween(middle, after, count - 1 - left)];
}

/** Never ends in the first digit: before such a text there would be no room. */
function rankBetween(before: string, after: string | null): string {
  let rank = "";
  let isBelow = after !== null;
  for (let at = 0; ; at += 1) {
    const low = at < before.length ? DIGITS.indexOf(before[at]!) : 0;
    const high = isBelow && after !== null && at < after.length ? DIGITS.indexOf(after[at]!) : DIGITS.length;
    const middle = Math.floor((low + high) / 2);
    if (middle > low) return rank + DIGITS[middle];
    rank += DIGITS[low];
    if (low < high) isBelow = false;
  }
}
