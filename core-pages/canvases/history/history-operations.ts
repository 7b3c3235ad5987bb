import { messageOf } from "../../../shared/error-message";
import { showToast } from "../../../ui/kit/toast";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals, CanvasNodeList, HistoryOperations } from "../contracts/editor";
import { createCanvasHistory } from "./canvas-history";

/** Undo and redo on an open board. */
export function createHistoryOperations(editor: CanvasEditorInternals): HistoryOperations {
  const history = createCanvasHistory();
  /** The step begun last. Each waits for the one before, its save included, and so sees what that one wrote. */
  let last: Promise<void> = Promise.resolve();
  const showState = () => editor.view.set(history.state());

  async function step(direction: "undo" | "redo"): Promise<void> {
    if (!editor.isLoaded() || editor.isReadOnly()) return;
    await editor.flushSaves();
    const result = history[direction](editor.baseCanvas());
    showState();
    if (result.status === "invalidated") {
      showToast({ message: `Couldn't ${direction} that change because those items have changed since.` });
    }
    if (result.status !== "applied") return;
    const nodes = editor.normalizeCanvasFlowNodes(nodesAfter(editor, result.canvas, result.changedIds));
    editor.replaceNodes(nodes);
    const options = { record: false, allowEmpty: true };
    // The board shows the step. What its file doesn't take now is owed like any other change, and told.
    await editor.guardedCanvasSave(nodes, options).catch(() => editor.scheduleSave(options));
  }

  return {
    recordCanvasChange(before, after) {
      const isRecorded = history.record(before, after);
      if (isRecorded) showState();
      return isRecorded;
    },
    followMovedFiles: (moves) => history.followMoves(moves),
    resetCanvasHistory() {
      history.reset();
      showState();
    },
    applyCanvasUndoRedo(direction) {
      last = last
        .then(() => step(direction))
        .catch((error: unknown) => {
          console.error(`[canvases] ${direction} failed:`, error);
          showToast({ message: `Couldn't ${direction} that change: ${messageOf(error)}` });
        });
      return last;
    },
  };
}

/** The board's nodes for the canvas of a step. Those that the step left alone stay the same objects. */
function nodesAfter(
  editor: CanvasEditorInternals,
  canvas: CanvasDocument,
  changedIds: readonly string[],
): CanvasNodeList {
  const changed = new Set(changedIds);
  const present = new Map(editor.nodes().map((node) => [node.id, node]));
  const returning = canvas.nodes.filter(({ id }) => changed.has(id) || !present.has(id));
  const fresh = new Map(
    editor
      .nodesFromCanvas(returning)
      .map((node) => [node.id, present.get(node.id)?.selected ? { ...node, selected: true } : node]),
  );
  const known = new Set([...canvas.nodes, ...editor.baseCanvas().nodes].map(({ id }) => id));
  return [
    ...canvas.nodes.flatMap(({ id }) => fresh.get(id) ?? present.get(id) ?? []),
    // A card whose save was refused is on the board alone. No step may take it along.
    ...editor.nodes().filter(({ id }) => !known.has(id)),
  ];
}
