// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import * as Y from "yjs";
import { dropOnColumns } from "../../editor/note-editor/block-drag/column-drop";
import { takeBlock } from "../../editor/note-editor/block-drag/move-blocks";
import { createEditor } from "../../editor/note-editor/create-editor";
import { handleColumnsDrop } from "../../editor/pane/column-drops";
import { parseColumnsDocument } from "../../note/structure/columns-document";
import type { ColumnsMoveRequest } from "./contracts";
import { createPaneColumnsController } from "./session-columns";

const WRITABLE = { status: "writable", readOnly: false, reason: null } as const;
/**
 * Teardowns that the tests leave behind. They are taken out with splice(0), which empties the list
 * as it reads it, so none runs twice.
 */
const endings: (() => void)[] = [];
afterEach(() => {
  for (const end of endings.splice(0)) end();
  document.body.replaceChildren();
});

const START = "<!-- quimbel:columns-start v=1 id=r min=200 -->";
const END = "<!-- quimbel:columns-end id=r -->";
const column = (id: string) => `<!-- quimbel:column id=${id} width=1 -->`;
/**
 * An empty text adds no line at all, as an empty column has none: noteWith("", "b") puts the
 * marker of b right below that of a.
 */
const noteWith = (a: string, b: string, below = "below") =>
  ["above", START, column("a"), ...(a ? [a] : []), column("b"), ...(b ? [b] : []), END, below].join("\n");

/** A note with two columns in an editor, and the shared text that everybody writes to. */
function openNote(a = "left", b = "right") {
  const ytext = new Y.Doc().getText();
  ytext.insert(0, noteWith(a, b));
  let isRefusing = false;
  const authorityListeners: (() => void)[] = [];
  const onError = vi.fn();
  const controller = createPaneColumnsController({
    vault: null,
    noteId: "note",
    session: {
      ytext,
      getCurrent: () => ({ body: ytext.toString() }),
      transact(mutate, options) {
        // A refusal shows only here, as an error before anything changes; getAuthority says
        // writable all along.
        if (isRefusing) throw new Error("The vault is being moved.");
        // An origin of null that is passed on purpose has to stay null, since the editor of the
        // note undoes changes of that origin; "here" stands in only when no origin is named.
        ytext.doc!.transact(() => mutate(ytext), options && "origin" in options ? options.origin : "here");
      },
      getAuthority: () => WRITABLE,
      subscribeAuthority(listener) {
        authorityListeners.push(() => listener(WRITABLE));
        return () => {};
      },
      subscribe(listener) {
        const hear = (_: unknown, { origin }: Y.Transaction) =>
          listener({ body: ytext.toString(), revision: 0, origin, local: null });
        ytext.observe(hear);
        return () => ytext.unobserve(hear);
      },
    },
    onError,
  });
  const el = document.body.appendChild(document.createElement("div"));
  const editor = createEditor({ el, vault: null, ytext, columnsController: controller });
  endings.push(() => {
    controller.destroy();
    editor.destroy();
  });
  const columnView = (id: string) =>
    EditorView.findFromDOM(el.querySelector<HTMLElement>(`.columns-column[data-column-id="${id}"] .cm-editor`)!)!;
  // Without a position the text goes to the end of the column as its editor shows it at that
  // moment, which may lag behind the note.
  const type = (id: string, insert: string, from = columnView(id).state.doc.length) =>
    columnView(id).dispatch({ changes: { from, insert }, userEvent: "input.type" });
  return {
    controller,
    onError,
    ytext,
    view: editor.getView(),
    columnView,
    type,
    body: () => ytext.toString(),
    setRefusing(next: boolean) {
      // The flag changes before the listeners hear of it, so a write that they try again at once
      // meets the new state.
      isRefusing = next;
      for (const tell of authorityListeners) tell();
    },
  };
}

it("writes what is typed in a column, and shows what others write there", async () => {
  const { type, body, columnView, ytext } = openNote("", "right");
  const view = columnView("a");
  type("a", "one\ntwo");
  expect(body()).toBe(noteWith("one\ntwo", "right"));
  view.dispatch({ selection: { anchor: 7 } });
  ytext.insert(body().indexOf("one"), "zero\n");
  await Promise.resolve();
  expect(columnView("a")).toBe(view);
  // The five characters of "zero\n" come in before the caret, so it moves from 7 to 12 and stays
  // behind "two".
  expect([view.state.doc.toString(), view.state.selection.main.head]).toEqual(["zero\none\ntwo", 12]);
  type("a", "", 0);
  view.dispatch({ changes: { from: 0, to: view.state.doc.length }, userEvent: "delete" });
  expect(body()).toBe(noteWith("", "right"));
});

