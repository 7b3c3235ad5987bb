import { scanMarkdownBlocks } from "../../../note/structure/markdown-blocks";
import { editorNotePart, editorSourceNoteId, noteAround } from "../../kit/state-values";
import type { Point } from "./drop-plan";
import { type DraggedBlock, removeSourceUntilUndone } from "./move-blocks";

/** A board that takes blocks hears these two events on its element. Without a `noteId` the drag has left it. */
const DRAG_EVENT = "quimbel:canvas-block-drag";
const DROP_EVENT = "quimbel:canvas-block-drop";

/** A paragraph or a heading on its way over canvases. Other blocks have no cards. */
export class CanvasDrop {
  private surface: Element | null = null;
  private readonly detail: object | null;

  constructor(dragged: DraggedBlock) {
    const { range, text } = dragged;
    const { state } = dragged.view;
    const noteId = state.facet(editorSourceNoteId);
    // The canvas counts in the whole note, of which a column shows a part.
    const note = noteAround(state);
    const start = state.facet(editorNotePart)?.from() ?? 0;
    const line = note.linesBefore + state.doc.lineAt(range.from).number - 1;
    const blocks = noteId ? scanMarkdownBlocks(note.text) : [];
    const block = blocks.find(({ lineStart, lineEnd }) => lineStart <= line && line <= lineEnd);
    const isCard = block?.kind === "heading" || block?.kind === "paragraph";
    this.detail = isCard
      ? {
          noteId,
          block,
          mode: block.kind === "heading" ? "section" : "paragraph",
          sourceRange: { from: start + range.from, to: start + range.to },
          sourceText: text,
          removeSource: (takeBack: () => void) => removeSourceUntilUndone(dragged, takeBack),
        }
      : null;
  }

  /** Whether the block is over a canvas that would take it. */
  move(point: Point): boolean {
    const surface = this.detail && surfaceAt(point);
    if (surface !== this.surface) this.leave();
    this.surface = surface;
    if (surface) tell(surface, DRAG_EVENT, { ...this.detail, block: undefined }, point);
    return surface !== null;
  }

  leave(): void {
    if (this.surface) tell(this.surface, DRAG_EVENT, {}, { x: 0, y: 0 });
    this.surface = null;
  }

  drop(point: Point): boolean {
    const { surface, detail } = this;
    this.surface = null;
    if (!surface || !detail) return false;
    tell(surface, DROP_EVENT, detail, point);
    return true;
  }
}

function surfaceAt({ x, y }: Point): Element | null {
  return document.elementFromPoint(x, y)?.closest(".canvas-flow") ?? null;
}

function tell(surface: Element, type: string, detail: object, { x, y }: Point): void {
  const all = { ...detail, clientX: x, clientY: y };
  surface.dispatchEvent(new CustomEvent(type, { bubbles: true, composed: true, detail: all }));
}
