// @vitest-environment happy-dom
import { history } from "@codemirror/commands";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { Doc } from "yjs";
import { editSharedText } from "../note-editor/shared-text";
import { AccessoryBar } from "./accessory-bar";

const shared = new Doc().getText();
shared.insert(0, "one");

it.each([
  ["a note", editSharedText(shared)],
  ["any other text", history()],
])("takes back what was done in %s, and does it again", (_, extensions) => {
  const view = new EditorView({ doc: "one", extensions, parent: document.body });
  const bar = new AccessoryBar(view);
  bar.follow(true);
  const press = (label: string) =>
    [...document.querySelectorAll("button")]
      .find((button) => label === (button.getAttribute("aria-label") ?? button.textContent))!
      .click();
  view.dispatch({ changes: { from: 3, insert: " two" }, userEvent: "input.type" });
  press("Undo");
  expect(view.state.doc.toString()).toBe("one");
  press("More");
  press("Redo");
  expect(view.state.doc.toString()).toBe("one two");
  bar.destroy();
  view.destroy();
});
