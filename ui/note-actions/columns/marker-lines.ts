import { type ColumnsDocument, parseColumnsDocument } from "../../note/structure/columns-document";
import { applyEdits, type BodyEdit } from "./column-moves";

/**
 * The line breaks that bring back the columns that were there `before`. Undoing takes back a text with its line, and
 * what somebody else wrote into that line is left on the line of a marker, which is none then.
 */
export function freeMarkerLines(before: ColumnsDocument, { source, regions }: ColumnsDocument): readonly BodyEdit[] {
  const isIn = (list: ColumnsDocument["regions"], id: string) => list.some((region) => region.id === id);
  const lost = before.regions.filter(({ id }) => !isIn(regions, id));
  const breaks = new Set<number>();
  for (const { markerRange, columns, endMarkerRange } of lost) {
    for (const { from, to } of [markerRange, ...columns.map((column) => column.markerRange), endMarkerRange]) {
      const marker = before.source.slice(from, to);
      const at = source.indexOf(marker);
      if (at < 0) continue;
      const end = at + marker.length;
      if (at > 0 && source[at - 1] !== "\n") breaks.add(at);
      if (end < source.length && source[end] !== "\n") breaks.add(end);
    }
  }
  if (breaks.size === 0) return [];
  // The last comes first, so that none moves the next.
  const edits = [...breaks].sort((a, b) => b - a).map((at) => ({ from: at, to: at, insert: "\n" }));
  const freed = parseColumnsDocument(applyEdits(source, edits)).regions;
  return lost.every(({ id }) => isIn(freed, id)) ? edits : [];
}