it("joins what is typed with what somebody else wrote in the same moment", async () => {
  const { type, body, columnView, ytext } = openNote("first line\nlast line");
  ytext.insert(body().indexOf("first"), "very ");
  // Nothing is awaited between the two changes, so the "!" has to be joined with a note that
  // already holds "very " and must not write over it.
  type("a", "!");
  expect(body()).toBe(noteWith("very first line\nlast line!", "right"));
  await Promise.resolve();
  expect(columnView("a").state.doc.toString()).toBe("very first line\nlast line!");
});

it("keeps the columns and their editor while code is typed that has no end yet", async () => {
  const { type, body, columnView } = openNote();
  const view = columnView("a");
  type("a", "\n```\ncode");
  await Promise.resolve();
  expect(columnView("a")).toBe(view);
  expect(view.state.doc.toString()).toBe("left\n```\ncode");
  // The note gets a closing fence that the editor of the column does not show; without it the
  // marker of b would read as code.
  expect(body()).toBe(noteWith("left\n```\ncode\n```", "right"));
});

it("keeps the columns when a text is undone into which somebody else wrote", async () => {
  const { type, body, columnView, ytext } = openNote("", "right");
  type("a", "mine");
  ytext.doc!.transact(() => ytext.insert(body().indexOf("mine"), "theirs "), "elsewhere");
  await Promise.resolve();
  const undo = new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true, cancelable: true });
  columnView("a").contentDOM.dispatchEvent(undo);
  await Promise.resolve();
  // Typing into the empty column also wrote its line break. Merely taking that back would leave
  // the marker of b on the line of "theirs ", so the break has to be there after the undo.
  expect(body()).toBe(noteWith("theirs ", "right"));
  expect(columnView("a").state.doc.toString()).toBe("theirs ");
});

it("undoes what was typed in a column and what was pasted there step by step", () => {
  const { type, body, columnView } = openNote("", "right");
  type("a", "ty");
  type("a", "ped");
  columnView("a").dispatch({ changes: { from: 5, insert: " pasted" }, userEvent: "input.paste" });
  // The two typed pieces count as one step and the paste as its own, so the first undo leaves
  // "typed" and the second nothing.
  for (const left of ["typed", ""]) {
    columnView("a").contentDOM.dispatchEvent(new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true }));
    expect(body()).toBe(noteWith(left, "right"));
  }
});

it("shows a copy of columns as columns, too", () => {
  const { body, view } = openNote();
  view.dispatch({ changes: { from: 0, insert: `${body()}\n` }, userEvent: "input.paste" });
  const { regions, diagnostics } = parseColumnsDocument(body());
  expect(diagnostics).toEqual([]);
  // The copy stands first and has got an id of twelve characters, while the original keeps r. With
  // one id for both, findColumn would reach only the first of them.
  expect(regions.map(({ id }) => id)).toEqual([expect.stringMatching(/^.{12}$/), "r"]);
  expect(document.querySelectorAll(".columns-region-widget")).toHaveLength(2);
});

it("keeps words that the note refuses, and writes them once it takes them", async () => {
  const { type, body, columnView, onError, setRefusing } = openNote();
  setRefusing(true);
  type("a", "!");
  type("a", "!");
  // Two refused changes call onError once, and the note stays as it was while the column keeps
  // both "!".
  expect([body(), onError.mock.calls.length]).toEqual([noteWith("left", "right"), 1]);
  setRefusing(false);
  await Promise.resolve();
  expect([columnView("a").state.doc.toString(), body()]).toEqual(["left!!", noteWith("left!!", "right")]);
});

it("keeps the editors of columns, with their carets, when the columns get another layout", async () => {
  const { columnView, ytext, body, type } = openNote();
  const view = columnView("a");
  view.dispatch({ selection: { anchor: 2 } });
  const element = view.dom.closest(".columns-region-widget");
  ytext.insert(body().indexOf(" -->", body().indexOf("id=a")), " background=#4c9a5b");
  await Promise.resolve();
  expect(columnView("a")).toBe(view);
  // The region is drawn anew in another element, and the editor moves into it with its caret
  // instead of being made again.
  expect(view.dom.closest(".columns-region-widget")).not.toBe(element);
  expect(view.state.selection.main.head).toBe(2);
  type("a", "!");
  expect(body()).toContain("left!");
});

