import { type EditorState, type Extension, StateEffect, StateField, Transaction } from "@codemirror/state";
import { EditorView, ViewPlugin } from "@codemirror/view";
import { firstCaret } from "./markdown/line-words";
import { documentText } from "./structure/document-text";

// Where the live preview shows raw Markdown: around the caret of the person who writes.

interface CaretState {
  readonly focused: boolean;
  /** Somebody put the caret where it is. A note that was only opened, with the caret at its first words, is to be read. */
  readonly placed: boolean;
  /** While the pointer is down, text must not move under it: the caret counts as where it was before. */
  readonly held: number | null;
  /** A search has selected what is drawn as something else. It shows until something else is selected. */
  readonly sought: boolean;
}

/** A second press within this time selects a word, and must find it where the first one was. */
const SECOND_PRESS_MS = 250;

const setCaretState = StateEffect.define<Partial<CaretState>>();

/** Shows the source of what a search has selected, also where nobody writes. */
export const showSoughtSource = setCaretState.of({ sought: true });
export const hideSoughtSource = setCaretState.of({ sought: false });

/** Takes the caret into the source of something drawn, for a press that asks for it, and shows it at once. */
export function showSourceAt(view: EditorView, anchor: number): void {
  // First the focus: after a quick tap on a button the editor would otherwise take it for lost.
  view.focus();
  const effects = setCaretState.of({ held: null, placed: true });
  view.dispatch({ selection: { anchor }, effects, scrollIntoView: true });
}

const caretField = StateField.define<CaretState>({
  create({ doc, selection }) {
    const before = doc.sliceString(0, selection.main.to);
    return { focused: false, placed: firstCaret(before) < before.length, held: null, sought: false };
  },
  update(value, transaction) {
    const { effects, changes } = transaction;
    let next = value;
    if (!next.placed && placesCaret(transaction)) next = { ...next, placed: true };
    if (next.sought && transaction.selection) next = { ...next, sought: false };
    // Whoever types wants to see what is typed into.
    if (next.held !== null && !changes.empty) next = { ...next, held: null };
    for (const effect of effects) if (effect.is(setCaretState)) next = { ...next, ...effect.value };
    return next;
  },
});

/** Whether somebody typed or moved the caret. */
export function placesCaret(transaction: Transaction): boolean {
  const isTyped = transaction.docChanged && transaction.annotation(Transaction.userEvent) !== undefined;
  // Who comes back to a note finds the caret where it was, also one that was never moved.
  const { selection, startState } = transaction;
  return isTyped || (selection !== undefined && !selection.eq(startState.selection));
}

/** Follows the focus and the pointer, for `caretPosition`. */
export const caretTracking: Extension = [
  caretField,
  EditorView.focusChangeEffect.of((_, focused) => setCaretState.of({ focused })),
  EditorView.domEventObservers({
    // When a dialog returns the focus, the browser puts its caret at the start of the text. The editor would move it
    // back only later: too late for a quick key, and not at all after a pause of the machine.
    focus(_, view) {
      if (view.root.activeElement === view.contentDOM) view.focus();
    },
  }),
  ViewPlugin.define((view) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const hold = (event: PointerEvent) => {
      clearTimeout(timer);
      if (event.button !== 0 || event.pointerType === "touch" || view.state.field(caretField).held !== null) return;
      view.dispatch({ effects: setCaretState.of({ held: caretPosition(view.state), placed: true }) });
    };
    const release = () => {
      clearTimeout(timer);
      if (view.state.field(caretField).held !== null) view.dispatch({ effects: setCaretState.of({ held: null }) });
    };
    const releaseSoon = () => {
      if (view.state.field(caretField).held === null) return;
      clearTimeout(timer);
      timer = setTimeout(release, SECOND_PRESS_MS);
    };
    // The editor tells of its focus only after a while. Where a key leads depends on which marks show.
    const beforeKey = () => {
      release();
      if (view.state.field(caretField).focused || !view.hasFocus) return;
      view.dispatch({ effects: setCaretState.of({ focused: true }) });
    };
    const { ownerDocument } = view.dom;
    view.contentDOM.addEventListener("pointerdown", hold, true);
    view.contentDOM.addEventListener("keydown", beforeKey, true);
    ownerDocument.addEventListener("pointerup", releaseSoon);
    ownerDocument.addEventListener("pointercancel", releaseSoon);
    return {
      destroy() {
        clearTimeout(timer);
        view.contentDOM.removeEventListener("pointerdown", hold, true);
        view.contentDOM.removeEventListener("keydown", beforeKey, true);
        ownerDocument.removeEventListener("pointerup", releaseSoon);
        ownerDocument.removeEventListener("pointercancel", releaseSoon);
      },
    };
  }),
];

/**
 * The position around which raw Markdown shows, or -1 where nobody writes: in a read-only editor, in one without
 * the focus, and in one that was only opened.
 */
export function caretPosition(state: EditorState): number {
  const caret = state.field(caretField, false);
  if (caret?.sought) return state.selection.main.head;
  if (state.readOnly) return -1;
  if (caret?.held != null) return caret.held;
  return caret && !(caret.focused && caret.placed) ? -1 : state.selection.main.head;
}

/** Whether the caret stands where somebody put it, and not where it is in a note that was only opened. */
export function isCaretPlaced(state: EditorState): boolean {
  return state.field(caretField, false)?.placed ?? true;
}

/** Whether the caret is no further than the first words, where it stands in a note that was only opened. */
export function isCaretAtStart({ doc, selection }: EditorState): boolean {
  return selection.main.from <= firstCaret(documentText(doc));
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
