/** A picture takes four bytes for each, however small its file is. Few cameras take pictures of more. */
export const MAX_POINTS = 100_000_000;

/** How many points a picture has, by its first bytes. Zero where they don't tell, as in what is no picture. */
export function picturePoints(bytes: Uint8Array): number {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    const [width, height] = readSize(view);
    return Math.abs(width * height);
  } catch (error) {
    if (error instanceof RangeError) return 0;
    throw error;
  }
}

type Size = readonly [width: number, height: number];
const UNKNOWN: Size = [0, 0];

function readSize(view: DataView): Size {
  switch (textAt(view, 0, 3)) {
    case "\x89PN":
      return [view.getUint32(16), view.getUint32(20)];
    case "\xff\xd8\xff":
      return readJpegSize(view);
    case "GIF":
      return readGifSize(view);
    case "RIF":
      return readWebpSize(view);
    default:
      if (textAt(view, 0, 2) === "BM") return [view.getInt32(18, true), view.getInt32(22, true)];
      return textAt(view, 4, 4) === "ftyp" ? readAvifSize(view) : UNKNOWN;
  }
}

function textAt(view: DataView, at: number, length: number): string {
  return String.fromCharCode(...Array.from({ length }, (_, index) => view.getUint8(at + index)));
}

/**
 * Its segments tell their length, but for a few that are only a sign. One of several kinds holds the size. Browsers pass
 * over whatever else stands between them.
 */
function readJpegSize(view: DataView): Size {
  for (let at = 2; ; ) {
    while (view.getUint8(at) !== 0xff || [0, 0xff].includes(view.getUint8(at + 1))) at += 1;
    const kind = view.getUint8(at + 1);
    const isFrame = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (isFrame) return [view.getUint16(at + 7), view.getUint16(at + 5)];
    const isSign = kind === 1 || (kind >= 0xd0 && kind <= 0xd7);
    at += isSign ? 2 : 2 + view.getUint16(at + 2);
  }
}

/** Its first frame may be larger than it says itself. */
function readGifSize(view: DataView): Size {
  const tableSize = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  let at = 13 + tableSize(view.getUint8(10));
  while (view.getUint8(at) === 0x21) {
    at += 2;
    while (view.getUint8(at) !== 0) at += 1 + view.getUint8(at);
    at += 1;
  }
  const [x, y, width, height] = [1, 3, 5, 7].map((offset) => view.getUint16(at + offset, true)) as [
    number,
    number,
    number,
    number,
  ];
  return [Math.max(view.getUint16(6, true), x + width), Math.max(view.getUint16(8, true), y + height)];
}

function readWebpSize(view: DataView): Size {
  const three = (at: number) => view.getUint16(at, true) + view.getUint8(at + 2) * 0x10000;
  switch (textAt(view, 12, 4)) {
    case "VP8X":
      return [three(24) + 1, three(27) + 1];
    case "VP8L": {
      const bits = view.getUint32(21, true);
      return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1];
    }
    default:
      return [view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff];
  }
}

const AVIF_HEADER = 64 * 1024;

/** It tells the size of each of its parts, of which the largest is the picture. */
function readAvifSize(view: DataView): Size {
  let largest = UNKNOWN;
  for (let at = 8; at < Math.min(view.byteLength - 16, AVIF_HEADER); at += 1) {
    if (view.getUint32(at) !== 0x69737065) continue; // "ispe"
    const size: Size = [view.getUint32(at + 8), view.getUint32(at + 12)];
    if (size[0] * size[1] > largest[0] * largest[1]) largest = size;
  }
  return largest;
}
