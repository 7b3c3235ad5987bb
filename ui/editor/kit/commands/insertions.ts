import type { Command, EditorView } from "@codemirror/view";
import { selectedWords } from "../formatting/format-segments";

/** Replaces the selection with a text. The caret goes where it is told, or stays behind the text. */
export function insertAtSelection(
  view: EditorView,
  text: string,
  anchor?: number,
  head = anchor,
  userEvent = "input",
): void {
  const { from, to } = view.state.selection.main;
  replaceText(view, from, to, text, anchor === undefined ? undefined : { anchor, head: head ?? anchor }, userEvent);
}

/** Puts a text at the caret, which goes behind it. What is selected stays. */
export function insertAtCaret(view: EditorView, text: string): void {
  const { head } = view.state.selection.main;
  replaceText(view, head, head, text, undefined, "input");
}

/** Puts pasted text in the place of the selection. Line ends of other systems become the note's own. */
export function pasteText(view: EditorView, text: string): void {
  const { from, to } = view.state.selection.main;
  const insert = view.state.toText(text.replace(/\r\n?/g, "\n"));
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent: "input.paste",
  });
}

function replaceText(
  view: EditorView,
  from: number,
  to: number,
  text: string,
  selection: { readonly anchor: number; readonly head?: number } | undefined,
  userEvent: string,
): void {
  if (!view.state.readOnly) {
    const insert = view.state.toText(text);
    view.dispatch({
      changes: { from, to, insert },
      selection: selection ?? { anchor: from + insert.length },
      scrollIntoView: true,
      userEvent,
    });
  }
  view.focus();
}

/** Begins a tag at the caret, or makes one of the selected words. */
export const insertTagCommand: Command = (view) => {
  const { doc, selection } = view.state;
  const { from, to, head, empty } = selection.main;
  const selected = view.state.sliceDoc(from, to);
  // Whoever selects a line by the keys selects its end, too.
  const words = empty ? null : selectedWords(view.state, selection.main);
  if (words && !selected.trim().includes("\n")) {
    const name = view.state.sliceDoc(words.from, words.to).replace(/^#/, "");
    if (name !== "") {
      const leading = selected.slice(0, words.from - from);
      const trailing = selected.slice(words.to - from) || " ";
      insertAtSelection(view, `${leading}#${name}${trailing}`, undefined, undefined, "input.tag");
      return true;
    }
  }
  const before = doc.lineAt(head).text.slice(0, head - doc.lineAt(head).from);
  replaceText(view, head, head, /(?:^|\s)$/.test(before) ? "#" : " #", undefined, "input.tag");
  return true;
};

/** Begins a link at the caret, or puts the selected words into one and out of it again. */
export const insertWikilinkCommand: Command = (view) => {
  const { state } = view;
  const { main } = state.selection;
  const { head } = main;
  const { from, to } = selectedWords(state, main) ?? { from: head, to: head };
  const selected = state.sliceDoc(from, to);
  if (selected === "" || selected.includes("\n")) {
    replaceText(view, head, head, "[[", undefined, "input.wikilink");
    return true;
  }
  const isLinked = from >= 2 && state.sliceDoc(from - 2, from) === "[[" && state.sliceDoc(to, to + 2) === "]]";
  const start = isLinked ? from - 2 : from + 2;
  const kept = { anchor: start, head: start + selected.length };
  if (isLinked) replaceText(view, from - 2, to + 2, selected, kept, "input.wikilink");
  else replaceText(view, from, to, `[[${selected}]]`, kept, "input.wikilink");
  return true;
};
