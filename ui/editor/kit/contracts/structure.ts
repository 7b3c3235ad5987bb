import type { ColumnsDocument } from "../../../note/structure/columns-document";
import type { Fence } from "../../../note/text/fences";

/** What each line of a document is. Every list is indexed by the line, counted from 0. */
export interface LineClasses {
  readonly lines: readonly string[];
  /** 1 to 6 for a heading, 0 otherwise. A line inside fenced code is no heading. */
  readonly levels: Uint8Array;
  /** 1 for the lines of fenced code, its fences included. An unclosed fence runs to the end. */
  readonly fenced: Uint8Array;
  /** 1 for a line that opens fenced code. */
  readonly opens: Uint8Array;
  /** 1 for a line that looks like a marker of column regions. Most notes have none, and nobody parses them for any. */
  readonly columnMarkers: Uint8Array;
  /** The fence that is open after the line. */
  readonly fenceAfter: readonly (Fence | null)[];
}

/** A heading of the document. Line indexes count from 0, `lineNumber` from 1. */
export interface StructureHeading {
  readonly index: number;
  readonly level: number;
  readonly text: string;
  readonly lineStart: number;
  readonly lineNumber: number;
  /** Offsets of the heading's line. */
  readonly from: number;
  readonly to: number;
  /** The last line before the next heading of any level. */
  readonly bodyEnd: number;
  /** The last line before the next heading of the same or a higher rank. */
  readonly sectionEnd: number;
  readonly parentIndex: number | null;
  readonly depth: number;
}

export interface FenceSpan {
  readonly lineStart: number;
  /** One past the closing fence. */
  readonly lineEnd: number;
  readonly closed: boolean;
  readonly fence: Fence;
}

/** The headings, fenced code and columns of one document, kept current as it changes. */
export interface DocumentStructureIndex {
  readonly lineCount: number;
  readonly headings: readonly StructureHeading[];
  /** Keys count from 1, as the editor's own line numbers do. */
  readonly levelByLineNumber: ReadonlyMap<number, number>;
  readonly fenced: Uint8Array;
  readonly fences: readonly FenceSpan[];
  /** Listed when first read. What runs at each key asks the document for the few lines that it needs. */
  readonly lines: readonly string[];
  /** Parsed when first read. */
  readonly columnsDocument: ColumnsDocument;
  readonly columnsMarkerLineNumbers: ReadonlySet<number>;
  readonly classes: LineClasses;
}

/** What folding hides: from the end of the line that stays to the end of the last line below it. */
export interface FoldRange {
  readonly from: number;
  readonly to: number;
}
