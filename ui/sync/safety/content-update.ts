import { concatBytes } from "@noble/hashes/utils.js";

/** Longer files always go whole: whoever puts updates together has all of it in memory. */
export const MAX_UPDATED_BYTES = 8 * 1024 * 1024;

/** To say where a shorter stretch comes from takes as much as the stretch itself. */
const SHORTEST_COPY = 24;

/** A stretch of the content before, or so many new bytes. */
type Part = readonly [start: number, end: number] | number;

/**
 * What makes one content out of another, line by line. It holds the new lines, and names those that are still there,
 * wherever they are by now.
 */
export function encodeUpdate(before: Uint8Array, after: Uint8Array): Uint8Array {
  const [old, lines] = [linesOf(before), linesOf(after)];
  const places = new Map<string, number>();
  for (const [index, { text }] of old.entries()) if (!places.has(text)) places.set(text, index);
  const copies: { readonly at: number; readonly from: number; length: number }[] = [];
  let next = 0;
  for (const { text, start, end } of lines) {
    const place = old[next]?.text === text ? next : places.get(text);
    if (place === undefined) continue;
    const { start: from } = old[place]!;
    const last = copies.at(-1);
    if (last && last.at + last.length === start && last.from + last.length === from) last.length += end - start;
    else copies.push({ at: start, from, length: end - start });
    next = place + 1;
  }
  const parts: Part[] = [];
  const added: Uint8Array[] = [];
  let done = 0;
  const addUpTo = (end: number) => {
    if (end === done) return;
    parts.push(end - done);
    added.push(after.subarray(done, end));
  };
  for (const { at, from, length } of copies) {
    if (length < SHORTEST_COPY) continue;
    addUpTo(at);
    parts.push([from, from + length]);
    done = at + length;
  }
  addUpTo(after.length);
  return concatBytes(new TextEncoder().encode(`${JSON.stringify(parts)}\n`), ...added);
}

/** Throws for an update that wasn't made for this content. */
export function applyUpdate(before: Uint8Array, update: Uint8Array): Uint8Array {
  const headEnd = update.indexOf(NEWLINE);
  const parts: unknown = JSON.parse(new TextDecoder().decode(update.subarray(0, headEnd)));
  if (!Array.isArray(parts) || !parts.every(isPart)) throw new TypeError("This is no update.");
  let [at, size] = [headEnd + 1, 0];
  const pieces = parts.map((part: Part) => {
    const piece = typeof part === "number" ? update.subarray(at, at + part) : before.subarray(...part);
    const length = typeof part === "number" ? part : part[1] - part[0];
    if (typeof part === "number") at += part;
    size += length;
    if (piece.length !== length || size > MAX_UPDATED_BYTES) throw new RangeError("The update is of another content.");
    return piece;
  });
  return concatBytes(...pieces);
}

const NEWLINE = 10;

function isPart(part: unknown): part is Part {
  const isPlace = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;
  return isPlace(part) || (Array.isArray(part) && part.length === 2 && part.every(isPlace) && part[0] <= part[1]);
}

/** Each with its end. One character stands for one byte, whatever the bytes mean. */
function linesOf(bytes: Uint8Array): { readonly text: string; readonly start: number; readonly end: number }[] {
  const text = new TextDecoder("latin1").decode(bytes);
  const lines = [];
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf("\n", start) + 1 || text.length;
    lines.push({ text: text.slice(start, end), start, end });
    start = end;
  }
  return lines;
}
