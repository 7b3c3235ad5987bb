import type { MindmapHeadingRecord, MindmapSourceModel, SourceRange } from "../contracts/source";

/**
 * The part of a heading's section that may be moved or deleted. Columns that lie wholly in it go along; where it only
 * reaches into some, or begins within them, it ends before their next marker, which holds them together.
 */
export function movableSection(
  { columnRegions, columnMarkers }: MindmapSourceModel,
  { lineStart, fullSectionRange }: MindmapHeadingRecord,
): SourceRange {
  const { lineEnd } = fullSectionRange;
  const torn = columnRegions.find(
    (region) =>
      region.lineStart < lineEnd &&
      region.lineEnd > lineStart &&
      (region.lineStart < lineStart || region.lineEnd > lineEnd),
  );
  const marker =
    torn && columnMarkers.find(({ regionId, lineStart: line }) => regionId === torn.regionId && line > lineStart);
  if (!marker || marker.lineStart >= lineEnd) return fullSectionRange;
  return { ...fullSectionRange, to: marker.range.from, lineEnd: marker.lineStart };
}

/**
 * A text whose headings end where lines can be taken out or put in without tearing columns, for whoever moves sections by
 * those ends alone.
 */
export function withMovableSections(source: MindmapSourceModel): MindmapSourceModel {
  if (source.columnRegions.length === 0) return source;
  const headings = source.headings.map((heading) => {
    const ownText = { ...heading.fullSectionRange, lineEnd: heading.lineEnd + 1 };
    return {
      ...heading,
      lineEnd: movableSection(source, { ...heading, fullSectionRange: ownText }).lineEnd - 1,
      sectionEnd: movableSection(source, heading).lineEnd - 1,
    };
  });
  return { ...source, headings };
}

/** The column that a line stands in, named by its marker; null outside of columns. */
export function columnAt({ columnRegions, columnMarkers }: MindmapSourceModel, line: number): string | null {
  const region = columnRegions.find(({ lineStart, lineEnd }) => line >= lineStart && line < lineEnd);
  if (!region) return null;
  return columnMarkers.findLast((marker) => marker.lineStart <= line)?.text ?? null;
}
