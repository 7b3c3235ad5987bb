// @vitest-environment happy-dom
import { ReactFlowProvider } from "@xyflow/react";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { EditorContext } from "../board/editor-context";
import type { CanvasNodeData } from "../contracts/node-data";
import { createTestBoard } from "../gestures/test-board";
import { CanvasNodeShell } from "./node-shell";

it.each([
  [false, ["Move canvas item", "Centre and fit", "Remove from canvas", "Lock in place"], true],
  [true, ["Centre and fit"], false],
])("offers what can be done with a node (read-only: %s)", async (isReadOnly, offered, hasHandles) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a" }], { isReadOnly: () => isReadOnly });
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const data = { canvasNodeId: "a", pileId: null, locked: false, onArrowConnectionStart() {} };
  const action = (key: string, title: string) => ({ key, title, onClick() {} });
  await act(() =>
    root.render(
      <EditorContext.Provider value={editor}>
        <ReactFlowProvider>
          <CanvasNodeShell
            nodeType="item-card"
            nodeData={data as unknown as CanvasNodeData}
            actions={[action("fit", "Centre and fit"), action("remove", "Remove from canvas")]}
          >
            <button type="button">Text</button>
          </CanvasNodeShell>
        </ReactFlowProvider>
      </EditorContext.Provider>,
    ),
  );
  await act(() => place.querySelector("button")!.focus());
  const buttons = [...place.querySelectorAll("[role=toolbar] button")];
  expect(buttons.map((button) => button.getAttribute("aria-label"))).toEqual(offered);
  expect(place.querySelector(".canvas-resize-handle") !== null).toBe(hasHandles);
  await act(() => root.unmount());
});
