import { readColumnMarker } from "../../../note/structure/column-format";
import {
  type ColumnsDiagnostic,
  type ColumnsDocument,
  parseColumnsDocument,
} from "../../../note/structure/columns-document";
import { type SourceLine, type SourceRange, splitSourceLines } from "../../../note/text/source-lines";

export interface ColumnRegionEntry {
  readonly kind: "columns";
  readonly regionId: string;
  readonly range: SourceRange;
  readonly sourceRange: SourceRange;
  readonly lineStart: number;
  readonly lineEnd: number;
}

export interface ColumnMarkerLine {
  readonly kind: "start" | "column" | "end";
  readonly regionId: string;
  readonly text: string;
  readonly lineStart: number;
  readonly range: SourceRange;
}

/** The column regions of a note, and the lines that nobody may type into. */
export interface ColumnsStructure {
  readonly columnRegions: readonly ColumnRegionEntry[];
  readonly columnMarkers: readonly ColumnMarkerLine[];
  /** What is wrong with markers that make no region. */
  readonly diagnostics: readonly ColumnsDiagnostic[];
}

export function describeColumnsStructure(
  source: string | null | undefined,
  options: { readonly columnsDocument?: ColumnsDocument; readonly lines?: readonly SourceLine[] } = {},
): ColumnsStructure {
  const text = String(source ?? "");
  const { regions, diagnostics } = options.columnsDocument ?? parseColumnsDocument(text);
  const lines = regions.length === 0 ? [] : (options.lines ?? splitSourceLines(text));
  return {
    columnRegions: regions.map(({ id, sourceRange }) => ({
      kind: "columns",
      regionId: id,
      range: sourceRange,
      sourceRange,
      lineStart: sourceRange.lineStart,
      lineEnd: sourceRange.lineEnd,
    })),
    columnMarkers: regions.flatMap(({ id, sourceRange }) =>
      lines.slice(sourceRange.lineStart, sourceRange.lineEnd).flatMap((line) => {
        const marker = readColumnMarker(line.text);
        if (!marker) return [];
        const { number, start, contentEnd } = line;
        const range = { from: start, to: contentEnd, lineStart: number, lineEnd: number + 1 };
        return [{ kind: marker.kind, regionId: id, text: line.text, lineStart: number, range }];
      }),
    ),
    diagnostics: [...diagnostics],
  };
}

/**
 * The first marker among some lines that would be parted from its columns if the lines were moved, or others were put
 * below them. Columns that lie wholly among the lines stay together.
 */
export function markerTornOff(
  { columnRegions, columnMarkers }: Pick<ColumnsStructure, "columnRegions" | "columnMarkers">,
  lineStart: number,
  lineEnd: number,
): ColumnMarkerLine | undefined {
  const torn = columnRegions.find(
    (region) =>
      region.lineStart < lineEnd &&
      region.lineEnd > lineStart &&
      (region.lineStart < lineStart || region.lineEnd > lineEnd),
  );
  const marker =
    torn && columnMarkers.find(({ regionId, lineStart: line }) => regionId === torn.regionId && line > lineStart);
  return marker && marker.lineStart < lineEnd ? marker : undefined;
}
