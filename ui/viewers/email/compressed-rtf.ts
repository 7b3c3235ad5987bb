const HEADER_BYTES = 16;
const MAX_RAW_BYTES = 32 * 1024 * 1024;
const STORED = 0x414c454d;
const COMPRESSED = 0x75465a4c;
const DICTIONARY_BYTES = 4096;

/** What every dictionary begins with, so that short texts compress, too. */
const INITIAL =
  "{\\rtf1\\ansi\\mac\\deff0\\deftab720{\\fonttbl;}{\\f0\\fnil \\froman \\fswiss \\fmodern \\fscript \\fdecor " +
  "MS Sans SerifSymbolArialTimes New RomanCourier{\\colortbl\\red0\\green0\\blue0\r\n\\par " +
  "\\pard\\plain\\f0\\fs20\\b\\i\\u\\tab\\tx";

/** Unpacks the rich text of Outlook's messages; null for what is none. A damaged end gives what stands before it. */
export function decompressRtf(bytes: Uint8Array): Uint8Array | null {
  if (bytes.length < HEADER_BYTES) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const end = Math.min(bytes.length, view.getUint32(0, true) + 4);
  const rawSize = view.getUint32(4, true);
  const kind = view.getUint32(8, true);
  if (rawSize > MAX_RAW_BYTES) return null;
  if (kind === STORED)
    return bytes.subarray(HEADER_BYTES, Math.max(HEADER_BYTES, Math.min(end, HEADER_BYTES + rawSize)));
  return kind === COMPRESSED ? unpack(bytes, end, rawSize) : null;
}

function unpack(bytes: Uint8Array, end: number, rawSize: number): Uint8Array {
  const dictionary = new Uint8Array(DICTIONARY_BYTES);
  for (let index = 0; index < INITIAL.length; index++) dictionary[index] = INITIAL.charCodeAt(index);
  const output = new Uint8Array(rawSize);
  let written = 0;
  let place = INITIAL.length;
  const produce = (byte: number) => {
    // What exceeds the announced size is dropped by the array itself.
    output[written++] = byte;
    dictionary[place] = byte;
    place = (place + 1) % DICTIONARY_BYTES;
  };
  let at = HEADER_BYTES;
  while (at < end) {
    const control = bytes[at++] as number;
    for (let bit = 0; bit < 8 && at < end; bit++) {
      if ((control & (1 << bit)) === 0) {
        produce(bytes[at++] as number);
        continue;
      }
      if (at + 2 > end) return output.subarray(0, written);
      const reference = ((bytes[at] as number) << 8) | (bytes[at + 1] as number);
      at += 2;
      const offset = reference >> 4;
      // A reference to the place that is written next marks the end.
      if (offset === place) return output.subarray(0, written);
      const length = (reference & 15) + 2;
      for (let index = 0; index < length; index++) produce(dictionary[(offset + index) % DICTIONARY_BYTES] as number);
    }
  }
  return output.subarray(0, written);
}
