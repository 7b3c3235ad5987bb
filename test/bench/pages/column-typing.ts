/*
 * Opens a note of about a million characters in the real editor and times single letters typed
 * into it. openLongNote builds a shared text, a small session around it and the editor, and leaves
 * the view to type in and the way to close it in module variables. typeLetters works on that view,
 * so a note must be open before it is called.
 */
import { EditorView } from "@codemirror/view";
import * as Y from "yjs";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { buildColumnsRegionText } from "../../../ui/note/structure/column-edits";
import { createSessionColumnsController } from "../../../ui/note-actions/columns/session-columns";

declare global {
  function openLongNote(place: "column" | "text"): void;
  function typeLetters(count: number): Promise<number[]>;
}

const LENGTH = 1_000_000;
const REGIONS = 10;

let typed: EditorView | null = null;
let close = () => {};

/** A note of a megabyte, written in through its shared text: in one of its columns, or as a note without any. */
globalThis.openLongNote = (place) => {
  close();
  const ytext = new Y.Doc().getText();
  ytext.insert(0, longNote(place === "column" ? REGIONS : 0));
  let body = ytext.toString();
  // Registered before the columns controller can subscribe: Yjs calls observers in the order in
  // which they came, so listeners of the session get the new body and not the one before.
  ytext.observe(() => {
    body = ytext.toString();
  });
  const columnsController = createSessionColumnsController({
    vault: null,
    noteId: "bench",
    session: {
      ytext,
      getCurrent: () => ({ body }),
      // The origin is handed on to Yjs, where observers can tell by it who made a change.
      transact: (mutate, options) => ytext.doc!.transact(() => mutate(ytext), options?.origin),
      getAuthority: () => ({ status: "writable", readOnly: false, reason: null }),
      subscribe(listener) {
        const hear = () => listener({ body, revision: 0, origin: null, local: null });
        ytext.observe(hear);
        return () => ytext.unobserve(hear);
      },
    },
  })!;
  const el = document.createElement("div");
  el.style.height = "100vh";
  document.body.replaceChildren(el);
  const editor = createEditor({ el, vault: null, noteId: "bench", ytext, columnsController });
  const column = el.querySelector<HTMLElement>(".columns-column .cm-editor");
  // With columns, the typing goes into the nested editor of the first one found; otherwise into
  // the editor of the whole note.
  typed = column ? EditorView.findFromDOM(column) : editor.getView();
  typed!.focus();
  close = () => {
    columnsController.destroy();
    editor.destroy();
  };
};

/** What the main thread does for each letter, its layout included. */
globalThis.typeLetters = async (count) => {
  const times: number[] = [];
  for (let index = 0; index < count; index += 1) {
    const view = typed!;
    const { head } = view.state.selection.main;
    const start = performance.now();
    view.dispatch({
      changes: { from: head, insert: index % 6 === 5 ? " " : "a" },
      selection: { anchor: head + 1 },
      userEvent: "input.type",
      scrollIntoView: true,
    });
    // What waits for the end of the key's work belongs to it, and so does the layout of the next frame.
    await Promise.resolve();
    view.coordsAtPos(head + 1);
    times.push(performance.now() - start);
    // Outside the measured time: the next letter starts in a later frame, so updates can't pile
    // up.
    await new Promise((resolve) => requestAnimationFrame(resolve));
  }
  return times;
};

function longNote(regions: number): string {
  const parts = Array.from({ length: regions }, () => `${buildColumnsRegionText()}\n`);
  // The length counts the sentences and headings alone. The columns come on top, and the last line
  // may reach a little beyond the limit.
  for (let line = 0, length = 0; length < LENGTH; line += 1) {
    const text =
      line % 20 === 0 ? `\n## Part ${line}\n\n` : `A plain sentence with **strong** words, number ${line}.\n`;
    parts.push(text);
    length += text.length;
  }
  return parts.join("");
}
