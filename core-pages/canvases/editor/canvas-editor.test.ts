// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { makeLinkCardNode } from "../../../ui/records/canvas/node-factories";
import type { PageContext } from "../../../ui/records/workspace/page-context";
import { noteText, openTestVault } from "../../../ui/vault/data-layer/test-vault";
import type { WorkspaceContext } from "../../../ui/vault/data-layer/workspace/workspace-context";
import { createSharedWorkspacePolicy } from "../../../ui/vault/data-layer/workspace/workspace-policies";
import { type BoardScreen, CanvasEditor } from "./canvas-editor";

// Loads a canvas as a viewer, selects a card, and changes the file from outside. The card must
// follow while selection and view stay.
it("leaves whoever may only read a canvas where they look when its owner changes it", async () => {
  const canvas = (x: number) =>
    JSON.stringify({
      version: 1,
      nodes: [{ id: "a", type: "link-card", x, y: 0, width: 200, height: 100, props: {} }],
      edges: [],
    });
  const { data, fs } = await openTestVault({
    "Ours/Board.md": noteText("b", "Board", "", "type: canvas\n"),
    "Ours/Board.canvas.json": canvas(0),
  });
  // The policy makes the folder "Ours" a shared workspace in which this person is only a viewer,
  // which is why the editor is read-only.
  const roots = [{ rootScopeId: "r", localMountPath: "Ours" }];
  data.setWorkspacePolicy(
    createSharedWorkspacePolicy({ originVaultId: "v", role: "viewer", controlGeneration: 1, roots }),
  );
  vi.spyOn(data, "workspaceContext", "get").mockReturnValue({ kind: "shared-workspace" } as WorkspaceContext);
  const editor = CanvasEditor.create({ canvasId: "b", page: {} as PageContext, data, onDeleted() {} });
  const moveView = vi.fn(async () => {});
  // Both ways to move the view share one mock, so that a move is counted whichever the editor
  // uses.
  editor.attach({
    fitBounds: moveView,
    setViewport: moveView,
    getViewport: () => ({ x: 0, y: 0, zoom: 1 }),
  } as unknown as BoardScreen);
  await editor.loadCanvasIntoEditor();
  // Loading moves the view once. The count must still be 1 after the foreign change.
  await vi.waitFor(() => expect(moveView).toHaveBeenCalledOnce());
  editor.select(["a"]);

  await fs.write("Ours/Board.canvas.json", new TextEncoder().encode(canvas(40)));
  data.index.notifyVaultFileChanged("Ours/Board.canvas.json");
  await vi.waitFor(() => expect(editor.node("a")?.position.x).toBe(40));
  // Waits one frame, so that a move of the view put off until then would be counted too.
  await new Promise(requestAnimationFrame);
  expect([editor.isReadOnly(), editor.selectedIds(), moveView.mock.calls.length]).toEqual([true, ["a"], 1]);

  // The finder and the connections of a card offer it all the same.
  editor.addNodes([makeLinkCardNode("https://example.org")]);
  // The refusal is looked for in the page's text, which is where the person would read it.
  expect(document.body.textContent).toContain("Nothing can be added");
  editor.dispose();
});
