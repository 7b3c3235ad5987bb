import { EXTRACTOR_VERSIONS } from "./extract";
import type { ReferenceSourceRecord } from "./records";

/** What tells a file's versions apart without reading it. */
export interface FileState {
  readonly size: number;
  readonly modifiedAt: number;
}

/** Says that the record was made from the file as it is now. */
export function withFile(record: ReferenceSourceRecord, { size, modifiedAt }: FileState): ReferenceSourceRecord {
  const extractorVersion = EXTRACTOR_VERSIONS[record.source.format];
  return { ...record, sourceSize: size, sourceModifiedAt: modifiedAt, extractorVersion };
}

/** An open view may hold what its file doesn't: a record of that must never count as the file's. */
export function withoutFile(record: ReferenceSourceRecord): ReferenceSourceRecord {
  const { sourceSize: _, sourceModifiedAt: __, extractorVersion: ___, ...rest } = record;
  return rest;
}

/** Whether a record tells all that an analysis today would. */
export function isComplete(record: ReferenceSourceRecord): boolean {
  const { specifications, sourceSize, sourceModifiedAt, extractorVersion, source } = record;
  const hasFile = sourceSize !== undefined && sourceModifiedAt !== undefined;
  return specifications !== undefined && hasFile && extractorVersion === EXTRACTOR_VERSIONS[source.format];
}

export function isFresh(record: ReferenceSourceRecord, { size, modifiedAt }: FileState): boolean {
  return isComplete(record) && record.sourceSize === size && record.sourceModifiedAt === modifiedAt;
}
