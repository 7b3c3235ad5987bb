// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { decodeNoteText, decodeUtf8 } from "./decode-utf8";

/**
 * Keeps a leading byte-order mark in its result, as `decodeUtf8` does; otherwise the two would
 * differ on marked texts.
 */
const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

function platformText(bytes: Uint8Array): string | null {
  try {
    return strict.decode(bytes);
  } catch {
    return null;
  }
}

it("takes and refuses what the platform's decoder does, at every edge of the encoding", () => {
  // Neighbours here lie on both sides of a limit: after 0xed, a second byte of 0x9f still gives
  // U+D7FF, while 0xa0 would begin the surrogates.
  const edges = [
    0, 0x7f, 0x80, 0x8f, 0x90, 0x9f, 0xa0, 0xbf, 0xc1, 0xc2, 0xdf, 0xe0, 0xed, 0xef, 0xf0, 0xf4, 0xf5, 0xf8,
  ];
  let sequences: number[][] = [[]];
  const different: number[][] = [];
  for (let length = 1; length <= 4; length += 1) {
    // Each round lengthens all sequences of the last by one byte: 18, 324, 5832, then 104,976.
    sequences = sequences.flatMap((start) => edges.map((byte) => [...start, byte]));
    for (const sequence of sequences) {
      const bytes = Uint8Array.from(sequence);
      if (decodeUtf8(bytes) !== platformText(bytes)) different.push(sequence);
    }
  }
  expect(different).toEqual([]);
});

it.each([0, 1, 500, 5000])("reads %i lines of many scripts, with and without a byte-order mark", (lines) => {
  // Twelve bytes a line: with the mark, 500 lines make 6003 bytes and stay below
  // `MAX_SHORT_BYTES`, 5000 exceed it.
  const text = "aé東🌍\r\n".repeat(lines);
  const marked = new TextEncoder().encode(`\ufeff${text}`);
  expect([decodeUtf8(marked), decodeNoteText(marked)]).toEqual([`\ufeff${text}`, text]);
  // 0xe9 announces two more bytes that never come. With no lines, only the mark keeps
  // `decodeOtherText` from turning to windows-1252.
  const broken = Uint8Array.from([...marked, 0xe9]);
  expect([decodeUtf8(broken), decodeNoteText(broken)]).toEqual([null, `${text}\ufffd`]);
});

it.each([
  ["Western Windows", [0x47, 0x72, 0xfc, 0xdf, 0x65, 0x20, 0x80, 0x9f], "Grüße €Ÿ"],
  ["UTF-16", [0xff, 0xfe, 0x47, 0, 0xfc, 0], "Gü"],
  ["UTF-16 with the high byte first", [0xfe, 0xff, 0, 0x47, 0, 0xfc], "Gü"],
  ["UTF-8 with a damaged letter", [0x47, 0xc3, 0xbc, 0xc3, 0x65], "Gü\ufffde"],
])("reads a text in %s", (_, bytes, text) => {
  expect([decodeUtf8(Uint8Array.from(bytes)), decodeNoteText(Uint8Array.from(bytes))]).toEqual([null, text]);
});
