import type { EditorView } from "@codemirror/view";

/** Gives the focus to the block that begins at a position: from there, Enter leads into it and the arrows past it. */
export function focusBlock(view: EditorView, from: number, forward: boolean): void {
  for (const element of view.contentDOM.querySelectorAll<HTMLElement>(".cm-stored-block")) {
    if (element.closest(".cm-content") !== view.contentDOM || view.posAtDOM(element) !== from) continue;
    element.focus({ preventScroll: true });
    element.scrollIntoView({ block: forward ? "start" : "end" });
    return;
  }
}

/** Puts the caret behind a block that has the focus, or in front of it. */
export function leaveBlock(view: EditorView, element: HTMLElement, forward: boolean): void {
  const { doc } = view.state;
  const { from, to } = blockAt(view, element);
  const anchor = forward ? Math.min(to + 1, doc.length) : Math.max(0, from - 1);
  view.dispatch({ selection: { anchor }, scrollIntoView: true, userEvent: "select" });
  view.focus();
}

/** Takes a block out of the text, with the line that it stands on. False in a text that can't be changed. */
export function removeBlock(view: EditorView, element: HTMLElement): boolean {
  const { doc, readOnly } = view.state;
  if (readOnly) return false;
  const { from, to } = blockAt(view, element);
  const changes = to < doc.length ? { from, to: to + 1 } : { from: Math.max(0, from - 1), to };
  view.dispatch({ changes, selection: { anchor: changes.from }, scrollIntoView: true, userEvent: "delete.block" });
  view.focus();
  return true;
}

function blockAt(view: EditorView, element: HTMLElement): { readonly from: number; readonly to: number } {
  const from = view.posAtDOM(element);
  const { to } = view.lineBlockAt(from);
  return { from, to };
}
