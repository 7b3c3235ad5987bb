// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { createTestBoard } from "../gestures/test-board";
import { CanvasMenus } from "./canvas-palettes";

it("offers whoever may only read a canvas no changes of its cards", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a" }], { isReadOnly: () => true, maps: new Map() });
  const root = createRoot(document.createElement("div"));
  await act(() => root.render(<CanvasMenus editor={editor} />));
  // A menu request in the view state is enough to open the menu, which happens in an effect and so
  // needs act.
  await act(() => editor.view.set({ menu: { kind: "card", x: 0, y: 0, flowPosition: { x: 0, y: 0 }, nodeId: "a" } }));
  // Searched in the whole document, because the menu isn't drawn inside the root's element, which
  // is never attached to the page.
  const entries = [...document.querySelectorAll("[role=menuitem]")].map(({ textContent }) => textContent);
  expect(entries).toEqual(["Centre and fit"]);
  await act(() => root.unmount());
});
