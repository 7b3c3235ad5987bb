import type { MsgEntries } from "./msg-properties";

const SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
/** Sizes are in bytes. */
const SECTOR_SIZES: Readonly<Record<number, number>> = { 9: 512, 12: 4096 };
const SMALL_SECTOR = 64;
/** Shorter streams lie together in that of the root. */
const MIN_OWN_STREAM = 4096;
const ENTRY = 128;
const STORAGE = 1;
const STREAM = 2;
/** What lies deeper belongs to messages within the message. */
const MAX_DEPTH = 2;
const NOTHING = -1;

/**
 * Reads the kind of file in which Outlook keeps a message: a small file system. The tables of a foreign one may lead in
 * circles, or to the same bytes again and again. Throws for what is no such file, or holds more than it can.
 */
export function readCompoundFile(bytes: Uint8Array): MsgEntries {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const sectorSize = bytes.length < 512 ? undefined : SECTOR_SIZES[view.getUint16(30, true)];
  if (!sectorSize || SIGNATURE.some((byte, index) => bytes[index] !== byte)) throw new Error("Not a compound file.");
  const numberAt = (at: number) => (at + 4 <= bytes.length ? view.getInt32(at, true) : NOTHING);
  const placeOf = (sector: number) => (sector + 1) * sectorSize;
  const sectorAt = (sector: number) => bytes.subarray(placeOf(sector), placeOf(sector + 1));

  const numbersPerSector = sectorSize / 4;
  const tables = findTables(numberAt, placeOf, numbersPerSector, Math.ceil(bytes.length / sectorSize));
  const sectorAfter = (sector: number) => {
    const table = tables[Math.floor(sector / numbersPerSector)];
    return table === undefined ? NOTHING : numberAt(placeOf(table) + (sector % numbersPerSector) * 4);
  };

  // Every byte belongs to one stream, or to one in the root's stream.
  let left = bytes.length * 2;
  const readChain = (start: number, size: number, read: typeof sectorAt, next: typeof sectorAfter) => {
    const parts: Uint8Array[] = [];
    let length = 0;
    for (let sector = start; sector >= 0 && length < size; sector = next(sector)) {
      const part = read(sector);
      if (part.length === 0) break;
      length += part.length;
      left -= part.length;
      if (left < 0) throw new Error("A compound file holds more than it can.");
      parts.push(part);
    }
    return joined(parts, Math.min(length, size));
  };
  const readStream = (start: number, size: number) => readChain(start, size, sectorAt, sectorAfter);

  const directory = readStream(numberAt(48), bytes.length);
  const entryAt = new DataView(directory.buffer, directory.byteOffset, directory.byteLength);
  const field = (entry: number, offset: number) => entryAt.getInt32(entry * ENTRY + offset, true);
  const small = directory.length < ENTRY ? new Uint8Array() : readStream(field(0, 116), bytes.length);
  const smallTable = readStream(numberAt(60), bytes.length);
  const smallNumbers = new DataView(smallTable.buffer, smallTable.byteOffset, smallTable.byteLength);
  const smallSectorAt = (sector: number) => small.subarray(sector * SMALL_SECTOR, (sector + 1) * SMALL_SECTOR);
  const smallSectorAfter = (sector: number) =>
    sector * 4 + 4 <= smallTable.length ? smallNumbers.getInt32(sector * 4, true) : NOTHING;

  const entries = new Map<string, Uint8Array | null>();
  const seen = new Set([0]);
  const waiting = directory.length < ENTRY ? [] : [{ entry: field(0, 76), folder: "", depth: 1 }];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { entry, folder, depth } = next;
    if (entry < 0 || (entry + 1) * ENTRY > directory.length || seen.has(entry)) continue;
    seen.add(entry);
    const nameLength = Math.min(entryAt.getUint16(entry * ENTRY + 64, true), 64) - 2;
    const name = directory.subarray(entry * ENTRY, entry * ENTRY + Math.max(0, nameLength));
    const path = folder + new TextDecoder("utf-16le").decode(name);
    waiting.push({ entry: field(entry, 68), folder, depth }, { entry: field(entry, 72), folder, depth });
    const type = entryAt.getUint8(entry * ENTRY + 66);
    if (type === STORAGE) {
      entries.set(`${path}/`, null);
      if (depth < MAX_DEPTH) waiting.push({ entry: field(entry, 76), folder: `${path}/`, depth: depth + 1 });
    } else if (type === STREAM) {
      const [start, size] = [field(entry, 116), field(entry, 120) >>> 0];
      const isSmall = size < MIN_OWN_STREAM;
      entries.set(path, isSmall ? readChain(start, size, smallSectorAt, smallSectorAfter) : readStream(start, size));
    }
  }
  return entries;
}

/** The sectors that tell which sector follows on which: the first ones stand in the header, the others in a chain. */
function findTables(
  numberAt: (place: number) => number,
  placeOf: (sector: number) => number,
  numbersPerSector: number,
  sectorCount: number,
): readonly number[] {
  const tables: number[] = [];
  const take = (from: number, count: number) => {
    for (let index = 0; index < count && tables.length * numbersPerSector < sectorCount; index++) {
      const table = numberAt(from + index * 4);
      if (table < 0) return;
      tables.push(table);
    }
  };
  take(76, 109);
  let list = numberAt(68);
  for (let lists = 0; list >= 0 && lists < sectorCount; lists++) {
    take(placeOf(list), numbersPerSector - 1);
    list = numberAt(placeOf(list) + (numbersPerSector - 1) * 4);
  }
  return tables;
}

function joined(parts: readonly Uint8Array[], length: number): Uint8Array {
  const whole = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    whole.set(part.subarray(0, length - at), at);
    at += part.length;
  }
  return whole;
}
