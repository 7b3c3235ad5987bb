/**
 * Undo belongs to what has the focus. The browser has one history for the whole page: in a list, or in a field with
 * nothing left to undo, its key would take back what was last typed in a note, unseen. So would it in what a note shows
 * of other notes: that has the attribute `data-other-notes`.
 */
export function keepUndoInPlace(root: Window = window): () => void {
  const refuse = (event: InputEvent) => {
    if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return;
    const { activeElement, body } = root.document;
    const target = event.target as Element;
    const isNowhere = !activeElement || activeElement === body;
    // A note's text stays in the page behind its map.
    if (isNowhere ? target.checkVisibility() : activeElement.contains(target)) return;
    if (!isNowhere && target.contains(activeElement) && !activeElement.closest("[data-other-notes]")) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  root.addEventListener("beforeinput", refuse, { capture: true });
  return () => root.removeEventListener("beforeinput", refuse, { capture: true });
}
