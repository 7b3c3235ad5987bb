import { compareText } from "../../../shared/json/values";
import { openFence } from "../text/fences";
import { continuesRawBlock, openRawBlock, type RawBlock } from "../text/raw-blocks";
import { type SourceLine, type SourceRange, splitSourceLines } from "../text/source-lines";
import {
  AUTO_WIDTH_FLOOR,
  type ColumnAppearance,
  type ColumnMarkerContent,
  type ColumnStartMarker,
  type ColumnsLayoutMode,
  DEFAULT_MINIMUM_COLUMN_WIDTH,
  type EndMarker,
  isBorderWidth,
  isColumnWidth,
  isManualFill,
  isMaximumAutoWidth,
  isMinimumColumnWidth,
  MAX_COLUMNS,
  MIN_COLUMNS,
  readColumnMarker,
  resemblesColumnMarker,
  type StartMarker,
  toSixPlaces,
} from "./column-format";

/** A column of a region. Its text is ordinary Markdown. */
export interface Column extends ColumnAppearance {
  readonly kind: "column";
  readonly id: string;
  /** The share of the region's width, relative to the other columns. */
  readonly width: number;
  readonly marker: string;
  readonly markerRange: SourceRange;
  /** The width's value inside the marker. */
  readonly widthRange: SourceRange;
  /** The column's text, without the line break before the next marker. */
  readonly contentRange: SourceRange;
  /** From this marker to the next. */
  readonly spanRange: SourceRange;
  /** The line break between the text and the next marker. */
  readonly framingRange: SourceRange;
  readonly framing: string;
  readonly lineEnding: string;
  readonly index: number;
}

/** A part of a note that is set in columns side by side. */
export interface ColumnsRegion {
  readonly kind: "columns";
  readonly version: 1;
  readonly id: string;
  /** In pixels; where not every column gets that much, they are stacked. */
  readonly minimumColumnWidth: number;
  readonly maximumAutoWidth: number;
  readonly layoutMode: ColumnsLayoutMode;
  /** The share of the available width that "manual" columns fill. */
  readonly manualFill: number;
  readonly markerRange: SourceRange;
  readonly endMarkerRange: SourceRange;
  /** From the first marker to the end of the last, without the line break after it. */
  readonly sourceRange: SourceRange;
  readonly columns: readonly Column[];
  readonly lineEnding: string;
}

export interface ColumnsDiagnostic {
  readonly code: string;
  readonly message: string;
  readonly range: SourceRange;
}

/** The column regions of a note's body, and what is wrong with its other markers. */
export interface ColumnsDocument {
  readonly source: string;
  readonly regions: readonly ColumnsRegion[];
  readonly diagnostics: readonly ColumnsDiagnostic[];
  readonly metrics: { readonly lineCount: number; readonly candidateCount: number };
}

/** A marker with the line it fills. */
type Marker<Content extends ColumnMarkerContent = ColumnMarkerContent> = Content & { readonly line: SourceLine };

export function parseColumnsDocument(body: string | null | undefined): ColumnsDocument {
  const source = String(body ?? "");
  const lines = splitSourceLines(source);
  const diagnostics: ColumnsDiagnostic[] = [];
  // Most notes have no columns, and every reader of their structure comes through here.
  const markers = resemblesColumnMarker(source) ? findMarkers(lines, diagnostics) : [];
  const regions = pairMarkers(source, lines, markers, diagnostics);
  diagnostics.sort((a, b) => a.range.from - b.range.from || compareText(a.code, b.code));
  return deepFreeze({
    source,
    regions,
    diagnostics,
    metrics: { lineCount: lines.length, candidateCount: markers.length },
  });
}

/**
 * The same columns after words were changed within one line, which stood at `line` and grew by `delta`. Only for
 * lines that are no marker and neither open nor close a block in which markers are plain text.
 */
