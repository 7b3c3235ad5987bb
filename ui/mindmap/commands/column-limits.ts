import { markerTornOff } from "../../editor/note-editor/blocks/columns-structure";
import type { MindmapHeadingRecord, MindmapSourceModel, SourceRange } from "../contracts/source";

/**
 * The part of a heading's section that may be moved or deleted. Columns that lie wholly in it go along; where it only
 * reaches into some, or begins within them, it ends before their next marker, which holds them together.
 */
export function movableSection(
  source: MindmapSourceModel,
  { lineStart, fullSectionRange }: MindmapHeadingRecord,
): SourceRange {
  const marker = markerTornOff(source, lineStart, fullSectionRange.lineEnd);
  return marker ? { ...fullSectionRange, to: marker.range.from, lineEnd: marker.lineStart } : fullSectionRange;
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
