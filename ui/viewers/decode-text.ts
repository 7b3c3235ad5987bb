export interface DecodedText {
  readonly text: string;
  /** There is more than was decoded. */
  readonly truncated: boolean;
  /** Some bytes were no UTF-8 and stand as replacement characters. */
  readonly lossy: boolean;
}

/** How much of a text file is shown. */
export const TEXT_DISPLAY_CAP_BYTES = 512 * 1024;

/** Reads the beginning of a file as UTF-8. A character that the cap cuts in two is left out, not replaced. */
export function decodeTextBytes(bytes: Uint8Array, cap = TEXT_DISPLAY_CAP_BYTES): DecodedText {
  const truncated = bytes.length > cap;
  const shown = bytes.subarray(0, cap);
  const strict = decodeStrictly(shown) ?? (truncated ? decodeStrictly(withoutCutCharacter(shown)) : null);
  if (strict !== null) return { text: strict, truncated, lossy: false };
  return { text: new TextDecoder().decode(shown), truncated, lossy: true };
}

function decodeStrictly(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

function withoutCutCharacter(bytes: Uint8Array): Uint8Array {
  for (let back = 1; back <= 3 && back <= bytes.length; back += 1) {
    const byte = bytes[bytes.length - back]!;
    if ((byte & 0xc0) === 0x80) continue;
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
    return length > back ? bytes.subarray(0, -back) : bytes;
  }
  return bytes;
}

/** Files with a zero byte near their beginning are no text. */
export function looksBinary(bytes: Uint8Array): boolean {
  return bytes.subarray(0, 4096).includes(0);
}
