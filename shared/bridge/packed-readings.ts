import type { FileReading, VaultBytes } from "../fs/types";

/**
 * What became of one file of `readMany`: its content, the message with which `read` would have failed, or `null` for a
 * file that is too large to come together with others.
 */
export type BatchedReading = FileReading | string | null;

/** The readings of many files as they cross the bridge: one block of memory costs far less than one for each. */
export interface PackedReadings {
  readonly bytes: VaultBytes;
  readonly files: readonly ({ readonly size: number; readonly sha256?: string } | string | null)[];
}

export function packReadings(readings: readonly BatchedReading[]): PackedReadings {
  const bytes = new Uint8Array(readings.reduce((sum, each) => sum + (isContent(each) ? each.bytes.length : 0), 0));
  let end = 0;
  const files = readings.map((reading) => {
    if (!isContent(reading)) return reading;
    bytes.set(reading.bytes, end);
    end += reading.bytes.length;
    return { size: reading.bytes.length, sha256: reading.sha256 };
  });
  return { bytes, files };
}

/** The contents share the memory of `bytes`. */
export function unpackReadings({ bytes, files }: PackedReadings): BatchedReading[] {
  let end = 0;
  return files.map((file) => {
    if (!isContent(file)) return file;
    end += file.size;
    return { bytes: bytes.subarray(end - file.size, end), sha256: file.sha256 };
  });
}

function isContent<Content extends object>(reading: Content | string | null): reading is Content {
  return typeof reading === "object" && reading !== null;
}