export function moveColumnsDocument(
  document: ColumnsDocument,
  source: string,
  line: { readonly from: number; readonly to: number },
  delta: number,
): ColumnsDocument {
  // In an empty line only the kind of an offset tells whether it stands before or behind the new words.
  const start = (offset: number) => (offset > line.to ? offset + delta : offset);
  const end = (offset: number) => (offset >= line.to ? offset + delta : offset);
  const lines = (range: SourceRange) => ({ ...range, from: start(range.from), to: end(range.to) });
  return deepFreeze({
    ...document,
    source,
    regions: document.regions.map((region) => ({
      ...region,
      markerRange: lines(region.markerRange),
      endMarkerRange: lines(region.endMarkerRange),
      sourceRange: lines(region.sourceRange),
      columns: region.columns.map((column) => ({
        ...column,
        markerRange: lines(column.markerRange),
        widthRange: lines(column.widthRange),
        contentRange: lines(column.contentRange),
        spanRange: { ...column.spanRange, from: start(column.spanRange.from), to: start(column.spanRange.to) },
        framingRange: {
          ...column.framingRange,
          from: end(column.framingRange.from),
          to: start(column.framingRange.to),
        },
      })),
    })),
    diagnostics: document.diagnostics.map((diagnostic) => ({ ...diagnostic, range: lines(diagnostic.range) })),
  });
}

/** The line ending of a body: that of its first line break, or a line feed without any. */
export function bodyLineEnding(source: string): "\n" | "\r\n" {
  return source[source.indexOf("\n") - 1] === "\r" ? "\r\n" : "\n";
}

function findMarkers(lines: readonly SourceLine[], diagnostics: ColumnsDiagnostic[]): Marker[] {
  const markers: Marker[] = [];
  let block: RawBlock | null = null;
  for (const line of lines) {
    if (block) {
      const inside = continuesRawBlock(block, line.text);
      // The line that closes a fence belongs to it; what ends any other block is read like every line.
      const skip: boolean = inside || block.kind === "fence";
      if (!inside) block = null;
      if (skip) continue;
    }
    const fence = openFence(line.text);
    if (fence) {
      block = { kind: "fence", fence };
      continue;
    }
    const marker = readColumnMarker(line.text);
    if (marker) {
      markers.push({ ...marker, line });
      continue;
    }
    if (resemblesColumnMarker(line.text)) {
      diagnostics.push({
        code: "malformed-columns-marker",
        message: "A line resembles a Columns marker but does not use the locked syntax.",
        range: contentRange(line),
      });
    }
    block = openRawBlock(line.text);
  }
  return markers;
}

function pairMarkers(
  source: string,
  lines: readonly SourceLine[],
  markers: readonly Marker[],
  diagnostics: ColumnsDiagnostic[],
): ColumnsRegion[] {
  const regions: ColumnsRegion[] = [];
  const takenIds = new Set<string>();
  let open: { start: Marker<StartMarker>; columns: Marker<ColumnStartMarker>[] } | null = null;
  /** How many end markers a nested sequence still needs, and where it began. */
  let nesting = 0;
  let nestedStart: Marker | null = null;
  const report = (code: string, message: string, marker: Marker) =>
    diagnostics.push({ code, message, range: contentRange(marker.line) });

  for (const marker of markers) {
    if (nesting > 0) {
      if (marker.kind === "start") nesting += 1;
      else if (marker.kind === "end") nesting -= 1;
    } else if (marker.kind === "start") {
      if (open) {
        report("nested-columns-region", "Nested Columns regions are not supported.", marker);
        nestedStart = open.start;
        nesting = 2;
        open = null;
      } else open = { start: marker, columns: [] };
    } else if (marker.kind === "column") {
      if (open) open.columns.push(marker);
      else report("orphan-columns-column", "A Column marker must be inside a Columns region.", marker);
    } else if (!open) {
      report("orphan-columns-end", "A Columns end marker has no matching start marker.", marker);
    } else {
      const { start, columns } = open;
      open = null;
      const faults = regionFaults(start, columns, marker);
      for (const fault of faults) {
        report(`invalid-columns-${fault}`, `The Columns region is invalid (${fault}).`, start);
      }
      if (faults.length > 0) continue;
      const ids = [start.id, ...columns.map((column) => column.id)];
      if (new Set(ids).size < ids.length || ids.some((id) => takenIds.has(id))) {
        report("duplicate-columns-id", "Columns region and Column IDs must be unique in a note.", start);
        continue;
      }
      for (const id of ids) takenIds.add(id);
      regions.push(buildRegion(source, lines, start, columns, marker));
    }
  }
  if (open) report("unclosed-columns-region", "A Columns region has no matching end marker.", open.start);
  if (nesting > 0 && nestedStart) {
    const message = "A nested Columns marker sequence has no complete outer boundary.";
    report("unclosed-columns-region", message, nestedStart);
  }
  return regions;
}

