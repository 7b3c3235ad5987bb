import { expect, it } from "vitest";
import { SceneWatch } from "./scene-watch";

it("tells changes of a drawing from all else that its component reports", () => {
  const watch = new SceneWatch();
  const element = { id: "a", version: 1, versionNonce: 5 };
  const other = { id: "b", version: 1, versionNonce: 7 };
  const files = { one: {} };
  const view = { viewBackgroundColor: "#ffffff", scrollX: 0 };
  watch.see([element, other], view, files);
  const seen = (elements: readonly (typeof element)[], appState: object = view, pictures: object = files) =>
    watch.hasChanged(elements, appState, pictures);

  expect(seen([element, other], { ...view, scrollX: 9, selectedElementIds: { a: true } }, { ...files })).toBe(false);
  // The component changes its elements in their place.
  element.version = 2;
  expect([seen([element, other]), seen([element, other])]).toEqual([true, false]);
  // Undone and done otherwise: the same number of changes.
  expect(seen([{ ...element, versionNonce: 6 }, other])).toBe(true);
  expect(seen([other, { ...element, versionNonce: 6 }])).toBe(true);
  expect(seen([other])).toBe(true);
  expect(seen([other], { ...view, viewBackgroundColor: "#000000" })).toBe(true);
  expect(seen([other], { ...view, viewBackgroundColor: "#000000" }, { ...files, two: {} })).toBe(true);
});
