import { type ItemTarget, normalizeItemCardTarget } from "../../../ui/item-card/records/targets";
import { ANNOTATION_NODE, BLOCK_CARD_NODE, ITEM_CARD_NODE } from "../../../ui/vault/canvas/records/constants";
import type { CanvasEditorInternals } from "../contracts/editor";

/** Notes that have no text to write in a card. */
const OPENED_TYPES: readonly string[] = ["canvas", "drawing", "ink"];

/** Lets the person write in a card. What can't be written there opens beside the board. */
export function beginEditing(editor: CanvasEditorInternals, nodeId: string): void {
  const node = editor.node(nodeId);
  if (!node) return;
  const target = normalizeItemCardTarget(node.data.props["target"]);
  if (isWritable(editor, node.type ?? "", target)) editor.view.set({ editingId: nodeId });
  else if (target?.kind === "asset" || target?.kind === "meta") node.data.onOpenToRight(target);
}

function isWritable({ data }: CanvasEditorInternals, nodeType: string, target: ItemTarget | null): boolean {
  if (nodeType === ANNOTATION_NODE || nodeType === BLOCK_CARD_NODE) return true;
  if (nodeType !== ITEM_CARD_NODE || target?.kind !== "meta") return false;
  const type = data.getDerivedReadableMetaById(target.id)?.type;
  return type !== undefined && !OPENED_TYPES.includes(type);
}
