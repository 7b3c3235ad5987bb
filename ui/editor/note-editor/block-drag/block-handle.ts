import { type Extension, Prec } from "@codemirror/state";
import { EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { blockRangeAtLine } from "../../kit/commands/block-ranges";
import type { TextRange } from "../../kit/contracts/view-modes";
import { parseListLine } from "../../kit/structure/list-lines";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { focusLine } from "../../kit/view-effects";
import { toggleSection } from "../../kit/view-modes/folding";
import { dragBlock } from "./drag-interaction";
import { markdownDrop } from "./markdown-drop";
import "./block-drag.css";

interface Place {
  readonly left: number;
  readonly top: number;
  /** Narrow editors have no room for a handle beside the mark that folds the line: it lies over that, and folds, too. */
  readonly foldMark: HTMLElement | null;
}

/** The handle beside the line under the pointer, by which its block is dragged. One for each editor. */
class BlockHandle {
  private readonly element: HTMLElement;
  private lineFrom = -1;
  private isDragging = false;
  private isOverFoldMark = false;
  /** A finger points at nothing once it is lifted, and the handle stays where it was. */
  private isByFinger = false;
  private readonly listening = new AbortController();

  constructor(private readonly view: EditorView) {
    this.element = buildElement(
      "div",
      {
        class: "note-block-handle",
        "aria-hidden": "true",
        hidden: true,
        onPointerdown: (event) => this.press(event),
        // A finger that rests on it before it moves asks for no menu.
        onContextmenu: (event) => {
          if (!this.isDragging) return;
          event.preventDefault();
          event.stopPropagation();
        },
      },
      [createIcon("drag", 14), createIcon("chevron-down", 14)],
    );
    view.scrollDOM.append(this.element);
    // Before drawn blocks keep it to themselves.
    for (const type of ["pointerdown", "pointermove"] as const) {
      const point = ({ pointerType }: PointerEvent) => {
        this.isByFinger = pointerType === "touch";
      };
      view.contentDOM.addEventListener(type, point, { capture: true, signal: this.listening.signal });
    }
    view.contentDOM.addEventListener("mousemove", (event) => this.showAt(event), {
      capture: true,
      signal: this.listening.signal,
    });
  }

  update({ docChanged, viewportChanged, geometryChanged }: ViewUpdate): void {
    if (this.isDragging || this.lineFrom < 0) return;
    if (docChanged || (viewportChanged && !this.isByFinger)) this.hide();
    // The keyboard of a phone takes half of the window, and the line with the caret shows its signs.
    else if (geometryChanged) {
      this.view.requestMeasure({
        key: this,
        read: () => this.lineFrom >= 0 && this.placeBeside(this.lineFrom),
        write: (place) => place !== false && this.show(this.lineFrom, place),
      });
    }
  }

  destroy(): void {
    this.listening.abort();
    this.element.remove();
  }

  hide(): void {
    if (this.isDragging) return;
    this.lineFrom = -1;
    this.element.hidden = true;
  }

  leave(target: EventTarget | null): void {
    if (!this.isByFinger && !(target instanceof Element && target.closest(".note-block-handle"))) this.hide();
  }

  showAt({ clientY, buttons, target }: MouseEvent): void {
    const { view } = this;
    // An editor in a drawn block, such as a column's, has a handle of its own.
    const isOwn = target instanceof Element && target.closest(".cm-editor") === view.dom;
    if (this.isDragging || buttons !== 0 || !isOwn) return;
    const { from, top, bottom } = view.lineBlockAtHeight(clientY - view.documentTop);
    const isBeside = clientY >= view.documentTop + top && clientY <= view.documentTop + bottom;
    const lineFrom = view.state.doc.lineAt(from).from;
    if (!isBeside) this.hide();
    else if (this.lineFrom !== lineFrom || this.element.hidden) this.show(lineFrom, this.placeBeside(lineFrom));
  }

  /** Null beside what can't be moved. */
  private placeBeside(lineFrom: number): Place | null {
    const { view } = this;
    const block = view.lineBlockAt(lineFrom);
    // What is drawn in place of lines has no letters.
    const top = view.documentTop + block.top;
    const letter = block.widget ? { top, bottom: top + 2 * view.defaultLineHeight } : view.coordsAtPos(lineFrom, 1);
    if (!letter || view.state.readOnly || view.state.doc.lineAt(lineFrom).text.trim() === "") return null;
    const scroller = view.scrollDOM.getBoundingClientRect();
    const text = view.contentDOM.getBoundingClientRect();
    const middle = (letter.top + letter.bottom) / 2;
    const foldMark = this.foldMarkNear(lineFrom, text.left);
    const mark = foldMark?.getBoundingClientRect();
    return {
      left: Math.round((mark ? mark.left + mark.width / 2 : text.left) - scroller.left + view.scrollDOM.scrollLeft),
      top: Math.round(middle - scroller.top + view.scrollDOM.scrollTop),
      foldMark,
    };
  }

  /** The mark that folds a line, if it stands where the handle belongs. */
  private foldMarkNear(lineFrom: number, edge: number): HTMLElement | null {
    const { node } = this.view.domAtPos(lineFrom);
    const line = (node instanceof Element ? node : node.parentElement)?.closest(".cm-line");
    const mark = line?.querySelector<HTMLElement>(":scope > :is(.cm-fold-toggle, .cm-indent-fold-toggle)");
    if (!mark) return null;
    const { left, height } = mark.getBoundingClientRect();
    return height > 0 && left < edge + height / 3 ? mark : null;
  }

  private show(lineFrom: number, place: Place | null): void {
    if (!place) {
      this.hide();
      return;
    }
    this.lineFrom = lineFrom;
    this.element.style.left = `${place.left}px`;
    this.element.style.top = `${place.top}px`;
    this.isOverFoldMark = place.foldMark !== null;
    this.element.classList.toggle("note-block-handle--folds", this.isOverFoldMark);
    const isFolded = place.foldMark?.getAttribute("aria-expanded") === "false";
    this.element.classList.toggle("note-block-handle--folded", isFolded);
    const click = place.foldMark?.title ?? (this.canFocus() ? "Click to focus" : null);
    this.element.title = click ? `${click} · Drag to move` : "Drag to move";
    this.element.hidden = false;
  }

  private press(event: PointerEvent): void {
    const { view, lineFrom } = this;
    if (event.button !== 0 || lineFrom < 0 || view.state.readOnly) return;
    event.preventDefault();
    event.stopPropagation();
    this.isDragging = true;
    dragBlock(view, this.rangeToDrag(), event, {
      onClick: () => {
        if (this.isOverFoldMark) toggleSection(view, lineFrom);
        else if (this.canFocus()) {
          view.dispatch({ effects: focusLine.of({ lineNumber: view.state.doc.lineAt(lineFrom).number - 1 }) });
        }
      },
      onEnd: () => {
        this.isDragging = false;
      },
    });
    this.element.hidden = false;
  }

  /** The selected lines, when the handle stands beside them; else the block. */
  private rangeToDrag(): TextRange {
    const { state } = this.view;
    const { from, to, empty } = state.selection.main;
    const first = state.doc.lineAt(from);
    const end = state.doc.lineAt(to);
    const last = to === end.from && end.number > first.number ? state.doc.line(end.number - 1) : end;
    if (!empty && this.lineFrom >= first.from && this.lineFrom <= last.to) return { from: first.from, to: last.to };
    return blockRangeAtLine(state, this.lineFrom);
  }

  /** Only what has something below it can be shown alone. */
  private canFocus(): boolean {
    const { state } = this.view;
    const line = state.doc.lineAt(Math.max(0, this.lineFrom));
    const isHeading = getStructureIndex(state).headings.some(({ lineStart }) => lineStart === line.number - 1);
    return isHeading || parseListLine(line.text) !== null;
  }
}

const handle = ViewPlugin.fromClass(BlockHandle, {
  eventObservers: {
    mouseleave({ relatedTarget }) {
      this.leave(relatedTarget);
    },
  },
});

/** Lets a person drag blocks: within the note, into another one or a column, and onto a canvas. */
export const blockDrag: Extension = [
  handle,
  markdownDrop,
  Prec.low(
    EditorView.domEventObservers({
      keydown: (_, view) => view.plugin(handle)?.hide(),
    }),
  ),
];
