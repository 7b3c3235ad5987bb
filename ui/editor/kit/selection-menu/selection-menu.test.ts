// @vitest-environment happy-dom
import { EditorState, type Extension } from "@codemirror/state";
import { tooltips } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import type { EditorKitOptions } from "../contracts/kit-options";
import { editorPasteDropHandlers } from "../paste/paste-drop";
import { openMarkedEditor, readMarked } from "../test-editor";
import { openSelectionMenuAt, selectionMenu } from "./selection-menu";

afterEach(() => document.body.replaceChildren());

function open(marked: string, options: EditorKitOptions = {}, extensions: Extension = []) {
  const view = openMarkedEditor(marked, selectionMenu(options), tooltips(), extensions);
  // This document reports a new selection while the editor still makes it.
  view.focus = () => {};
  return view;
}

const menu = () => document.querySelector<HTMLElement>(".cm-selection-menu");
const labels = () =>
  Array.from(
    menu()?.querySelectorAll("button") ?? [],
    (button) => button.getAttribute("aria-label") ?? button.textContent,
  );

it("follows a selection on its line, and makes way for a search", () => {
  const view = open("one two\nthree|");
  const select = (anchor: number, head: number, userEvent = "select") =>
    view.dispatch({ selection: { anchor, head }, userEvent });
  select(0, 3);
  const first = menu();
  expect(first).not.toBeNull();
  select(4, 7);
  expect(menu()).toBe(first);
  select(8, 10);
  expect(menu()).not.toBe(first);
  select(0, 3, "select.search");
  expect(menu()).toBeNull();
  select(0, 3);
  select(2, 2);
  expect(menu()).toBeNull();
});

it("formats once for each press, by pointer and by keys", () => {
  const view = open("one |", { selectionMenu: "formatting" });
  view.dispatch({ selection: { anchor: 0, head: 3 } });
  expect(labels()).toEqual(["Bold", "Italic", "Strikethrough", "Highlight", "Clear formatting"]);
  const press = (type: string, detail: number) =>
    menu()!
      .querySelector("button")!
      .dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }));
  press("mousedown", 1);
  press("click", 1);
  expect(readMarked(view)).toBe("**|one|** ");
  press("click", 0);
  expect(readMarked(view)).toBe("|one| ");
});

it("offers only what leaves a read-only note as it is", () => {
  const view = open("one |", {}, EditorState.readOnly.of(true));
  view.dispatch({ selection: { anchor: 0, head: 3 } });
  expect(labels()).toEqual(["Link", "Copy link to current block", "Copy"]);
});

it("asks about the block under the pointer", () => {
  const onAskAi = vi.fn();
  const view = open("# One\n\ntwo |\n");
  openSelectionMenuAt(view, { x: 5, y: 5, onAskAi, askAiMode: "block", blockLineFrom: 7 });
  menu()!
    .querySelector("button")!
    .dispatchEvent(new MouseEvent("mousedown", { cancelable: true }));
  expect(onAskAi).toHaveBeenCalledWith({ question: "two", mode: "block", from: 7, to: 11 });
  expect(menu()).toBeNull();
});

it.each([
  ["where the pointer was, beside the word that the menu selected", 3, "new", "onenew two"],
  ["over what the person selected", null, "new", "new two"],
  ["an address as the key does", null, "https://a.org", "[one](https://a.org) two"],
])("pastes %s", async (_, pasteAt, text, expected) => {
  vi.stubGlobal("navigator", { clipboard: { readText: async () => text } });
  const view = open("one two|", {}, editorPasteDropHandlers());
  view.dispatch({ selection: { anchor: 0, head: 3 } });
  openSelectionMenuAt(view, { x: 5, y: 5, pasteAt });
  menu()!
    .querySelector("[aria-label=Paste]")!
    .dispatchEvent(new MouseEvent("mousedown", { cancelable: true }));
  await vi.waitFor(() => expect(view.state.doc.toString()).toBe(expected));
  vi.unstubAllGlobals();
});
