// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createTestBoard } from "../gestures/test-board";
import { runAnnotationAction } from "./annotation-actions";

// The extraction dialog is looked up in the shared document, so emptying the body keeps the second
// case from finding the first one's search field or button.
afterEach(() => document.body.replaceChildren());

it.each([
  ["takes the place of an annotation", {}, "item-card"],
  ["leaves a locked annotation where it is", { locked: true }, "annotation"],
])("a note made of its text %s", async (_, lock, type) => {
  const { data } = await openTestVault();
  const annotation = { id: "a", type: "annotation", props: { text: "Buy oats", ...lock } };
  const { editor } = createTestBoard([annotation], { data });
  const extraction = runAnnotationAction(editor, "extract-existing", "a");
  // The dialog's module loads first, so at the start there is no search field and the assignment
  // throws; waitFor repeats the callback until it goes through.
  await vi.waitFor(() => {
    const search = document.querySelector<HTMLInputElement>("[type=search]")!;
    search.value = "Oats";
    search.dispatchEvent(new Event("input"));
  });
  document.querySelector<HTMLElement>("[data-extract-create]")!.click();
  await extraction;
  expect(data.listFiles()).toMatchObject([{ title: "Oats" }]);
  // A locked annotation stays, yet the note is still made.
  expect(editor.nodes().map((node) => node.type)).toEqual([type]);
});
