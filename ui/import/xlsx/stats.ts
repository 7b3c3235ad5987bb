/*
 * Turns the archive's running counters and the finished rows into a frozen summary.
 */
import type { OfficeArchive } from "../ooxml/archive";

/** What a reading has cost. */
export interface XlsxReadStats {
  readonly archiveEntries: number;
  readonly uncompressedBytes: number;
  readonly relationships: number;
  readonly sheets: number;
  readonly sharedStrings: number;
  readonly styles: number;
  readonly rows: number;
  readonly cells: number;
  readonly outputCells: number;
  readonly xmlCodeUnits: number;
  readonly cellCodeUnits: number;
  readonly operations: number;
  readonly allocationUnits: number;
}

/**
 * Call it after the rows are read, since the snapshot holds the counts of that moment. Padding
 * counts as output: rows of 3, 3 and 0 cells make 6.
 */
export function readStats({ budget }: OfficeArchive, rows: readonly (readonly string[])[]): XlsxReadStats {
  const { textCodeUnits = 0, ...counters } = budget.snapshot();
  const outputCells = rows.reduce((cells, row) => cells + row.length, 0);
  return Object.freeze({ ...counters, outputCells, cellCodeUnits: textCodeUnits }) as XlsxReadStats;
}
