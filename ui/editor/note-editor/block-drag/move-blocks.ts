import { foldEffect } from "@codemirror/language";
import { ChangeSet, type Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { carryDefinitions } from "../../../note/links/carried-definitions";
import { withOwnColumns } from "../../../note/structure/column-edits";
import { agreeToCarry } from "../../kit/agree-to-carry";
import {
  applySameDocumentMove,
  type BlockMovePlan,
  insertMovedBlock,
  removeMovedBlock,
} from "../../kit/commands/block-move";
import type { TextRange } from "../../kit/contracts/view-modes";
import { listFoldedRanges } from "../../kit/hidden-ranges";
import { editorNotePart, editorSourceNoteId, editorVault, noteAround } from "../../kit/state-values";
import { documentText } from "../../kit/structure/document-text";
import { headingFoldRange } from "../../kit/structure/heading-fold-range";
import { listItemFoldRange } from "../../kit/structure/list-lines";
import { joinLastUndoSteps, whenLastStepUndone } from "../shared-text";

/** A block while it is dragged, as it was when somebody took it. */
export interface DraggedBlock {
  readonly view: EditorView;
  readonly range: TextRange;
  readonly text: string;
  readonly doc: Text;
  /** Lines with something folded below them, counted from the block's first. */
  readonly folds: readonly number[];
}

/** Where a dragged block would go. It holds while the document is the one that it was made for. */
export interface DropPlan {
  readonly view: EditorView;
  readonly doc: Text;
  readonly plan: BlockMovePlan;
}

export type DropPlace = Pick<DropPlan, "view" | "plan">;

const SOURCE_KEPT = "The block was inserted, but the original could not be removed.";

export function takeBlock(view: EditorView, range: TextRange): DraggedBlock {
  const { doc } = view.state;
  const first = doc.lineAt(range.from).number;
  const folds = listFoldedRanges(view.state)
    .filter(({ from }) => from >= range.from && from <= range.to)
    .map(({ from }) => doc.lineAt(from).number - first);
  return {
    view,
    range: { from: range.from, to: range.to },
    text: view.state.sliceDoc(range.from, range.to),
    doc,
    folds,
  };
}

/** Moves a block within its note. What a filter of the editor refuses, such as a column that would break, stays. */
export function moveWithinNote({ view, doc, folds }: DraggedBlock, { plan, doc: planned }: DropPlan): boolean {
  if (view.state.readOnly || view.state.doc !== doc || !planned.eq(doc)) return false;
  const { changes, movedTextStart } = applySameDocumentMove(view.state, plan);
  if (!changes || !changeExactly(view, changes, movedTextStart)) return false;
  showMoved(view, movedTextStart, folds);
  return true;
}

/** Moves a block into another note. It is written there first, so that a failure doubles it and never loses it. */
export async function moveToOtherNote(dragged: DraggedBlock, drop: DropPlan): Promise<boolean> {
  const { view: source, doc, folds } = dragged;
  const { view: target } = drop;
  const carried = await carryBlock(target, dragged, drop.plan.transformedText);
  if (carried === "stays") return false;
  const { text, definitions } = carried ?? { text: null, definitions: "" };
  const isCurrent = text !== null && source.state.doc === doc && target.state.doc === drop.doc;
  const inserted = insertMovedBlock(target.state, { ...drop.plan, transformedText: text ?? "" });
  const { movedTextStart } = inserted;
  const changes = inserted.changes && withTextAtEnd(inserted.changes, target.state.doc, definitions);
  const before = noteAround(target.state).text;
  const canMove = isCurrent && !source.state.readOnly && !target.state.readOnly && changes !== null;
  if (!canMove || !changeExactly(target, changes, movedTextStart)) {
    tellMoveFailed();
    return false;
  }
  carried?.written();
  if (removeDraggedSource(dragged)) joinLastUndoSteps(source, target, before);
  showMoved(target, movedTextStart, folds);
  return true;
}

export function tellMoveFailed(): void {
  showToast({ message: "The block could not be moved there." });
}

function withTextAtEnd(changes: ChangeSet, doc: Text, text: string): ChangeSet {
  if (text === "") return changes;
  const after = changes.apply(doc);
  const insert = after.line(after.lines).text === "" ? `\n${text}\n` : `\n\n${text}`;
  return changes.compose(ChangeSet.of({ from: after.length, insert }, after.length));
}

/** The text of a block as it has to stand in another note. */
export interface CarriedBlock {
  readonly text: string;
  /** Of its footnotes and links, for the end of that note. */
  readonly definitions: string;
  /** To be called once it stands there. */
  written(): void;
}

/** "stays" when the person doesn't want others to read it there, and null when it can't go along. */
export async function carryBlock(
  target: EditorView,
  { view }: DraggedBlock,
  text: string,
): Promise<CarriedBlock | "stays" | null> {
  const data = target.state.facet(editorVault);
  const [from, to] = [view, target].map(({ state }) => state.facet(editorSourceNoteId));
  const withColumns = (carried: string) => withOwnColumns(carried, documentText(target.state.doc));
  const own = carryDefinitions(text, noteAround(view.state).text, noteAround(target.state).text);
  if (!data || !from || !to || !data.getFile(to)) return { ...own, text: withColumns(own.text), written() {} };
  const agreement = await agreeToCarry(data, from, to);
  if (!agreement) return "stays";
  try {
    const carried = withColumns(await data.textForNote(own.text, { from, to, ...agreement }));
    const definitions = own.definitions && (await data.textForNote(own.definitions, { from, to, ...agreement }));
    const forget = () => {
      data.forgetWords(to, `${carried}\n${definitions}`).catch((error: unknown) => {
        showToast({ message: `History still has these words: ${messageOf(error)}` });
      });
    };
    return {
      text: carried,
      definitions,
      written() {
        if (agreement.agreed === "locked") whenLastStepUndone(target, forget);
      },
    };
  } catch {
    return null;
  }
}

/** Takes a block out of its note once it stands elsewhere. False, and said, when it has to stay. */
export function removeDraggedSource(dragged: DraggedBlock): boolean {
  const isRemoved = takeOut(dragged);
  if (!isRemoved) showToast({ message: SOURCE_KEPT });
  return isRemoved;
}

/** The same for a block that went where no editor is. Undo in its note brings it back, and calls `takeBack`. */
export function removeSourceUntilUndone(dragged: DraggedBlock, takeBack: () => void): boolean {
  if (!takeOut(dragged)) return false;
  whenLastStepUndone(dragged.view, takeBack);
  dragged.view.focus();
  return true;
}

function takeOut({ view, range, doc }: DraggedBlock): boolean {
  const isCurrent = view.state.doc === doc && !view.state.readOnly;
  const removal = isCurrent ? removeMovedBlock(view.state, range).changes : null;
  return removal !== null && changeExactly(view, removal, null);
}

/** False when a filter of the editor refused the change or made another one of it. */
function changeExactly(view: EditorView, changes: ChangeSet, caret: number | null): boolean {
  // One that was closed meanwhile takes every change, and its note none.
  if (!view.dom.isConnected) return false;
  const expected = changes.apply(view.state.doc);
  const transaction = view.state.update({
    changes,
    ...(caret !== null && { selection: { anchor: caret }, scrollIntoView: true }),
    userEvent: "move.drag",
  });
  if (!transaction.docChanged || !transaction.newDoc.eq(expected)) {
    // It may hold the reason, which the editor tells.
    if (!transaction.docChanged) view.dispatch(transaction);
    return false;
  }
  const before = view.state.facet(editorNotePart)?.text();
  view.dispatch(transaction);
  // A part may show something else by now, as when the block that it was has gone.
  return before === undefined ? view.state.doc.eq(expected) : noteAround(view.state).text !== before;
}

/** The block stands in its new place as it stood in the old one. */
function showMoved(view: EditorView, start: number | null, folds: readonly number[]): void {
  const { state } = view;
  const first = state.doc.lineAt(Math.min(start ?? 0, state.doc.length)).number;
  const effects = folds.flatMap((offset) => {
    if (start === null || first + offset > state.doc.lines) return [];
    const line = state.doc.line(first + offset);
    const range = headingFoldRange(state, line.from) ?? listItemFoldRange(state, line.from);
    return range ? foldEffect.of(range) : [];
  });
  if (effects.length > 0) view.dispatch({ effects });
  view.focus();
}
