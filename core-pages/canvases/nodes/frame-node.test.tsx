// @vitest-environment happy-dom
import { ReactFlowProvider } from "@xyflow/react";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { FRAME_NODE } from "../../../ui/records/canvas/constants";
import { EditorContext } from "../board/editor-context";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { createTestBoard } from "../gestures/test-board";
import { FrameNode } from "./frame-node";

// Unmounting stands in for scrolling away: the field goes without an Enter or an Escape, and its
// text must still be saved.
it("keeps the title that is being typed when its frame is scrolled out of view", async () => {
  // React expects this flag wherever act is used.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a", type: FRAME_NODE, props: { title: "Frame" } }]);
  const onNodePropsChange = vi.fn();
  const data = { ...editor.node("a")!.data, canvasNodeId: "a", onNodePropsChange, onCardEditEnd() {} };
  const props = { id: "a", data } as unknown as CanvasNodeComponentProps;
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  // Set before the first render, so the title mounts as a field and not as a button.
  editor.view.set({ editingId: "a" });
  await act(() =>
    root.render(
      <EditorContext.Provider value={editor}>
        <ReactFlowProvider>
          <FrameNode {...props} />
        </ReactFlowProvider>
      </EditorContext.Provider>,
    ),
  );
  // Written straight to the element, as the field is uncontrolled and its value is read at the
  // end.
  place.querySelector("input")!.value = "Spring";
  await act(() => root.unmount());
  // Compares the whole list of calls, so saving twice would fail too.
  expect(onNodePropsChange.mock.calls).toEqual([["a", { title: "Spring" }]]);
});
