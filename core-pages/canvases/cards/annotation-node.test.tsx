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
import { AnnotationNode, placeAfter } from "./annotation-node";

it("goes on with what others have written into the text that is being edited", async () => {
  // React expects this flag wherever act is used and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a", type: ANNOTATION_NODE, props: { text: "Milk" } }]);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const onAnnotationChange = vi.fn();
  // Changes the node straight through the editor, past onAnnotationChange, just as a change from
  // elsewhere would arrive.
  const write = (text: string) =>
    editor.edit((nodes) => mapChanged(nodes, (node) => withProps(node, { ...node.data.props, text })));
  // Writes first and reads the node afterwards, so the props carry the new text. Rendering into
  // the same root keeps the component mounted, and with it the draft of an open field.
  const show = (text: string) =>
    act(() => {
      write(text);
      const data = { ...editor.node("a")!.data, canvasNodeId: "a", onAnnotationChange };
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
  // Editing begins while the text is "Milk", so the field can get "Milk, eggs" only by following
  // the board.
  await act(() => editor.view.set({ editingId: "a" }));
  await show("Milk, eggs");
  const field = place.querySelector("textarea")!;
  expect(field.value).toBe("Milk, eggs");
  // The next key comes before the field shows what they have written since.
  await act(() => {
    write("Buy Milk, eggs");
    // React tracks the value through a setter on the element itself. A plain assignment would pass
    // through that, and the input event would then count as no change; the setter of the prototype
    // goes round it.
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")!.set!.call(field, "Milk, eggs, tea");
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  });
  // Merged from three texts: draft "Milk, eggs", field "Milk, eggs, tea", board "Buy Milk, eggs".
  expect(onAnnotationChange).toHaveBeenLastCalledWith("a", { props: { text: "Buy Milk, eggs, tea" } });
  await act(() => root.unmount());
});

// In the first row, seven characters come in before the caret, so 3 becomes 10. In the second, the
// insertion is right at the caret, which stays at 8. In the third, the caret stands behind four
// removed characters and goes from 8 to 4.
it.each([
  ["buy| milk", "Please buy milk and bread", "Please buy| milk and bread"],
  ["Buy milk|", "Buy milk and bread", "Buy milk| and bread"],
  ["Buy milk| now", "Buy now", "Buy |now"],
])("keeps the caret between one's own words while others write in %j", (marked, after, expected) => {
  const place = placeAfter(marked.replace("|", ""), after, marked.indexOf("|"));
  expect(`${after.slice(0, place)}|${after.slice(place)}`).toBe(expected);
});
