import type { EditorView } from "@codemirror/view";
import { pressableAt } from "../../live-preview/inline-decorations";
import type { AskAi } from "../contracts/kit-options";
import { urlRangeAt, wordRangeAt } from "../formatting/text-ranges";
import { removeHighlight, setHighlightColor } from "../highlights/highlight-commands";
import { installHighlightActions } from "../hover-actions/highlight-actions";
import { installTagPillActions } from "../hover-actions/tag-pill-actions";
import { focusSelectionMenu, openSelectionMenuAt } from "../selection-menu/selection-menu";
import { stopPress } from "./link-presses";
import { openPressable, PILLS, PRESSABLE } from "./open-pressable";
import { canDeletePill, deletePillText } from "./pill-deletion";

/** A long press on a touch screen selects text, and the browser's own menu belongs to that. */
const TOUCH_MENU_MS = 700;

/**
 * Answers presses on what an editor draws: links, tags, footnotes, highlights. Where a press leads to a note, the
 * page hears `wikilinkClick` or `tagClick`. The answer takes everything away.
 */
export function installEditorInteractions(
  root: HTMLElement,
  getView: () => EditorView | null | undefined,
  { onAskAi = null }: { readonly onAskAi?: AskAi | null } = {},
): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let touchedAt = Number.NEGATIVE_INFINITY;

  /** Editors inside this one answer for themselves. */
  const findOwn = (event: Event, selector: string): HTMLElement | null => {
    const element = event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null;
    const editor = element?.closest(".cm-editor");
    return element && (!editor || editor === getView()?.dom) ? element : null;
  };

  const press = (event: MouseEvent): boolean => {
    const pressed = findOwn(event, PRESSABLE);
    if (!pressed || (event.target instanceof Element && event.target.closest(".task-link-toggle"))) return false;
    // What is no link to a note has a menu.
    if (event.button === 2 && !pressed.matches(".cm-wikilink")) return false;
    if (!event.altKey || !pressed.matches(PILLS)) return openPressable(root, getView(), pressed);
    deletePillText(root, getView, pressed, true);
    return true;
  };
  /** In a text that somebody writes the caret has the focus, and a key of its own. */
  const pressByKey = (event: KeyboardEvent): void => {
    const link = event.key === "Enter" && findOwn(event, PRESSABLE);
    if (link && link === event.target && openPressable(root, getView(), link)) stopPress(event);
  };

  const openContextMenu = (event: MouseEvent): void => {
    if (event.shiftKey || !(event.target instanceof Element)) return;
    const { clientX, clientY } = event;
    const row = event.target.closest(".quimbel-search-data-row");
    if (row) {
      stopPress(event);
      const detail = { clientX, clientY };
      row.dispatchEvent(new CustomEvent("quimbel:search-row-contextmenu", { bubbles: true, detail }));
      return;
    }
    if (event.target.closest(".quimbel-search")) {
      event.preventDefault();
      return;
    }
    const view = getView();
    const editor = event.target.closest(".cm-editor");
    if (view && editor && editor !== view.dom) return;
    if (event.timeStamp - touchedAt < TOUCH_MENU_MS) return;
    if (event.target.closest(".cm-table-widget-host")) {
      event.preventDefault();
      return;
    }
    if (event.target.closest(".cm-quimbel-region-host")) {
      stopPress(event);
      return;
    }
    // The menu key presses no button of the pointer, and means the caret.
    const isByKey = event.button < 0;
    const position = isByKey ? view?.state.selection.main.head : view?.posAtCoords({ x: clientX, y: clientY }, false);
    if (!view || position == null) return;
    stopPress(event);
    openMenuAt(view, position, { x: clientX, y: clientY }, onAskAi);
    if (isByKey) focusSelectionMenu(view);
  };

  root.addEventListener("mousedown", (event) => press(event) && stopPress(event), { capture: true, signal });
  root.addEventListener("keydown", pressByKey, { capture: true, signal });
  root.addEventListener("contextmenu", openContextMenu, { capture: true, signal });
  root.addEventListener(
    "touchstart",
    (event) => {
      touchedAt = event.timeStamp;
    },
    { capture: true, passive: true, signal },
  );
  const removePillActions = installTagPillActions(root, {
    selector: PILLS,
    getOwner: () => getView()?.dom,
    canDelete: (pill) => canDeletePill(getView(), pill),
    onDelete: ({ pill }) => deletePillText(root, getView, pill),
  });
  const removeHighlightActions = installHighlightActions(root, {
    getView,
    onChange: ({ from, to, color, expectedSource }) =>
      setHighlightColor(getView() ?? null, from, to, color, expectedSource),
    onRemove: ({ from, to, expectedSource }) => removeHighlight(getView() ?? null, from, to, expectedSource),
  });
  return () => {
    listening.abort();
    removePillActions();
    removeHighlightActions();
  };
}

/** Selects what is under the pointer, unless that is selected already, and offers what can be done with it. */
function openMenuAt(view: EditorView, position: number, point: { x: number; y: number }, onAskAi: AskAi | null): void {
  const { state } = view;
  const line = state.doc.lineAt(position);
  const { from, to, empty } = state.selection.main;
  const isEmpty = empty || position < from || position > to;
  const url = isEmpty ? urlRangeAt(state, position) : null;
  const word = isEmpty && !url ? wordRangeAt(state, position) : null;
  // Behind a link there is no word, but something to open.
  const isAlone = !isEmpty || url || line.text.trim() === "" || pressableAt(state, { from: position, to: position });
  const range = word ?? (isAlone ? null : { from: line.from, to: line.to });
  if (isEmpty) {
    const selection = range ? { anchor: range.from, head: range.to } : { anchor: position };
    view.dispatch({ selection, userEvent: "select.pointer" });
  }
  view.focus();
  openSelectionMenuAt(view, {
    ...point,
    allowRangeActions: !isEmpty || range !== null,
    urlAlias: url,
    blockLineFrom: line.from,
    pasteAt: range && position,
    onAskAi,
    askAiMode: isEmpty && !url ? "block" : "selection",
  });
}
