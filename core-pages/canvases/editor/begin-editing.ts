import {
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  FRAME_NODE,
  ITEM_CARD_NODE,
} from "../../../ui/records/canvas/constants";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import { type ItemTarget, normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import type { CanvasEditorInternals } from "../contracts/editor";

/** Nodes with words of their own: a frame has a name, and an arrow a label. */
const WRITTEN_TYPES: readonly string[] = [ANNOTATION_NODE, ARROW_NODE, BLOCK_CARD_NODE, FRAME_NODE];
/** Notes that have no text to write in a card. */
const OPENED_TYPES: readonly string[] = ["canvas", "drawing", "ink"];

/** Lets the person write in a card. What can't be written there opens beside the board. */
export function beginEditing(editor: CanvasEditorInternals, nodeId: string): void {
  const node = editor.node(nodeId);
  if (!node || beginWriting(editor, nodeId)) return;
  const target = normalizeItemCardTarget(node.data.props["target"]);
  if (target?.kind === "asset" || target?.kind === "meta") node.data.onOpenToRight(target);
}

/** The same, but nothing opens. False for a card without text to write in. */
export function beginWriting(editor: CanvasEditorInternals, nodeId: string): boolean {
  const node = editor.node(nodeId);
  const target = normalizeItemCardTarget(node?.data.props["target"]);
  const isLockedText = node?.type === ANNOTATION_NODE && isCanvasNodeLocked(node.data);
  const isText = node !== undefined && !isLockedText && isWritable(editor, node.type ?? "", target);
  if (isText) editor.view.set({ editingId: nodeId });
  return isText;
}

function isWritable({ data }: CanvasEditorInternals, nodeType: string, target: ItemTarget | null): boolean {
  if (WRITTEN_TYPES.includes(nodeType)) return true;
  if (nodeType !== ITEM_CARD_NODE || target?.kind !== "meta") return false;
  const type = data.getFile(target.id)?.type;
  return type !== undefined && !OPENED_TYPES.includes(type);
}
