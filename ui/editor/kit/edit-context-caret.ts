import { type EditorView, ViewPlugin } from "@codemirror/view";

/** The part of the browser's edit context that tells input methods where the caret is. */
export interface SelectionBoundsReporter {
  updateSelectionBounds(bounds: DOMRect): void;
}

/**
 * Gives input methods a caret with a height. An empty selection reports a flat rectangle, and the window
 * of suggestions would cover the line. Returns what takes the correction away again.
 */
export function patchEditContextSelectionBounds(
  view: EditorView,
  context: SelectionBoundsReporter | null | undefined = editContextOf(view),
): () => void {
  if (!context) return () => {};
  const original = context.updateSelectionBounds;
  const wasOwn = Object.hasOwn(context, "updateSelectionBounds");
  const report = (bounds: DOMRect) => original.call(context, bounds.height === 0 ? caretBounds(view, bounds) : bounds);
  context.updateSelectionBounds = report;
  return () => {
    if (context.updateSelectionBounds !== report) return;
    if (wasOwn) context.updateSelectionBounds = original;
    else delete (context as Partial<SelectionBoundsReporter>).updateSelectionBounds;
  };
}

export const editContextCaret = ViewPlugin.define((view) => ({ destroy: patchEditContextSelectionBounds(view) }));

function editContextOf(view: EditorView): SelectionBoundsReporter | undefined {
  return (view.contentDOM as HTMLElement & { editContext?: SelectionBoundsReporter }).editContext;
}

function caretBounds(view: EditorView, bounds: DOMRect): DOMRect {
  const { main } = view.state.selection;
  const caret = main.empty ? view.coordsAtPos(main.head, main.assoc < 0 ? -1 : 1) : null;
  if (!caret || caret.bottom <= caret.top) return bounds;
  return new DOMRect(caret.left, caret.top, Math.max(caret.right - caret.left, 0), caret.bottom - caret.top);
}