function regionFaults(
  start: Marker<StartMarker>,
  columns: readonly Marker<ColumnStartMarker>[],
  end: Marker<EndMarker>,
): string[] {
  const minimum = start.minimumColumnWidth ?? DEFAULT_MINIMUM_COLUMN_WIDTH;
  const lastColumn = columns.at(-1);
  const checks: [fault: string, found: boolean][] = [
    ["mismatched-region-id", start.id !== end.id],
    ["too-few-columns", columns.length < MIN_COLUMNS],
    ["too-many-columns", columns.length > MAX_COLUMNS],
    ["duplicate-column-id", new Set(columns.map((column) => column.id)).size < columns.length],
    ["invalid-column-width", columns.some((column) => !isColumnWidth(column.width))],
    [
      "invalid-column-border-width",
      columns.some((column) => column.borderWidth !== null && !isBorderWidth(column.borderWidth)),
    ],
    ["invalid-minimum-column-width", !isMinimumColumnWidth(minimum)],
    ["invalid-maximum-auto-width", !isMaximumAutoWidth(maximumAutoWidth(start), minimum)],
    ["invalid-manual-fill", !isManualFill(start.manualFill)],
    ["column-markers-must-follow-start", columns[0]?.line.number !== start.line.number + 1],
    ["end-marker-order", lastColumn !== undefined && end.line.number <= lastColumn.line.number],
  ];
  return checks.filter(([, found]) => found).map(([fault]) => fault);
}

function maximumAutoWidth(start: StartMarker): number {
  return start.maximumAutoWidth ?? Math.max(AUTO_WIDTH_FLOOR, start.minimumColumnWidth ?? 0);
}

function buildRegion(
  source: string,
  lines: readonly SourceLine[],
  start: Marker<StartMarker>,
  markers: readonly Marker<ColumnStartMarker>[],
  end: Marker<EndMarker>,
): ColumnsRegion {
  const lineEnding = bodyLineEnding(source);
  const columns = markers.map((marker, index) =>
    buildColumn(source, lines, marker, markers[index + 1] ?? end, index, lineEnding),
  );
  const equal = columns.every((column) => column.width === columns[0]?.width);
  return {
    kind: "columns",
    version: 1,
    id: start.id,
    minimumColumnWidth: start.minimumColumnWidth ?? DEFAULT_MINIMUM_COLUMN_WIDTH,
    maximumAutoWidth: maximumAutoWidth(start),
    layoutMode: start.layoutMode ?? (equal ? "equal" : "manual"),
    manualFill: start.manualFill,
    markerRange: contentRange(start.line),
    endMarkerRange: contentRange(end.line),
    sourceRange: {
      from: start.line.start,
      to: end.line.contentEnd,
      lineStart: start.line.number,
      lineEnd: end.line.number + 1,
    },
    columns,
    lineEnding,
  };
}

function buildColumn(
  source: string,
  lines: readonly SourceLine[],
  marker: Marker<ColumnStartMarker>,
  next: Marker,
  index: number,
  regionLineEnding: string,
): Column {
  const { line, widthText, widthOffset, width, id, borderColor, borderWidth, backgroundColor } = marker;
  const contentStart = line.end;
  const contentEnd = Math.max(contentStart, lines[next.line.number - 1]?.contentEnd ?? contentStart);
  const contentLines = { lineStart: line.number + 1, lineEnd: next.line.number };
  const widthFrom = line.start + widthOffset;
  return {
    kind: "column",
    id,
    width: toSixPlaces(width),
    marker: line.text,
    markerRange: contentRange(line),
    widthRange: { ...contentRange(line), from: widthFrom, to: widthFrom + widthText.length },
    borderColor,
    borderWidth,
    backgroundColor,
    contentRange: { from: contentStart, to: contentEnd, ...contentLines },
    spanRange: { from: line.start, to: next.line.start, lineStart: line.number, lineEnd: next.line.number },
    framingRange: { from: contentEnd, to: next.line.start, ...contentLines },
    framing: source.slice(contentEnd, next.line.start),
    lineEnding: source.slice(line.contentEnd, line.end) || regionLineEnding,
    index,
  };
}

function contentRange(line: SourceLine): SourceRange {
  return { from: line.start, to: line.contentEnd, lineStart: line.number, lineEnd: line.number + 1 };
}

function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === "object" && member !== null) deepFreeze(member);
  return Object.freeze(value);
}
