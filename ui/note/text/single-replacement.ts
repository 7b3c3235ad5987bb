/** The engine compares parts of texts many times faster than their characters one by one. */
const PART_LENGTH = 4096;

/** The one change that turns a text into another, or null when they are the same. */
export function singleReplacementChange(
  before: string,
  after: string,
): { readonly from: number; readonly to: number; readonly insert: string } | null {
  if (before === after) return null;
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  const isSamePart = () => before.slice(from, from + PART_LENGTH) === after.slice(from, from + PART_LENGTH);
  while (from + PART_LENGTH <= shorter && isSamePart()) from += PART_LENGTH;
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1;
  let end = 0;
  const partBeforeEnd = (text: string) => text.slice(text.length - end - PART_LENGTH, text.length - end);
  while (end + PART_LENGTH <= shorter - from && partBeforeEnd(before) === partBeforeEnd(after)) end += PART_LENGTH;
  while (
    end < shorter - from &&
    before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)
  ) {
    end += 1;
  }
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) };
}
