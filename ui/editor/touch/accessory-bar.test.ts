// @vitest-environment happy-dom
import { history } from "@codemirror/commands";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { Doc } from "yjs";
import { editSharedText } from "../note-editor/shared-text";
import { AccessoryBar } from "./accessory-bar";
import { placeAccessoryBar } from "./accessory-place";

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

it("stays where it was dragged while a keyboard comes and goes, and when the text is left for a moment", () => {
  const view = new EditorView({ parent: document.body });
  const bar = new AccessoryBar(view);
  const height = window.innerHeight;
  const element = () => document.querySelector<HTMLElement>(".editor-mobile-accessory")!;
  const drag = (x: number, y: number) => {
    const { left, top } = element().style;
    const from = { clientX: Number.parseFloat(left), clientY: Number.parseFloat(top) };
    const at = { pointerId: 1, bubbles: true };
    element()
      .querySelector("button")!
      .dispatchEvent(new PointerEvent("pointerdown", { ...at, ...from }));
    window.dispatchEvent(new PointerEvent("pointermove", { ...at, clientX: x, clientY: y }));
    window.dispatchEvent(new PointerEvent("pointerup", { ...at, clientX: x, clientY: y }));
  };
  const place = () => [element().style.left, element().style.top];
  bar.follow(true);
  drag(100, 60);
  expect(place()).toEqual(["100px", "60px"]);
  Object.assign(window, { innerHeight: 200 });
  placeAccessoryBar(element(), null);
  Object.assign(window, { innerHeight: height });
  placeAccessoryBar(element(), null);
  expect(place()).toEqual(["100px", "60px"]);
  bar.setAccessoryCollapsed(true);
  drag(300, 200);
  bar.destroy();

  const next = new AccessoryBar(view);
  next.follow(true);
  expect(place()).toEqual(["300px", "200px"]);
  next.setAccessoryCollapsed(false);
  next.destroy();
  view.destroy();
});
