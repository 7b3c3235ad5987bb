// @vitest-environment happy-dom
import { ReactFlowProvider } from "@xyflow/react";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { ANNOTATION_NODE } from "../../../ui/records/canvas/constants";
import { EditorContext } from "../board/editor-context";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { mapChanged, withProps } from "../editor/node-operations";
import { createTestBoard } from "../gestures/test-board";
import { AnnotationNode } from "./annotation-node";

it("goes on with what others have written into the text that is being edited", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a", type: ANNOTATION_NODE, props: { text: "Milk" } }]);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const show = (text: string) =>
    act(() => {
      editor.edit((nodes) => mapChanged(nodes, (node) => withProps(node, { ...node.data.props, text })));
      const data = { ...editor.node("a")!.data, canvasNodeId: "a", onAnnotationChange() {} };
      const props = { id: "a", data } as unknown as CanvasNodeComponentProps;
      root.render(
        <EditorContext.Provider value={editor}>
          <ReactFlowProvider>
            <AnnotationNode {...props} />
          </ReactFlowProvider>
        </EditorContext.Provider>,
      );
    });
  await show("Milk");
  await act(() => editor.view.set({ editingId: "a" }));
  await show("Milk, eggs");
  expect(place.querySelector("textarea")?.value).toBe("Milk, eggs");
  await act(() => root.unmount());
});
