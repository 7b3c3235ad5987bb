// @vitest-environment happy-dom
import { ReactFlowProvider } from "@xyflow/react";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { EditorContext } from "../board/editor-context";
import type { CanvasNodeData } from "../contracts/node-data";
import type { PaletteAction } from "../contracts/palette";
import { createTestBoard } from "../gestures/test-board";
import { CanvasNodeShell } from "./node-shell";

/**
 * Mounts one shell around a single plain button and gives that button the focus, which is what
 * brings up the toolbar the tests look at. The root is unmounted when the test ends.
 */
async function showNode(actions: readonly PaletteAction[], isReadOnly = false) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { editor } = createTestBoard([{ id: "a" }], { isReadOnly: () => isReadOnly });
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  onTestFinished(() => act(() => root.unmount()));
  // Just the fields these tests need, hence the double cast. With pileId null there is no "Take
  // out of pile" entry, and onToggleLock is absent, so a test must not press the lock.
  const data = { canvasNodeId: "a", pileId: null, locked: false, onArrowConnectionStart() {} };
  await act(() =>
    root.render(
      <EditorContext.Provider value={editor}>
        <ReactFlowProvider>
          <CanvasNodeShell nodeType="item-card" nodeData={data as unknown as CanvasNodeData} actions={actions}>
            <button type="button">Text</button>
          </CanvasNodeShell>
        </ReactFlowProvider>
      </EditorContext.Provider>,
    ),
  );
  await act(() => place.querySelector("button")!.focus());
  return place;
}

// An editable board puts the lock after the two given actions. A read-only one drops "remove",
// whose key isn't among those that change nothing, and has neither the move button, the lock nor
// resize handles.
it.each([
  [false, ["Move canvas item", "Centre and fit", "Remove from canvas", "Lock in place"], true],
  [true, ["Centre and fit"], false],
])("offers what can be done with a node (read-only: %s)", async (isReadOnly, offered, hasHandles) => {
  const action = (key: string, title: string) => ({ key, title, onClick() {} });
  const place = await showNode([action("fit", "Centre and fit"), action("remove", "Remove from canvas")], isReadOnly);
  const buttons = [...place.querySelectorAll("[role=toolbar] button")];
  expect(buttons.map((button) => button.getAttribute("aria-label"))).toEqual(offered);
  expect(place.querySelector(".canvas-resize-handle") !== null).toBe(hasHandles);
});

it("keeps the toolbar of a node as long as somebody picks a colour", async () => {
  // Set before anything is mounted, so that timers the components start are the ones moved on
  // below.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const place = await showNode([{ kind: "color", key: "colour", title: "Colour", value: "#ffffff", onChange() {} }]);
  const button = place.querySelector<HTMLElement>("[aria-label=Colour]")!;
  await act(() => button.focus());
  await act(() => button.click());
  await act(() => vi.advanceTimersByTime(5000));
  expect(document.querySelector(".quimbel-color-picker")).not.toBeNull();
  await act(() => document.body.dispatchEvent(new Event("pointerdown", { bubbles: true })));
  expect(document.querySelector(".quimbel-color-picker")).toBeNull();
  // The same five seconds left the picker standing while it was open; now that it is closed they
  // take the toolbar away.
  await act(() => vi.advanceTimersByTime(5000));
  expect(place.querySelector("[role=toolbar]")).toBeNull();
});
