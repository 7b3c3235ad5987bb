import type { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { bindInsertedWikilink, wikilinkInsertion } from "../editor/kit/autocomplete/wikilink-insertion";
import { linkInnerForNote } from "../editor/kit/block-links/link-text";
import { editorSourceNoteId, editorVault } from "../editor/kit/state-values";
import { trackRange } from "../editor/kit/tracked-range";
import { readLineStart } from "../note/text/line-start";
import type { NoteMeta } from "../vault/index/records";

/** The caret of a text that is being written, to which one comes back with a link. */
export interface LinkPlace {
  /** The note whose text it is in. */
  readonly noteId: string | null;
  /** False when the place is gone, or when the text can't be changed any more. */
  insert(note: NoteMeta): boolean;
  release(): void;
}

/** Writes at the caret of the text that an element is in. False when there is none that can be changed. */
export function writeAtCaret(element: Element | null, words: string): boolean {
  const view = editorAround(element);
  view?.dispatch(view.state.replaceSelection(view.state.toText(words)), { userEvent: "input", scrollIntoView: true });
  return view !== null;
}

function editorAround(element: Element | null): EditorView | null {
  const view = element instanceof HTMLElement ? EditorView.findFromDOM(element) : null;
  return view?.state.readOnly === false ? view : null;
}

/** Null when the element isn't in a text that can be changed. */
export function findLinkPlace(element: Element | null): LinkPlace | null {
  const view = editorAround(element);
  if (!view) return null;
  const { head } = view.state.selection.main;
  const place = trackRange(view, { from: head, to: head });
  return {
    noteId: view.state.facet(editorSourceNoteId),
    insert(note) {
      const range = place.read();
      if (!range || !view.dom.isConnected || view.state.readOnly) return false;
      const inner = linkInnerForNote(note, view.state.facet(editorVault));
      const marker = note.type === "task" ? taskMarkerAt(view.state, range.from) : "";
      view.dispatch(wikilinkInsertion(view, range.from, range.to, inner, marker));
      bindInsertedWikilink(view, inner, note.id);
      view.focus();
      return true;
    },
    release: () => view.dom.isConnected && place.release(),
  };
}

/** A task stands with its box in a list. Within a sentence it is only named. */
function taskMarkerAt(state: EditorState, position: number): string {
  const { text } = state.doc.lineAt(position);
  const { marker, box, level, textFrom } = readLineStart(text);
  if (text.slice(textFrom).trim() !== "" || box || level > 0) return "";
  return marker === "" ? "- [ ] " : "[ ] ";
}
