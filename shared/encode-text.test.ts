import { expect, it } from "vitest";
import { encodeText } from "./encode-text";

it.each([
  ["plain", "a"],
  ["with an emoji across the edge of a chunk", `${"a".repeat(65_534)}😀–`],
  ["with half an emoji at its end", `–${"a".repeat(65_534)}\ud83d`],
])("gives the encoder's own bytes for a large text %s", (_, part) => {
  const text = part.repeat(part.length === 1 ? 200_000 : 3);
  expect(Buffer.from(encodeText(text)).equals(new TextEncoder().encode(text))).toBe(true);
});
