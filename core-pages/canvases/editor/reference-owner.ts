/*
 * Lets reference edits reach a canvas that is open on the board. What it reads is the live node
 * list serialized over the base canvas, and that same JSON doubles as the revision. A rewrite
 * settles pending saves, changes the matching cards in memory and then saves them through the
 * guarded save.
 */
import { asPlainObject } from "../../../shared/json/values";
import { flowToCanvas } from "../../../ui/records/canvas/flow";
import type { FileReferenceSourceOwner } from "../../../ui/vault/data-layer/operations/references";
import type { CanvasEditorInternals } from "../contracts/editor";
import { mapChanged, withProps } from "./node-operations";

export function canvasReferenceOwner(editor: CanvasEditorInternals): FileReferenceSourceOwner {
  const read = () => JSON.stringify(flowToCanvas(editor.nodes(), editor.baseCanvas()));
  return {
    read,
    revision: read,
    subscribe: (listener) => editor.subscribeNodes(listener),
    async rewrite(edits) {
      await editor.flushSaves();
      if (!editor.isLoaded()) throw new Error("Canvas is still loading; retry reference repair");
      const cards = new Map(
        edits.flatMap((edit) => (edit.kind === "canvas-card" ? [[edit.locator, edit] as const] : [])),
      );
      const next = mapChanged(editor.nodes(), (node) => {
        const edit = cards.get(node.id);
        const target = asPlainObject(node.data.props["target"]);
        const name = target["kind"] === "asset" ? "path" : "id";
        // An edit counts only while the card still points at `before`, so a card that was
        // retargeted since keeps its new target.
        if (!edit || target[name] !== edit.before) return node;
        return withProps(node, { ...node.data.props, target: { ...target, [name]: edit.after } });
      });
      editor.replaceNodes(next);
      // The board already shows the new targets by now, so a refused save has to throw for the
      // caller to know that the file lacks them.
      if (!(await editor.guardedCanvasSave(next, { record: false }))) {
        throw new Error("Canvas save needs reconciliation; retry reference repair");
      }
    },
  };
}
