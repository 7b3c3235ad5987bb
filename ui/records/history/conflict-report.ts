import { sha256Hex } from "../../../shared/json/digest";

/** The form of a conflict's identifier: a UUID, or what older records were given in its place. */
export const CONFLICT_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;

/** The identity under which a retired conflict report is kept; equal on every try. Throws a `RangeError` for texts over 64 KiB. */
export function conflictReportArchiveId(conflictId: string, reportPath: string): string {
  const texts = [encoder.encode(conflictId), encoder.encode(reportPath)] as const;
  const lengths = new DataView(new ArrayBuffer(4));
  texts.forEach((text, index) => {
    if (text.length > 0xffff) throw new RangeError("A conflict report's identity is too long.");
    lengths.setUint16(index * 2, text.length);
  });
  const parts = [ARCHIVE_PREFIX, new Uint8Array(lengths.buffer), ...texts];
  const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return `scr1:${sha256Hex(bytes)}`;
}

const encoder = new TextEncoder();
const ARCHIVE_PREFIX = encoder.encode("quimbel/conflict-report-archive/1\0");
