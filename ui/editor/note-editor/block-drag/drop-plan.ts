import type { EditorState, Line } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { EditorView as Editor } from "@codemirror/view";
import { type BlockMoveIntent, canTakeChildBlock, isPartOf, planBlockMove } from "../../kit/commands/block-move";
import { blockRangeAtLine } from "../../kit/commands/block-ranges";
import type { TextRange } from "../../kit/contracts/view-modes";
import { editorNotePart, editorSourceNoteId } from "../../kit/state-values";
import { getStructureIndex } from "../../kit/structure/structure-index";
import type { DraggedBlock, DropPlace, DropPlan } from "./move-blocks";

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** How far right of a line's first letter the pointer asks for a place below the line. */
const CHILD_INDENT = 40;

/** The editor under the pointer, if the block may go there. */
export function targetEditorAt({ x, y }: Point, { view: source }: DraggedBlock): EditorView | null {
  const element = document.elementFromPoint(x, y)?.closest<HTMLElement>(".cm-editor");
  const target = element && Editor.findFromDOM(element);
  if (!target || target.state.readOnly) return null;
  if (target === source) return target;
  const noteId = target.state.facet(editorSourceNoteId);
  if (noteId === null) return null;
  const isSameNote = noteId === source.state.facet(editorSourceNoteId);
  if (!isSameNote) return target;
  // Two views of one text move as one. A part and its whole would each write into the other's text.
  const showsWhole = [source, target].every((view) => view.state.facet(editorNotePart) === null);
  return showsWhole && target.state.doc.eq(source.state.doc) ? source : null;
}

/** Where a block would go that is let go here. Null where it can't go, or would stay. */
export function planBlockDropAtPoint(target: EditorView, point: Point, dragged: DraggedBlock): DropPlan | null {
  const { view, range, text } = dragged;
  return planDropAtPoint(target, point, { state: view.state, range, text }, target === view);
}

/** The same for any text, which stands in a document of its own. */
export function planDropAtPoint(
  target: EditorView,
  { x, y }: Point,
  source: { readonly state: EditorState; readonly range: TextRange; readonly text: string },
  sameDocument: boolean,
): DropPlan | null {
  const { state } = target;
  const block = target.lineBlockAtHeight(y - target.documentTop);
  const line = state.doc.lineAt(block.from);
  const { regions } = getStructureIndex(state).columnsDocument;
  if (regions.some(({ sourceRange }) => line.from >= sourceRange.from && line.from < sourceRange.to)) return null;
  const plan = planBlockMove({
    sourceState: source.state,
    targetState: state,
    sourceRange: source.range,
    targetLineFrom: line.from,
    intent: intentAt(target, { x, y }, line, source.text, middleOf(target, line, sameDocument ? source.range : null)),
    sameDocument,
  });
  return plan.changed && !plan.invalidReason ? { view: target, doc: state.doc, plan } : null;
}

/** A paragraph has one, however many lines it takes. Only its own lines go between the others. */
function middleOf(view: EditorView, line: Line, moved: TextRange | null): number {
  const block = blockRangeAtLine(view.state, line.from);
  const isWhole = block.kind === "Paragraph" && !(moved && isPartOf(moved, block));
  const [first, last] = isWhole ? [block.firstLineFrom, block.lastLineFrom] : [line.from, line.from];
  return (view.lineBlockAt(first).top + view.lineBlockAt(last).bottom) / 2;
}

function intentAt(
  target: EditorView,
  { x, y }: Point,
  line: { readonly from: number; readonly text: string },
  draggedText: string,
  middle: number,
): BlockMoveIntent {
  const firstLetter = target.coordsAtPos(line.from + /^\s*/.exec(line.text)![0].length, 1);
  if (firstLetter && x > firstLetter.left + CHILD_INDENT && canTakeChildBlock(draggedText, line.text)) return "child";
  return y < target.documentTop + middle ? "before" : "after";
}

export interface IndicatorPlace {
  readonly left: number;
  readonly top: number;
  readonly width: number;
}

/** Where the line stands that shows the place, in pixels of the window. */
export function indicatorPlace({ view, plan }: DropPlace): IndicatorPlace | null {
  const block = view.lineBlockAt(plan.indicatorLineFrom);
  const text = view.contentDOM.getBoundingClientRect();
  const { paddingLeft, paddingRight } = getComputedStyle(view.contentDOM);
  const indent = plan.intent === "child" ? CHILD_INDENT : 0;
  const left = text.left + Number.parseFloat(paddingLeft) + indent;
  const right = text.right - Number.parseFloat(paddingRight);
  const top = view.documentTop + (plan.intent === "before" ? block.top : block.bottom);
  return right > left ? { left, top, width: right - left } : null;
}
