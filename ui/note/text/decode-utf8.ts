/** Larger files are few, and a call takes only so many arguments. */
const MAX_SHORT_BYTES = 8192;

const units: number[] = [];
const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
/** Node, whose threads read whole vaults for the window, puts its texts on the heap. */
const isBrowser = "document" in globalThis || "WorkerGlobalScope" in globalThis;

/**
 * The text of a file, byte-order mark included; null when the bytes are no UTF-8.
 *
 * Each text from the browser's decoder stays outside the heap until the next full garbage collection, which lets go of
 * all in one pause: up to 60 ms after a pass over 20,000 notes. So short texts are decoded here.
 */
export function decodeUtf8(bytes: Uint8Array): string | null {
  if (isBrowser && bytes.length <= MAX_SHORT_BYTES) return decodeShort(bytes);
  try {
    return strict.decode(bytes);
  } catch {
    return null;
  }
}

/** The text without its byte-order mark. One that is no UTF-8 reads as `decodeOtherText` tells. */
export function decodeNoteText(bytes: Uint8Array): string {
  return withoutByteOrderMark(decodeUtf8(bytes) ?? decodeOtherText(bytes));
}

/** A header counts only at the very beginning of a text, so the mark has to go before it is read. */
export function withoutByteOrderMark(text: string): string {
  return text.startsWith("\ufeff") ? text.slice(1) : text;
}

/**
 * A text that is no UTF-8, byte-order mark included, as older programs wrote it: people can read and find it. Where only
 * some letters of UTF-8 are damaged, these become replacement characters.
 */
export function decodeOtherText(bytes: Uint8Array): string {
  const decode = (encoding: string) => new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes);
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode("utf-16le");
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode("utf-16be");
  const text = decode("utf-8");
  if (/[^\0-\x7f\ufffd]/.test(text)) return text;
  return decode("windows-1252").replace(/[\x80-\x9f]/g, (letter) => WINDOWS_LETTERS[letter.charCodeAt(0) - 0x80]!);
}

/** Those from 0x80 on, which Node's decoder leaves as they are. */
const WINDOWS_LETTERS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";

/** The lowest code point that may be written with one, two and three bytes after the first. */
const LOWEST = [0x80, 0x800, 0x10000];

function decodeShort(bytes: Uint8Array): string | null {
  units.length = bytes.length;
  let length = 0;
  for (let at = 0; at < bytes.length; ) {
    let point = bytes[at++]!;
    if (point >= 0x80) {
      const more = point >= 0xf0 ? 3 : point >= 0xe0 ? 2 : 1;
      if (point < 0xc0 || point >= 0xf8 || at + more > bytes.length) return null;
      point &= 0x3f >> more;
      for (const end = at + more; at < end; at += 1) {
        if ((bytes[at]! & 0xc0) !== 0x80) return null;
        point = (point << 6) | (bytes[at]! & 0x3f);
      }
      if (point < LOWEST[more - 1]! || point > 0x10ffff || (point >= 0xd800 && point <= 0xdfff)) return null;
      if (point >= 0x10000) {
        units[length++] = 0xd800 + ((point - 0x10000) >> 10);
        point = 0xdc00 + (point & 0x3ff);
      }
    }
    units[length++] = point;
  }
  units.length = length;
  return String.fromCharCode.apply(null, units);
}
