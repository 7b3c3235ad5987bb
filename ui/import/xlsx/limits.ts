import type { OfficeArchiveLimits } from "../ooxml/budget";

export interface XlsxReaderLimits extends OfficeArchiveLimits {
  readonly maxSheets: number;
  readonly maxSharedStrings: number;
  readonly maxSharedStringCodeUnits: number;
  readonly maxStyles: number;
  readonly maxStyleCodeUnits: number;
  readonly maxRows: number;
  readonly maxColumns: number;
  readonly maxCells: number;
  readonly maxOutputCells: number;
  readonly maxHeaderRow: number;
}

/** A workbook of 20 MB unpacks to ten times that. It is read as a stream, so what counts is how long that may take. */
export const XLSX_READER_LIMITS: XlsxReaderLimits = Object.freeze({
  maxRawBytes: 20_000_000,
  maxArchiveEntries: 4096,
  maxEntryBytes: 400_000_000,
  maxTotalUncompressedBytes: 600_000_000,
  maxCompressionRatio: 200,
  compressionRatioFloorBytes: 4_000_000,
  maxRelationshipCount: 16_384,
  maxTextCodeUnits: 100_000_000,
  maxXmlCodeUnits: 600_000_000,
  maxOperations: 60_000_000,
  maxAllocationUnits: 1_600_000_000,
  maxSheets: 1024,
  maxSharedStrings: 5_000_000,
  maxSharedStringCodeUnits: 60_000_000,
  maxStyles: 65_536,
  maxStyleCodeUnits: 1_000_000,
  maxRows: 1_048_576,
  maxColumns: 16_384,
  maxCells: 5_000_000,
  maxOutputCells: 2_560_000,
  maxHeaderRow: 1000,
});

export interface XlsxGridLimits {
  readonly maxSheets: number;
  readonly maxRows: number;
  readonly maxColumns: number;
  readonly maxCellCodeUnits: number;
  readonly maxMerges: number;
}

/** What a preview shows of a workbook. The rest is cut, never refused. */
export const XLSX_GRID_LIMITS: XlsxGridLimits = Object.freeze({
  maxSheets: 100,
  maxRows: 5000,
  maxColumns: 128,
  maxCellCodeUnits: 2000,
  maxMerges: 2000,
});

export const XLSX_COUNTERS = ["sheets", "sharedStrings", "styles", "rows", "cells", "outputCells"] as const;
