/*
 * Pins down how the beginning of a file is decoded, and at which byte the search for zeros ends.
 */
import { expect, it } from "vitest";
import { decodeTextBytes, looksBinary } from "./decode-text";

const utf8 = (text: string) => new TextEncoder().encode(text);

it.each([
  ["whole", utf8("abcd"), { text: "abcd", truncated: false, lossy: false }],
  ["longer than the cap", utf8("abcde"), { text: "abcd", truncated: true, lossy: false }],
  ["cut within a character", utf8("abc😀"), { text: "abc", truncated: true, lossy: false }],
  ["with a byte-order mark", utf8("\uFEFFa"), { text: "a", truncated: false, lossy: false }],
  ["in another encoding", Uint8Array.of(97, 0xe9, 98), { text: "a\uFFFDb", truncated: false, lossy: true }],
  ["ending in half a character", Uint8Array.of(97, 0xc3), { text: "a\uFFFD", truncated: false, lossy: true }],
])("reads a text %s", (_, bytes, result) => {
  // With a cap of 4, "abc😀" (7 bytes) loses all but the first byte of its last character, while
  // the byte-order mark and "a" fit exactly.
  expect(decodeTextBytes(bytes, 4)).toEqual(result);
});

it("takes only the beginning of a file for a sign of what it is", () => {
  const bytes = new Uint8Array(5000).fill(65);
  // Index 4096 is the first one outside the searched part, 4095 the last one inside.
  bytes[4096] = 0;
  expect(looksBinary(bytes)).toBe(false);
  bytes[4095] = 0;
  expect(looksBinary(bytes)).toBe(true);
});
