/*
 * Compares editing a table cell by cell in the note editor with typing into the same kind of text
 * in a plain CodeMirror view. Both functions give one time per edit, and both wait before each
 * measurement so that idle work stays out of it. Each starts from an emptied page.
 */
import { history } from "@codemirror/commands";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { sharedText } from "./shared-text";

declare global {
  function editCells(text: string, count: number): Promise<number[]>;
  function editBareTable(text: string, count: number): Promise<number[]>;
}

/** What the main thread does when a changed cell is left for the next one, its layout included. */
globalThis.editCells = async (text, count) => {
  const editor = createEditor({
    el: emptyPage(),
    vault: null,
    ytext: sharedText(text),
    noteId: "bench",
    onChange: () => {},
  });
  await settled();
  document.querySelector<HTMLElement>(".cm-table tbody td")!.click();
  const times: number[] = [];
  for (let index = 0; index < count; index += 1) {
    // Looked up anew in each round, because Tab has moved the editing to another cell.
    const cell = document.querySelector<HTMLElement>(".cm-table-cell-editor .cm-content")!;
    const view = EditorView.findFromDOM(cell)!;
    // The letter is typed before the clock starts: what is timed is leaving a changed cell, not
    // the typing.
    view.dispatch({ changes: { from: view.state.doc.length, insert: "x" }, userEvent: "input.type" });
    await settled();
    const start = performance.now();
    cell.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true, cancelable: true }));
    // dispatchEvent returns after the handlers have run, and asking for a rectangle forces the
    // layout they made necessary.
    document.activeElement!.getBoundingClientRect();
    times.push(performance.now() - start);
  }
  editor.destroy();
  return times;
};

/** The same letters written into the table's text. */
globalThis.editBareTable = async (text, count) => {
  const extensions = [history(), markdown({ base: markdownLanguage }), EditorView.lineWrapping];
  const view = new EditorView({ parent: emptyPage(), state: EditorState.create({ doc: text, extensions }) });
  const times: number[] = [];
  for (let index = 0; index < count; index += 1) {
    await settled();
    const start = performance.now();
    const from = view.state.doc.line(5 + index).from + 2;
    view.dispatch({ changes: { from, insert: "x" }, selection: { anchor: from + 1 }, userEvent: "input.type" });
    view.contentDOM.getBoundingClientRect();
    times.push(performance.now() - start);
  }
  view.destroy();
  return times;
};

function emptyPage(): HTMLElement {
  document.body.replaceChildren();
  const el = document.createElement("div");
  el.style.height = "100vh";
  document.body.append(el);
  return el;
}

/** The parser reads on in idle moments, which is no part of the edit. */
function settled(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 150));
}
