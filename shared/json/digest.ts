import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { encodeParts, encodeText } from "../encode-text";
import { inSlices, partsOf } from "../slices";

const blank = sha256.create();
/** One for all: each has memory of its own, and after a large vault's thousands, clearing it holds up the window. */
const shared = sha256.create();

/** The SHA-256 of a text's UTF-8 bytes, or of bytes, as 64 lower-case hexadecimal digits. */
export function sha256Hex(content: string | Uint8Array): string {
  const bytes = typeof content === "string" ? encodeText(content) : content;
  return bytesToHex(blank._cloneInto(shared).update(bytes).digest());
}

/** Up to here, a digest is worked out sooner than another thread has been asked for it. */
const SMALL_BYTES = 4096;

/** The same digits, of many bytes worked out beside the caller's thread. */
export async function hashOf(bytes: Uint8Array): Promise<string> {
  if (bytes.length <= SMALL_BYTES) return sha256Hex(bytes);
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>));
  // In one go: a text put together digit by digit takes many times the space, and the index keeps one for each note.
  const digits: number[] = [];
  for (const byte of digest) digits.push(DIGITS.charCodeAt(byte >> 4), DIGITS.charCodeAt(byte & 15));
  return String.fromCharCode(...digits);
}

/** In characters. The bytes of a longer text would take the window's time only to be there. */
const LONG_TEXT = 256 * 1024;

/** The length and the SHA-256 of a text's UTF-8 bytes. A long text doesn't hold up the caller's thread. */
export async function digestOfText(text: string): Promise<{ readonly size: number; readonly sha256: string }> {
  if (text.length < LONG_TEXT) {
    const bytes = encodeText(text);
    return { size: bytes.length, sha256: await hashOf(bytes) };
  }
  const hash = sha256.create();
  let size = 0;
  const steps = encodeParts(text, (part) => {
    size += part.length;
    hash.update(part);
  });
  await inSlices(steps);
  return { size, sha256: bytesToHex(hash.digest()) };
}

/**
 * The same of a large file that is written again and again, or of several in a row: nothing is copied, and the caller's
 * thread is never held up.
 */
export async function hashInSlices(...files: readonly Uint8Array[]): Promise<string> {
  const hash = sha256.create();
  for (const bytes of files) await inSlices(partsOf(bytes, (part) => hash.update(part)));
  return bytesToHex(hash.digest());
}

/** The browser is faster than our own steps, but copies the bytes first, and the caller's thread waits for that. */
const MOST_COPIED = 4 * 1024 * 1024;

/** The same of a file, however long it is. */
export function hashOfFile(bytes: Uint8Array): Promise<string> {
  return bytes.length > MOST_COPIED ? hashInSlices(bytes) : hashOf(bytes);
}

const DIGITS = "0123456789abcdef";

/** How stored documents name a revision: "sha256:" and the digest. */
export function contentRevision(content: string | Uint8Array): string {
  return `sha256:${sha256Hex(content)}`;
}