/**
 * The document here is the text of the column alone, and the first match sets the range, so "2" in
 * "1\n2\n3" gives 2 to 3.
 */
const from = (id: string, document: string, text: string): ColumnsMoveRequest => ({
  sourceKind: "column",
  sourceRegionId: "r",
  sourceColumnId: id,
  sourceDocument: document,
  sourceRange: { from: document.indexOf(text), to: document.indexOf(text) + text.length },
  sourceText: text,
});
const into = (id: string, targetInsertAt?: number) => ({ targetRegionId: "r", targetColumnId: id, targetInsertAt });

// A null in place of the expected text means that the note must be unchanged. The lone fence is
// refused as it would open code that swallows the markers below, and "1\n2" is stale because the
// column holds "1\n2\n3".
it.each([
  ["a whole column", from("a", "1\n2\n3", "1\n2\n3"), into("b"), "applied", noteWith("", "abcdef\n\n1\n2\n3")],
  ["a line between others", from("a", "1\n2\n3", "2"), into("b", 3), "applied", noteWith("1\n3", "abc\n\n2\n\ndef")],
  ["the last line", from("a", "1\n2\n3", "3"), into("b", 0), "applied", noteWith("1\n2", "3\n\nabcdef")],
  ["text that changed", from("a", "1\n2", "2"), into("b"), "stale", null],
  ["into the same column", from("a", "1\n2\n3", "2"), into("a"), "same-column-target", null],
  ["half a marker", { sourceKind: "foreign", sourceText: "```" } as const, into("a", 0), "invalid-result", null],
  ["into a column that is gone", from("a", "1\n2\n3", "2"), into("x"), "missing-target", null],
])("moves text into a column: %s", (_, source, target, status, expected) => {
  const { controller, body } = openNote("1\n2\n3", "abcdef");
  expect(controller.moveTextIntoColumn({ ...source, ...target }).status).toBe(status);
  expect(body()).toBe(expected ?? noteWith("1\n2\n3", "abcdef"));
});

it("moves text out of a column, but never into the middle of a region", () => {
  const { controller, body } = openNote("1\n2", "b");
  const line = from("a", "1\n2", "2");
  // The first "b\n" in the note is the text of column b, so this offset lies between the markers
  // of the region.
  expect(controller.moveColumnTextToParent({ ...line, targetInsertAt: body().indexOf("b\n") }).status).toBe(
    "invalid-target",
  );
  controller.moveTextToParent({ ...line, targetRegionId: "r", targetBoundary: "after" });
  expect(body()).toBe(noteWith("1", "b", "2\n\nbelow"));
  // Offset 0 lies before the region and above the cut, so it needs no shift; column b gives its
  // whole text and with it its line.
  controller.moveColumnTextToParent({ ...from("b", "b", "b"), targetInsertAt: 0, targetDocument: body() });
  expect(body()).toBe(`b\n\n${noteWith("1", "", "2\n\nbelow")}`);
});

it("takes back a block of another note in both notes", async () => {
  const { controller, body, columnView } = openNote("left");
  const other = new Y.Doc().getText();
  other.insert(0, "One\nTwo\n\nThree");
  const editor = createEditor({ el: document.body, vault: null, ytext: other, noteId: "other" });
  endings.push(() => editor.destroy());
  const element = columnView("a").dom.closest(".columns-column")!;
  // The drop reaches the controller as an event on the column. The test fails through
  // expect.unreachable should the handler call its last argument.
  element.addEventListener("quimbel:columns-content-drop", (event) =>
    handleColumnsDrop(event, "note", controller, expect.unreachable),
  );
  const place = { marked: element, markClass: "" };
  const target = { targetRegionId: "r", targetColumnId: "a" };
  // The range 9 to 14 is "Three"; the empty line above it goes along, so the other note ends with
  // "Two".
  await dropOnColumns({ element, target, place }, takeBlock(editor.getView(), { from: 9, to: 14 }));
  expect([body(), other.toString()]).toEqual([noteWith("left\n\nThree", "right"), "One\nTwo"]);
  const undo = new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true, cancelable: true });
  columnView("a").contentDOM.dispatchEvent(undo);
  expect([body(), other.toString()]).toEqual([noteWith("left", "right"), "One\nTwo\n\nThree"]);
});
