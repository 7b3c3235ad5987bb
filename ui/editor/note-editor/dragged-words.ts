import { type Extension, Prec } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { TextRange } from "../kit/contracts/view-modes";
import { editorSourceNoteId } from "../kit/state-values";
import { trackRange } from "../kit/tracked-range";
import { commitTypedValues } from "../properties/focused-control";
import { asOneUndoStep } from "./shared-text";

/** The words that are being dragged. */
let dragged: { readonly view: EditorView; readonly range: TextRange } | null = null;

/**
 * The cells of a table and the columns of a note have editors of their own. Words that are dragged from one of them into
 * another, or into the text around it, move as they do within one.
 */
export const draggedWords: Extension = Prec.high(
  EditorView.domEventHandlers({
    dragstart(_, view) {
      const { from, to, empty } = view.state.selection.main;
      dragged = empty ? null : { view, range: { from, to } };
      return false;
    },
    dragend() {
      dragged = null;
      return false;
    },
    drop(event, view) {
      const source = dragged;
      dragged = null;
      const isCopied = event.altKey || event.ctrlKey;
      if (!source || source.view === view || isCopied || !isSameNote(source.view, view)) return false;
      const { range } = source;
      const { state } = source.view;
      // As the drag has them: several items without what stands around them.
      const words = state
        .facet(EditorView.clipboardOutputFilter)
        .reduce((text, filter) => filter(text, state), state.sliceDoc(range.from, range.to));
      if (words === "" || event.dataTransfer?.getData("text/plain") !== words) return false;
      if (view.state.readOnly || state.readOnly) return false;
      const at = view.posAtCoords({ x: event.clientX, y: event.clientY }, false);
      const place = trackRange(view, { from: at, to: at });
      asOneUndoStep(outermost(view), () => {
        source.view.dispatch({ changes: { ...range, insert: "" }, userEvent: "move.drop" });
        // What was written in a cell reaches the note a little later, and the text around it needs its place now.
        commitTypedValues();
        const anchor = place.read()?.from ?? at;
        const insert = view.state
          .facet(EditorView.clipboardInputFilter)
          .reduce((text, filter) => filter(text, view.state), words);
        view.focus();
        view.dispatch({
          changes: { from: anchor, insert },
          selection: { anchor, head: anchor + insert.length },
          userEvent: "move.drop",
        });
        commitTypedValues();
      });
      place.release();
      return true;
    },
  }),
);

function isSameNote(one: EditorView, other: EditorView): boolean {
  const [from, to] = [one, other].map(({ state }) => state.facet(editorSourceNoteId));
  return from === to && outermost(one) === outermost(other);
}

/** The editor of the note, in whose text the others stand. */
function outermost(view: EditorView): EditorView {
  const around = view.dom.parentElement?.closest<HTMLElement>(".cm-editor");
  const found = around && EditorView.findFromDOM(around);
  return found ? outermost(found) : view;
}
