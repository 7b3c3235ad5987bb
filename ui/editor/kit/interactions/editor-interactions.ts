import { Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { normalizeLinkAddress } from "../../../note/links/link-addresses";
import type { AskAi } from "../contracts/kit-options";
import { urlRangeAt, wordRangeAt } from "../formatting/text-ranges";
import { removeHighlight, setHighlightColor } from "../highlights/highlight-commands";
import { installHighlightActions } from "../hover-actions/highlight-actions";
import { installTagPillActions } from "../hover-actions/tag-pill-actions";
import { findFootnoteReferenceLine, footnoteDefinitionIndex } from "../markdown/footnotes";
import { focusSelectionMenu, openSelectionMenuAt } from "../selection-menu/selection-menu";
import { editorNotePart, editorSourceNoteId, noteAround } from "../state-values";
import { openAddress, pressWikilink, stopPress, tell } from "./link-presses";
import { canDeletePill, deletePillText } from "./pill-deletion";

const PILLS = ".cm-tag-pill, .cm-mention-pill";
/** A long press on a touch screen selects text, and the browser's own menu belongs to that. */
const TOUCH_MENU_MS = 700;
const FOOTNOTE_MARGIN = 50;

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
  const sourceNoteId = () => getView()?.state.facet(editorSourceNoteId) ?? "";

  const press = (event: MouseEvent): boolean => {
    const link = findOwn(event, ".cm-wikilink");
    if (link) return !findOwn(event, ".task-link-toggle") && pressWikilink(root, link, sourceNoteId());
    // What else stands in the text has a menu.
    if (event.button === 2) return false;

    const outside = findOwn(event, ".cm-md-link");
    if (outside) {
      const { htmlPath, href } = outside.dataset;
      const source = sourceNoteId();
      if (htmlPath) {
        const detail = source ? { target: htmlPath, raw: htmlPath, sourceNoteId: source } : htmlPath;
        tell(root, "wikilinkClick", detail);
      } else if (href) openAddress(href);
      return Boolean(htmlPath || href);
    }
    const address = findOwn(event, ".cm-url-link");
    if (address) {
      const normalized = normalizeLinkAddress(address.textContent);
      if (normalized) openAddress(normalized);
      return normalized !== null;
    }

    const footnote = findOwn(event, ".cm-footnote-ref, .cm-footnote-backref");
    const view = getView();
    if (footnote && view) {
      followFootnote(root, view, footnote);
      return true;
    }
    const pill = findOwn(event, PILLS);
    if (!pill) return false;
    if (event.altKey) deletePillText(root, getView, pill, true);
    else tell(root, "tagClick", (pill.textContent ?? "").trim());
    return true;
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

/** From a mark to its note, and from the note back to its first mark. */
function followFootnote(root: Element, view: EditorView, mark: HTMLElement): void {
  const isPart = view.state.facet(editorNotePart) !== null;
  const doc = isPart ? Text.of(noteAround(view.state).text.split("\n")) : view.state.doc;
  const label = mark.dataset.footnoteLabel ?? "";
  const isReference = mark.classList.contains("cm-footnote-ref");
  const line = isReference ? footnoteDefinitionIndex(doc).get(label) : findFootnoteReferenceLine(doc, label);
  if (line == null) return;
  const noteId = view.state.facet(editorSourceNoteId);
  if (noteId) {
    const place = { noteId, sourceNoteId: noteId, lineNumber: line, highlightLine: true };
    tell(root, "wikilinkClick", { target: "", raw: "", kind: "note", ...place });
    return;
  }
  const { from } = doc.line(line + 1);
  view.dispatch({
    selection: { anchor: from },
    effects: EditorView.scrollIntoView(from, { y: "start", yMargin: FOOTNOTE_MARGIN }),
  });
}

/** Selects what is under the pointer, unless that is selected already, and offers what can be done with it. */
function openMenuAt(view: EditorView, position: number, point: { x: number; y: number }, onAskAi: AskAi | null): void {
  const { state } = view;
  const line = state.doc.lineAt(position);
  const { from, to, empty } = state.selection.main;
  const isEmpty = empty || position < from || position > to;
  const url = isEmpty ? urlRangeAt(state, position) : null;
  const text = line.text.trim() === "" ? null : { from: line.from, to: line.to };
  const range = isEmpty && !url ? (wordRangeAt(state, position) ?? text) : null;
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
