import { protectedColumnsConflict } from "../../editor/note-editor/blocks/columns-structure";
import type { MindmapHeadingRecord, MindmapSourceModel, SourceRange } from "../contracts/source";

/**
 * The part of a heading's section that may be moved or deleted: columns are held together by lines of their own, and the
 * section ends before the first of them.
 */
export function sectionBeforeColumns(
  source: MindmapSourceModel,
  { lineStart, fullSectionRange }: MindmapHeadingRecord,
): SourceRange {
  if (!protectedColumnsConflict(source, fullSectionRange)) return fullSectionRange;
  const marker = source.columnMarkers.find((marker) => marker.lineStart > lineStart);
  if (!marker || marker.lineStart >= fullSectionRange.lineEnd) return fullSectionRange;
  return { ...fullSectionRange, to: marker.range.from, lineEnd: marker.lineStart };
}

/** The column that a line stands in, named by its marker; null outside of columns. */
export function columnAt({ columnRegions, columnMarkers }: MindmapSourceModel, line: number): string | null {
  const region = columnRegions.find(({ lineStart, lineEnd }) => line >= lineStart && line < lineEnd);
  if (!region) return null;
  return columnMarkers.findLast((marker) => marker.lineStart <= line)?.text ?? null;
}
