import { messageOf } from "../../../shared/error-message";
import { audienceOf } from "../../../ui/editor/note-editor/private-words";
import { showToast } from "../../../ui/kit/toast";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals, CanvasNodeList, HistoryOperations } from "../contracts/editor";
import { type CanvasHistoryStep, createCanvasHistory } from "./canvas-history";

/** Undo and redo on an open board. */
export function createHistoryOperations(editor: CanvasEditorInternals): HistoryOperations {
  const history = createCanvasHistory();
  /** The step begun last. Each waits for the one before, its save included, and so sees what that one wrote. */
  let last: Promise<void> = Promise.resolve();
  const showState = () => editor.view.set(history.state());
  /** What goes with the making of nodes, by their ids. */
  const followers = new Map<string, () => void>();

  /** What has to follow a step that was just undone. */
  function takeFollowers({ canvas, changedIds }: Extract<CanvasHistoryStep, { status: "applied" }>): (() => void)[] {
    const present = new Set(canvas.nodes.map(({ id }) => id));
    return changedIds.flatMap((id) => {
      const follow = present.has(id) ? undefined : followers.get(id);
      if (follow) followers.delete(id);
      return follow ?? [];
    });
  }

  async function step(direction: "undo" | "redo"): Promise<void> {
    if (!editor.isLoaded() || editor.isReadOnly()) return;
    await editor.flushSaves();
    const audience = audienceOf(editor.data, editor.canvasId);
    if (history.bringsBackPrivate(direction) && audience?.hasOthers()) {
      if (!(await audience.agree())) return;
      history.publish();
    }
    const result = history[direction](editor.baseCanvas());
    const following = direction === "undo" && result.status === "applied" ? takeFollowers(result) : [];
    if (following.length > 0) history.forgetUndone();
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
    for (const follow of following) follow();
  }

  return {
    recordCanvasChange(before, after) {
      const isPrivate = audienceOf(editor.data, editor.canvasId)?.hasOthers() === false;
      const isRecorded = history.record(before, after, { isPrivate });
      if (isRecorded) showState();
      return isRecorded;
    },
    followMovedFiles: (moves) => history.followMoves(moves),
    whenNodeUndone: (nodeId, follow) => void followers.set(nodeId, follow),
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
