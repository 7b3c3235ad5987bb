import type { EditorView } from "@codemirror/view";
import type { ColumnsDocument } from "../../note/structure/columns-document";
import { columnTextOf } from "./column-moves";

/** A line of the note, or of one of its columns, as the caret meets it on its way down. */
export type NavigationLine =
  | { readonly kind: "parent-line"; readonly from: number; readonly to: number }
  | {
      readonly kind: "column-line";
      readonly regionId: string;
      readonly columnId: string;
      /** In the column's text. */
      readonly from: number;
      readonly to: number;
    };

export interface ColumnPlace {
  readonly regionId: string;
  readonly columnId: string;
}

/**
 * The line above or below a column, or above or below a line of the note that begins at an offset. Columns come one
 * after the other. Null where there is none, and between two lines of the note.
 */
export function neighbourLine(
  document: ColumnsDocument,
  place: ColumnPlace | { readonly lineStart: number },
  forward: boolean,
): NavigationLine | null {
  const { source, regions } = document;
  if ("lineStart" in place) {
    const edge = forward ? lineEnd(source, place.lineStart) + 1 : place.lineStart - 1;
    const region = regions.find(({ sourceRange }) => (forward ? sourceRange.from : sourceRange.to) === edge);
    const column = forward ? region?.columns[0] : region?.columns.at(-1);
    return region && column ? edgeLine(columnTextOf(document, column), region.id, column.id, forward) : null;
  }
  const region = regions.find(({ id }) => id === place.regionId);
  const index = region?.columns.findIndex(({ id }) => id === place.columnId) ?? -1;
  if (!region || index < 0) return null;
  const next = region.columns[index + (forward ? 1 : -1)];
  if (next) return edgeLine(columnTextOf(document, next), region.id, next.id, forward);
  const { from, to } = region.sourceRange;
  if (forward ? to >= source.length : from === 0) return null;
  const start = forward ? to + 1 : source.lastIndexOf("\n", from - 2) + 1;
  const beside = regions.find(({ sourceRange }) =>
    forward ? sourceRange.from === start : sourceRange.to === from - 1,
  );
  const column = forward ? beside?.columns[0] : beside?.columns.at(-1);
  if (beside && column) return edgeLine(columnTextOf(document, column), beside.id, column.id, forward);
  return { kind: "parent-line", from: start, to: lineEnd(source, start) };
}

/** Whether the caret can go no further in its own text, however often its line is broken. */
export function isOnEdgeRow(view: EditorView, forward: boolean): boolean {
  const { head } = view.state.selection.main;
  const line = view.state.doc.lineAt(head);
  const [caret, edge] = [view.coordsAtPos(head), view.coordsAtPos(forward ? line.to : line.from)];
  return !caret || !edge || Math.abs(caret.top - edge.top) < (caret.bottom - caret.top) / 2;
}

function edgeLine(text: string, regionId: string, columnId: string, first: boolean): NavigationLine {
  const from = first ? 0 : text.lastIndexOf("\n") + 1;
  return { kind: "column-line", regionId, columnId, from, to: lineEnd(text, from) };
}

function lineEnd(text: string, from: number): number {
  const end = text.indexOf("\n", from);
  return end < 0 ? text.length : end;
}
