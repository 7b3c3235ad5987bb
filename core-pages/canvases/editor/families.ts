import { createArrangeOperations } from "../arrange/arrange-operations";
import type { CanvasEditorInternals, CanvasEditorOperations } from "../contracts/editor";
import { createExportOperations } from "../export/export-operations";
import { createHistoryOperations } from "../history/history-operations";
import { createMenuOperations } from "../menus/menu-operations";
import { createPileOperations } from "../piles/pile-actions";

/** Every operation on the board, by family. */
export function editorOperations(editor: CanvasEditorInternals): CanvasEditorOperations {
  return {
    ...MISSING,
    ...createHistoryOperations(editor),
    ...createArrangeOperations(editor),
    ...createExportOperations(editor),
    ...createPileOperations(editor),
    ...createMenuOperations(editor),
  };
}

const nothing = () => {};
const no = () => false;
const done = async () => {};

/** What no family brings yet. An operation goes from here when its family gets its line above. */
const MISSING = {
  handleCanvasTouchStart: no,
  handleCanvasTouchMove: no,
  handleCanvasTouchEnd: no,
  handleCanvasNodeDragStart: nothing,
  handleCanvasNodeDrag: nothing,
  handleCanvasNodeDragStop: nothing,
  onArrowConnectionStart: nothing,
  onArrowEndpointDrag: nothing,
  onArrowEndpointNudge: nothing,
  onArrowStyleChange: nothing,
  onToggleLock: nothing,
  onMindmapContainerChange: no,
  onAnnotationChange: nothing,
  onAnnotationResizeStart: nothing,
  onAnnotationResize: nothing,
  startArrowFromCanvas: no,
  moveArrowInProgress: no,
  endArrowInProgress: no,
  removeCanvasNode: nothing,
  removeCanvasNodes: nothing,
  onOpenCardSettings: nothing,
  onHoverOpen: nothing,
  onHoverWikilink: nothing,
  onSearchConfigChange: nothing,
  onAggregateConfigChange: nothing,
  handleCanvasDragOver: nothing,
  handleCanvasDragLeave: nothing,
  handleCanvasDrop: done,
  handleCanvasBlockDrag: nothing,
  handleCanvasBlockDrop: done,
  addConnectedNotes: nothing,
};
