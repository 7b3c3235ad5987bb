import { type BlockMoveIntent, canTakeChildBlock } from "../../../ui/editor/kit/commands/block-move";

/** The note's card under the pointer, and the block in it. */
export interface CanvasNoteBlockHit {
  /** The element that shows the note's text. */
  readonly node: HTMLElement;
  readonly noteId: string;
  readonly block: HTMLElement | null;
  /** Counted from 0 in the note's text. */
  readonly blockLine: number | null;
}

export interface BlockDropTarget extends CanvasNoteBlockHit {
  readonly intent: BlockMoveIntent;
}

interface ClientPoint {
  readonly clientX: number;
  readonly clientY: number;
}

/** How far right of a block's edge the pointer asks for a place below it. */
const CHILD_INDENT = 50;

export function hitTestCanvasNoteBlock({ clientX, clientY }: ClientPoint): CanvasNoteBlockHit | null {
  const hit = document.elementFromPoint(clientX, clientY);
  const node = hit?.closest<HTMLElement>("[data-canvas-note-id]");
  const noteId = node?.dataset.canvasNoteId;
  if (!hit || !node || !noteId) return null;
  const around = hit.closest<HTMLElement>("[data-canvas-block-line]");
  const block = around && node.contains(around) ? around : nearestBlock(node, clientY);
  const line = Number.parseInt(block?.dataset.canvasBlockLine ?? "", 10);
  return { node, noteId, block, blockLine: Number.isNaN(line) ? null : line };
}

/** Where a block would go that is dropped here. */
export function resolveCanvasBlockDropTarget(point: ClientPoint, draggedText = ""): BlockDropTarget | null {
  const hit = hitTestCanvasNoteBlock(point);
  if (!hit) return null;
  return { ...hit, intent: hit.block ? intentOn(hit.block, point, draggedText) : "after" };
}

function intentOn(block: HTMLElement, { clientX, clientY }: ClientPoint, draggedText: string): BlockMoveIntent {
  const { left, top, height } = block.getBoundingClientRect();
  // A rendered item has lost the sign that made it one.
  const text = block.tagName === "LI" ? `- ${block.textContent ?? ""}` : (block.textContent ?? "");
  if (clientX > left + CHILD_INDENT && canTakeChildBlock(draggedText, text)) return "child";
  return clientY < top + height / 2 ? "before" : "after";
}

function nearestBlock(node: HTMLElement, y: number): HTMLElement | null {
  let nearest: HTMLElement | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const block of node.querySelectorAll<HTMLElement>("[data-canvas-block-line]")) {
    const { top, bottom } = block.getBoundingClientRect();
    const distance = y < top ? top - y : y > bottom ? y - bottom : 0;
    if (distance < least) {
      nearest = block;
      least = distance;
    }
  }
  return nearest;
}
