/*
 * Puts three functions on the global object that open an editor on a text and time its main-thread
 * work in milliseconds. `openNote` has to come first, because the other two act on the one editor
 * that it leaves in `view`. The timed stretches hold the editor's transaction and a forced layout,
 * while the waits between them are left out.
 */
import { cursorDocEnd, cursorDocStart, history } from "@codemirror/commands";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { sharedText } from "./shared-text";
import "./table-cells";

declare global {
  function openNote(kind: "ours" | "bare", text: string): void;
  function typeLetters(count: number): Promise<number[]>;
  function jumpToEnd(count: number): Promise<number[]>;
}

let view: EditorView | null = null;

globalThis.openNote = (kind, text) => {
  // The body is emptied too, since the box made for the editor before lies outside the editor
  // itself.
  view?.destroy();
  document.body.replaceChildren();
  const el = document.createElement("div");
  el.style.height = "100vh";
  document.body.append(el);
  view =
    kind === "ours"
      ? createEditor({ el, vault: null, ytext: sharedText(text), noteId: "bench", onChange: () => {} }).getView()
      : new EditorView({
          parent: el,
          state: EditorState.create({
            doc: text,
            extensions: [history(), markdown({ base: markdownLanguage }), EditorView.lineWrapping],
          }),
        });
  const middle = view.state.doc.line(Math.ceil(view.state.doc.lines / 2)).to;
  view.dispatch({ selection: { anchor: middle }, effects: EditorView.scrollIntoView(middle, { y: "center" }) });
  // Only an editor with the focus shows the source at its caret and opens menus.
  view.focus();
};

/** What the main thread does for each letter, its layout included. */
globalThis.typeLetters = async (count) => {
  const times: number[] = [];
  for (let index = 0; index < count; index += 1) {
    const editor = view!;
    const { head } = editor.state.selection.main;
    // Five letters and then a space: twelve steps type "aaaaa aaaaa ".
    const insert = index % 6 === 5 ? " " : "a";
    const start = performance.now();
    editor.dispatch({
      changes: { from: head, insert },
      selection: { anchor: head + 1 },
      userEvent: "input.type",
      scrollIntoView: true,
    });
    // Reading a measure lays the page out, as the next frame would.
    editor.coordsAtPos(head + 1);
    editor.contentDOM.getBoundingClientRect();
    times.push(performance.now() - start);
    // Lets the browser draw between two letters, outside the measured time.
    await new Promise((resolve) => requestAnimationFrame(resolve));
  }
  return times;
};

/** What Ctrl+End costs the main thread, from the start of the note. */
globalThis.jumpToEnd = async (count) => {
  const times: number[] = [];
  // Work that a jump leaves for later gets time to run here, so that less of it falls into the
  // next measurement.
  const pause = () => new Promise((resolve) => setTimeout(resolve, 300));
  for (let index = 0; index < count; index += 1) {
    const editor = view!;
    cursorDocStart(editor);
    await pause();
    const start = performance.now();
    cursorDocEnd(editor);
    editor.coordsAtPos(editor.state.doc.length);
    editor.contentDOM.getBoundingClientRect();
    times.push(performance.now() - start);
    await pause();
  }
  return times;
};
