import { EditorView } from "@codemirror/view";
import { editorNotePart, editorSourceNoteId, noteAround } from "../../kit/state-values";
import { documentText } from "../../kit/structure/document-text";
import { joinLastUndoSteps } from "../shared-text";
import { type Point, planBlockDropAtPoint } from "./drop-plan";
import { carryBlock, type DraggedBlock, type DropPlan, removeDraggedSource, tellMoveFailed } from "./move-blocks";

/** The note's pane hears it: a note and its columns are one text, which only the pane changes in two places at once. */
const DROP_EVENT = "quimbel:columns-content-drop";

/** A move into a column, out of one, or beside the columns. */
export interface ColumnDrop {
  /** In the pane of the note that the block goes to. */
  readonly element: Element;
  readonly target: { readonly insertText?: string; readonly [member: string]: unknown };
  /** Shows the place: a line in a text, or a mark on the column or boundary itself. */
  readonly place: DropPlan | { readonly marked: Element; readonly markClass: string };
}

/** Null where no column is concerned, or where the editor under the pointer takes the block by itself. */
export function planColumnDrop(point: Point, dragged: DraggedBlock): ColumnDrop | null {
  const under = document.elementFromPoint(point.x, point.y);
  const boundary = under?.closest<HTMLElement>(".columns-region-drop-boundary");
  if (boundary) {
    const { columnsBoundary: targetBoundary, regionId: targetRegionId } = boundary.dataset;
    const place = { marked: boundary, markClass: "columns-region-drop-boundary--active" };
    return { element: boundary, target: { targetBoundary, targetRegionId }, place };
  }
  const column = under?.closest<HTMLElement>(".columns-column") ?? null;
  const own = columnOf(dragged.view);
  if (column === own && column) return null;
  const text = under?.closest<HTMLElement>(".cm-editor");
  const view = text && EditorView.findFromDOM(text);
  if (!column) return own && view ? planLeaving(view, point, dragged) : null;

  const { regionId: targetRegionId, columnId: targetColumnId } = column.dataset;
  // An empty column has no place to choose from.
  const isText = view && columnOf(view) === column && !view.state.readOnly && view.state.doc.length > 0;
  const drop = isText ? planBlockDropAtPoint(view, point, dragged) : null;
  if (!drop) {
    const place = { marked: column, markClass: "columns-column--drop-target" };
    return { element: column, target: { targetRegionId, targetColumnId }, place };
  }
  const { insertPos: targetInsertAt, transformedText: insertText } = drop.plan;
  const targetDocument = documentText(drop.doc);
  const target = { targetRegionId, targetColumnId, targetInsertAt, targetDocument, insertText };
  return { element: column, target, place: drop };
}

/** From a column to a line of its own note. */
function planLeaving(view: EditorView, point: Point, dragged: DraggedBlock): ColumnDrop | null {
  const isOwnNote = view.state.facet(editorSourceNoteId) === dragged.view.state.facet(editorSourceNoteId);
  if (!isOwnNote || view.state.readOnly || view.state.facet(editorNotePart)) return null;
  const drop = planBlockDropAtPoint(view, point, dragged);
  if (!drop) return null;
  const target = { targetInsertAt: drop.plan.insertPos, targetDocument: documentText(drop.doc) };
  return { element: view.dom, target, place: drop };
}

export async function dropOnColumns(drop: ColumnDrop, dragged: DraggedBlock): Promise<void> {
  const { element, target } = drop;
  const { view, text, doc } = dragged;
  if (view.state.readOnly || view.state.doc !== doc) return;
  const editor = element.closest<HTMLElement>(".cm-editor");
  const note = editor && EditorView.findFromDOM(editor);
  const [from, to] = [view, note].map((each) => each?.state.facet(editorSourceNoteId));
  if (!note || from === to) return tellPane(drop, dragged, text, () => removeDraggedSource(dragged));
  const carried = await carryBlock(note, dragged, target.insertText ?? text);
  if (carried === "stays") return;
  if (carried === null || view.state.doc !== doc || !element.isConnected) return tellMoveFailed();
  const before = noteAround(note.state).text;
  const whole = carried.definitions === "" ? carried.text : `${carried.text}\n\n${carried.definitions}`;
  tellPane({ ...drop, target: { ...target, insertText: whole } }, dragged, whole, () => {
    carried.written();
    if (removeDraggedSource(dragged)) joinLastUndoSteps(view, note, before);
    // Undo takes it back at once.
    note.focus();
  });
}

function tellPane(
  { element, target }: ColumnDrop,
  { view, range, doc }: DraggedBlock,
  sourceText: string,
  deleteSource: () => unknown,
): void {
  const own = columnOf(view);
  const detail = {
    ...target,
    noteId: view.state.facet(editorSourceNoteId) ?? undefined,
    sourceKind: own ? "column" : "parent",
    ...(own && { sourceRegionId: own.dataset.regionId, sourceColumnId: own.dataset.columnId }),
    sourceRange: range,
    sourceText,
    sourceDocument: documentText(doc),
    deleteSource,
  };
  element.dispatchEvent(new CustomEvent(DROP_EVENT, { bubbles: true, composed: true, cancelable: true, detail }));
}

function columnOf(view: EditorView): HTMLElement | null {
  return view.dom.closest<HTMLElement>(".columns-column");
}
