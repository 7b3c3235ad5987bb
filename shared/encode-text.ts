import { inSlices } from "./slices";

const ASCII = /^[\0-\x7f]*$/;
/** One for all texts: whoever syncs a large vault would leave thousands for the browser to clear away. */
const encoder = new TextEncoder();

/**
 * Up to here, a plain text is written as quickly sign by sign. The encoder would make the text itself the browser's own,
 * and the paths of a large vault would then hold up the window each time that its memory is cleared.
 */
const SHORT = 256;

/** The bytes that are written to count them. */
const CHUNK = 1 << 16;
const scratch = new Uint8Array(3 * CHUNK);

/**
 * The bytes of a text in UTF-8. For a large text this holds up the window far less than the encoder's own `encode`,
 * which doesn't know beforehand how many there will be.
 */
export function encodeText(text: string): Uint8Array<ArrayBuffer> {
  if (text.length < CHUNK) return (text.length <= SHORT && encodePlain(text)) || encoder.encode(text);
  const bytes = new Uint8Array(ASCII.test(text) ? text.length : byteLength(text));
  encoder.encodeInto(text, bytes);
  return bytes;
}

/** Null where a letter takes more than one byte. */
function encodePlain(text: string): Uint8Array<ArrayBuffer> | null {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code > 0x7f) return null;
    bytes[at] = code;
  }
  return bytes;
}

function byteLength(text: string): number {
  let length = 0;
  for (const part of partsOfText(text)) length += encoder.encodeInto(part, scratch).written;
  return length;
}

function* partsOfText(text: string): Generator<string, void, void> {
  for (let at = 0; at < text.length; ) {
    let end = Math.min(text.length, at + CHUNK - 1);
    // Both halves of an emoji belong into one chunk.
    if (end < text.length && (text.charCodeAt(end) & 0xfc00) === 0xdc00) end += 1;
    yield text.slice(at, end);
    at = end;
  }
}

/** Goes through the same bytes part by part, without room for all of them. Each part is good until the next step. */
export function* encodeParts(text: string, work: (part: Uint8Array) => void): Generator<void, void, void> {
  for (const part of partsOfText(text)) {
    work(scratch.subarray(0, encoder.encodeInto(part, scratch).written));
    yield;
  }
}

/** In characters. Shorter texts are encoded before anybody notices. */
const LONG_TEXT = 256 * 1024;

/** The bytes of a text that may be very long, while the window goes on. */
export async function encodeInSlices(text: string): Promise<Uint8Array<ArrayBuffer>> {
  if (text.length < LONG_TEXT) return encodeText(text);
  let length = 0;
  const count = encodeParts(text, (part) => {
    length += part.length;
  });
  await inSlices(count);
  const bytes = new Uint8Array(length);
  let at = 0;
  const fill = encodeParts(text, (part) => {
    bytes.set(part, at);
    at += part.length;
  });
  await inSlices(fill);
  return bytes;
}
