import { type EditorState, type Extension, StateEffect, StateField } from "@codemirror/state";
import { EditorView, ViewPlugin } from "@codemirror/view";

// Where the live preview shows raw Markdown: around the caret of the person who writes.

interface CaretState {
  readonly focused: boolean;
  /** While the pointer is down, text must not move under it: the caret counts as where it was before. */
  readonly held: number | null;
}

const setCaretState = StateEffect.define<Partial<CaretState>>();

const caretField = StateField.define<CaretState>({
  create: () => ({ focused: false, held: null }),
  update(value, { effects, changes }) {
    let next = value;
    if (next.held !== null && next.held >= 0 && !changes.empty) next = { ...next, held: changes.mapPos(next.held) };
    for (const effect of effects) if (effect.is(setCaretState)) next = { ...next, ...effect.value };
    return next;
  },
});

/** Follows the focus and the pointer, for `caretPosition`. */
export const caretTracking: Extension = [
  caretField,
  EditorView.focusChangeEffect.of((_, focused) => setCaretState.of({ focused })),
  ViewPlugin.define((view) => {
    const release = () => {
      if (view.state.field(caretField).held === null) return;
      // The press that ends here may still set the selection.
      queueMicrotask(() => view.dispatch({ effects: setCaretState.of({ held: null }) }));
    };
    const hold = (event: PointerEvent) => {
      if (event.button !== 0 || event.pointerType === "touch") return;
      view.dispatch({ effects: setCaretState.of({ held: caretPosition(view.state) }) });
    };
    const { ownerDocument } = view.dom;
    view.contentDOM.addEventListener("pointerdown", hold, true);
    ownerDocument.addEventListener("pointerup", release);
    ownerDocument.addEventListener("pointercancel", release);
    return {
      destroy() {
        view.contentDOM.removeEventListener("pointerdown", hold, true);
        ownerDocument.removeEventListener("pointerup", release);
        ownerDocument.removeEventListener("pointercancel", release);
      },
    };
  }),
];

/**
 * The position around which raw Markdown shows, or -1 where nobody writes: in a read-only editor, and in one
 * without the focus.
 */
export function caretPosition(state: EditorState): number {
  if (state.readOnly) return -1;
  const caret = state.field(caretField, false);
  if (caret?.held != null) return caret.held;
  return caret && !caret.focused ? -1 : state.selection.main.head;
}

/** Whether the caret or the selection of the person who writes touches a range, its ends included. */
export function selectionTouches(state: EditorState, from: number, to: number): boolean {
  const caret = caretPosition(state);
  if (caret < 0) return false;
  if (caret >= from && caret <= to) return true;
  if (state.field(caretField, false)?.held != null) return false;
  return state.selection.ranges.some((range) => range.from <= to && range.to >= from);
}

/** Whether raw Markdown may show elsewhere after a transaction. */
export function movesCaret(before: EditorState, after: EditorState): boolean {
  return (
    before.selection !== after.selection ||
    before.readOnly !== after.readOnly ||
    before.field(caretField, false) !== after.field(caretField, false)
  );
}
