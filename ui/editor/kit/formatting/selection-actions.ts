import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { markdownLink } from "../../../../shared/links/markdown-link";
import { showPromptDialog } from "../../../kit/dialogs";
import { openWhenLoaded } from "../../../kit/keep-typing";
import { showToast } from "../../../kit/toast";
import { readLineStart } from "../../../note/text/line-start";
import { cleanLinkAlias } from "../block-links/link-text";
import { hideMarks } from "../commands/copied-marks";
import { selectedMarkdownWithLinks } from "../commands/inline-text";
import type { TextRange } from "../contracts/view-modes";
import { openHighlightColorPicker } from "../highlights/color-picker";
import { applyHighlightColor } from "../highlights/highlight-commands";
import { findHighlightAtSelection } from "../markdown/highlight-markup";
import { editorServices, type SelectionExtraction } from "../services";
import { editorSourceNoteId } from "../state-values";
import { trackRange } from "../tracked-range";
import type { UrlRange } from "./text-ranges";

/** Highlights the selection in a colour that the person picks at the anchor. */
export function highlightSelectionWithColour(view: EditorView, anchor: HTMLElement): void {
  const { state } = view;
  const { from, to, empty } = state.selection.main;
  if (empty || state.readOnly) return;
  const line = state.doc.lineAt(from);
  openHighlightColorPicker(anchor, {
    initialColor: to <= line.to ? (findHighlightAtSelection(line.text, line.from, from, to)?.color ?? null) : null,
    allowDefault: true,
    restoreFocus: () => view.focus(),
    onSelect: (color) => applyHighlightColor(view, color),
    onClose: () => setTimeout(() => takeFocusBack(view, anchor)),
  });
}

/** Unless the person went on to something else. */
function takeFocusBack(view: EditorView, anchor: HTMLElement): void {
  const focused = document.activeElement;
  const isNowhere = !focused || focused === document.body || focused === anchor;
  if (view.dom.isConnected && (isNowhere || focused.closest(".cm-selection-menu"))) view.focus();
}

/** Puts the selected Markdown on the clipboard, and tells when that fails. */
export async function copySelectionText(view: EditorView): Promise<boolean> {
  const { from, to, empty } = view.state.selection.main;
  if (empty) return false;
  try {
    await writeClipboard(hideMarks(selectedMarkdownWithLinks(view.state, from, to)));
    return true;
  } catch (error) {
    showToast({ message: `Could not copy: ${messageOf(error)}` });
    return false;
  }
}

export async function writeClipboard(text: string, clipboard: Clipboard | undefined = navigator.clipboard) {
  if (typeof clipboard?.writeText !== "function") throw new Error("Clipboard write is not available.");
  await clipboard.writeText(text);
}

/** Asks for the words that stand for a web address. Without any, the bare address remains. */
export async function editUrlAlias(view: EditorView, { from, to, url, alias }: UrlRange): Promise<void> {
  const source = view.state.sliceDoc(from, to);
  const place = trackRange(view, { from, to });
  try {
    const answer = await showPromptDialog({
      heading: alias ? "Edit alias" : "Add alias",
      defaultValue: alias,
      placeholder: "Alias",
      confirmText: "Save",
    });
    const range = place.read();
    if (answer === null || !range || view.state.readOnly) return;
    if (view.state.sliceDoc(range.from, range.to) !== source) {
      showToast({ message: "The link changed meanwhile. Its alias is as it was." });
      return;
    }
    const label = cleanLinkAlias(answer);
    const insert = label === "" ? url : markdownLink(label, url);
    view.dispatch({ changes: { ...range, insert }, userEvent: "input" });
  } finally {
    place.release();
    view.focus();
  }
}

/** Moves the selected text into a new note or an existing one, and leaves a link to it. */
export async function extractSelection(
  view: EditorView,
  from: number,
  to: number,
  selectedText: string,
  mode: "new" | "existing",
): Promise<void> {
  // Others may write above it while somebody chooses where it goes.
  const place = trackRange(view, { from, to });
  await runExtraction("Could not extract selection: ", async (extraction) => {
    const sourceNoteId = view.state.facet(editorSourceNoteId);
    const destination = await extraction.chooseExtractionDestination({ mode, sourceNoteId, selectedText });
    if (!destination) return;
    const range = place.read();
    if (!range) throw new Error("The selected text is gone.");
    await extraction.performSelectionExtraction({ view, sourceNoteId, range, selectedText, destination });
  });
  if (view.dom.isConnected) place.release();
}

/** Makes a task of each line, and leaves links to them. */
export async function selectionLinesToTasks(view: EditorView, selected: TextRange): Promise<void> {
  const range = withListMarker(view.state, selected);
  await runExtraction("Could not convert lines to tasks: ", (extraction) =>
    extraction.convertLinesToTasks({ view, sourceNoteId: view.state.facet(editorSourceNoteId), range }),
  );
}

/** Whoever selects an item from its first word on means its box, too, which a selection can't begin with. */
function withListMarker({ doc }: EditorState, range: TextRange): TextRange {
  const line = doc.lineAt(range.from);
  const { quote, marker, level, textFrom } = readLineStart(line.text);
  const isItem = marker !== "" && quote === "" && level === 0;
  return isItem && range.from <= line.from + textFrom ? { from: line.from, to: range.to } : range;
}

async function runExtraction(failure: string, work: (extraction: SelectionExtraction) => Promise<unknown>) {
  try {
    const load = editorServices().extraction;
    if (!load) throw new Error("This window can't do that.");
    // A title that is typed before the dialog is there would replace the selected text.
    await openWhenLoaded(load(), work);
  } catch (error) {
    showToast({ message: failure + messageOf(error) });
  }
}
