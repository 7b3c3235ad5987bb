import type { OfficeArchiveLimits } from "../../import/ooxml/budget";

/** Past these a file isn't read at all. */
export const OFFICE_ARCHIVE_LIMITS: OfficeArchiveLimits = Object.freeze({
  maxRawBytes: 20_000_000,
  maxArchiveEntries: 4096,
  // Films and photographs aren't read at all, or have bounds of their own.
  maxEntryBytes: 20_000_000,
  maxTotalUncompressedBytes: 32_000_000,
  maxCompressionRatio: 100,
  compressionRatioFloorBytes: 1_000_000,
  maxRelationshipCount: 2048,
  maxTextCodeUnits: 1_000_000,
  maxXmlCodeUnits: 20_000_000,
  maxOperations: 1_000_000,
  maxAllocationUnits: 48_000_000,
});

/** Past these a document is cut, with word of it. They hold for the whole document. */
export const OFFICE_VIEW_LIMITS = Object.freeze({
  maxParagraphs: 1500,
  maxTableCells: 2000,
  maxTableRows: 1000,
  maxTableColumns: 64,
  maxTables: 100,
  maxInlineRuns: 8000,
  maxTextCodeUnits: 200_000,
  maxImages: 32,
  maxImageBytes: 2_000_000,
  maxTotalImageBytes: 8_000_000,
  maxSlides: 100,
  maxNodes: 60_000,
  maxDepth: 64,
});

export type OfficeViewLimits = Readonly<Record<keyof typeof OFFICE_VIEW_LIMITS, number>>;
