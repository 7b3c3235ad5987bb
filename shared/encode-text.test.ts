/*
 * Compares both ways of encoding, and the digest, with what the platform's encoder and hash give.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { encodeInSlices, encodeText } from "./encode-text";
import { digestOfText } from "./json/digest";

it.each([
  ["plain", "a"],
  ["with an emoji across the edge of a chunk", `${"a".repeat(65_534)}😀–`],
  ["with half an emoji at its end", `–${"a".repeat(65_534)}\ud83d`],
])("gives the encoder's own bytes, and their digest, for a large text %s", async (_, part) => {
  // In the second text the first part would end at 65,535, between the emoji's halves, and has to
  // reach 65,536 instead.
  const text = part.repeat(part.length === 1 ? 200_000 : 3);
  const bytes = new TextEncoder().encode(text);
  expect(Buffer.from(encodeText(text)).equals(bytes)).toBe(true);
  expect(Buffer.from(await encodeInSlices(text)).equals(bytes)).toBe(true);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  expect(await digestOfText(text)).toEqual({ size: bytes.length, sha256 });
});
