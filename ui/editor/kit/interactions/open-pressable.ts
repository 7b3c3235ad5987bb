/*
 * Follows whatever an editor draws as pressable, choosing the action by the CSS class of the
 * pressed element. Wikilinks and addresses go to the helpers for link presses, while tags, HTML
 * paths and footnotes of a known note become events that bubble up from the root. The entry for
 * the caret finds its element in the selection and runs the same function, so a key opens what a
 * press would.
 */
import { Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { normalizeLinkAddress } from "../../../note/links/link-addresses";
import { pressableAt } from "../../live-preview/inline-decorations";
import { bindEditorKeys } from "../editor-keys";
import { findFootnoteReferenceLine, footnoteDefinitionIndex } from "../markdown/footnotes";
import { editorNotePart, editorSourceNoteId, editorVault, noteAround } from "../state-values";
import { openAddress, pressWikilink, tell } from "./link-presses";

export const PILLS = ".cm-tag-pill, .cm-mention-pill";
/** What an editor draws that leads somewhere. */
export const PRESSABLE = `.cm-wikilink, .cm-md-link, .cm-url-link, .cm-footnote-ref, .cm-footnote-backref, ${PILLS}`;
/**
 * Pixels kept free above the line that is scrolled to.
 */
const FOOTNOTE_MARGIN = 50;

/** Opens what is drawn as a link, a tag or the mark of a footnote. False for one that leads nowhere. */
export function openPressable(root: Element, view: EditorView | null | undefined, pressed: HTMLElement): boolean {
  const sourceNoteId = view?.state.facet(editorSourceNoteId) ?? "";
  if (pressed.matches(".cm-wikilink")) {
    return pressWikilink(root, pressed, sourceNoteId, view?.state.facet(editorVault) ?? null);
  }
  if (pressed.matches(".cm-md-link")) {
    const { htmlPath, href } = pressed.dataset;
    if (htmlPath) {
      // Listeners get an object when the source note is known and the bare path when it is not, so
      // they have to take both.
      tell(root, "wikilinkClick", sourceNoteId ? { target: htmlPath, raw: htmlPath, sourceNoteId } : htmlPath);
    } else if (href) openAddress(href);
    return Boolean(htmlPath || href);
  }
  if (pressed.matches(".cm-url-link")) {
    const address = normalizeLinkAddress(pressed.textContent);
    if (address) openAddress(address);
    return address !== null;
  }
  if (pressed.matches(PILLS)) tell(root, "tagClick", (pressed.textContent ?? "").trim());
  else if (view) followFootnote(root, view, pressed);
  // A footnote mark counts as opened even when its counterpart isn't found.
  return true;
}

/** What can be opened at the caret, or with the selected words. */
export interface OpenEntry {
  readonly label: string;
  readonly open: () => boolean;
}

/**
 * Null when nothing pressable stands at the main selection. The entry keeps the element found now,
 * so it belongs to the state it was made from.
 */
export function openEntryAtCaret(view: EditorView): OpenEntry | null {
  const pressed = pressableAt(view.state, view.state.selection.main);
  if (!pressed) return null;
  const label = pressed.matches(PILLS)
    ? `Search for ${pressed.textContent}`
    : pressed.matches(".cm-footnote-ref")
      ? "Go to the footnote"
      : pressed.matches(".cm-footnote-backref")
        ? "Go back to the text"
        : "Open link";
  return { label, open: () => openPressable(view.dom, view, pressed) };
}

export const openLinkKey = bindEditorKeys({ openLink: (view) => openEntryAtCaret(view)?.open() ?? false });

/** From a mark to its note, and from the note back to its first mark. */
function followFootnote(root: Element, view: EditorView, mark: HTMLElement): void {
  const isPart = view.state.facet(editorNotePart) !== null;
  // An editor of a part holds only some of the lines, and the other end of the footnote may stand
  // outside them, so the whole note is searched.
  const doc = isPart ? Text.of(noteAround(view.state).text.split("\n")) : view.state.doc;
  const label = mark.dataset.footnoteLabel ?? "";
  const isReference = mark.classList.contains("cm-footnote-ref");
  const line = isReference ? footnoteDefinitionIndex(doc).get(label) : findFootnoteReferenceLine(doc, label);
  // Lines count from 0 here, so a plain test for falsehood would drop a footnote on the first
  // line.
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
