// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { ANNOTATION_NODE } from "../../../ui/records/canvas/constants";
import { placeFlowNode } from "../editor/node-forms";
import { mapChanged } from "../editor/node-operations";
import { createTestBoard } from "../gestures/test-board";
import { CanvasMinimap } from "./canvas-minimap";

it("shows what was dragged where it was dropped", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The test DOM does no layout, so sizes would read 0 and the minimap, which needs a board of at
  // least 800 by 480, would not be drawn. 1000 each way is enough.
  for (const side of ["clientWidth", "clientHeight"] as const) {
    vi.spyOn(HTMLElement.prototype, side, "get").mockReturnValue(1000);
  }
  // Holds the listener of the board's nodes, so the test decides when a change is announced.
  let tell = () => {};
  const subscribeNodes = (listener: () => void) => {
    tell = listener;
    return () => {};
  };
  const { editor } = createTestBoard(
    [
      { id: "a", type: ANNOTATION_NODE },
      { id: "b", type: ANNOTATION_NODE },
    ],
    {
      subscribeNodes,
    },
  );
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  await act(() => root.render(<CanvasMinimap editor={editor} />));
  const drawn = () => place.innerHTML;
  const before = drawn();
  await act(() => editor.view.set({ draggedId: "a" }));
  const moved = mapChanged(editor.nodes(), (node) =>
    node.id === "a" ? placeFlowNode(node, { x: 900, y: 700 }) : node,
  );
  await act(() => {
    editor.replaceNodes(moved);
    tell();
  });
  // The nodes have changed and the listener was told, but during a drag the minimap keeps its last
  // boxes.
  expect(drawn()).toBe(before);
  // Nothing is announced this time: the end of the drag alone has to bring the new place in.
  await act(() => editor.view.set({ draggedId: null }));
  expect(drawn()).not.toBe(before);
  await act(() => root.unmount());
});
