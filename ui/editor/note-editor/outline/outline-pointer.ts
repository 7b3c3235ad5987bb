/*
 * Turns pointer and key events in the editor into outline actions. A primary press on a bullet or
 * guide is remembered, and what follows decides its meaning: a release folds or selects, a mostly
 * vertical move drags the block, and holding still on a row opens the menu. Moving away, an edit
 * or a cancelled pointer forgets the press together with its timer. With no press pending, moves
 * only update the hover state.
 */
import { type Extension, Prec } from "@codemirror/state";
import { type EditorView, keymap, ViewPlugin } from "@codemirror/view";
import { blockRangeAtLine } from "../../kit/commands/block-ranges";
import { dragBlock } from "../block-drag/drag-interaction";
import { openOutlineMenu, selectRow, toggleHeadingChildren, toggleRowFold } from "./outline-actions";
import { hoverOutline, outlineGuideAt, outlineRowAtPoint } from "./outline-presentation";
import { type OutlineRow, outlineRowAtCursor } from "./outline-rows";

const LONG_PRESS_MS = 500;
const MOVE_TOLERANCE_PX = 5;

/**
 * `isOpened` tells the release that the long press has already opened the menu.
 */
type Press = { readonly event: PointerEvent } & (
  | { readonly kind: "guide"; readonly headingIndex: number }
  | { readonly kind: "row"; readonly row: OutlineRow; isOpened: boolean }
);

/** Presses on bullets and guides, by which rows fold and move. Everything else is a press on the text. */
class OutlinePointer {
  private press: Press | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly view: EditorView) {}

  update({ docChanged }: { readonly docChanged: boolean }): void {
    // The remembered row offsets and heading index belong to the text before the edit.
    if (docChanged) this.clear();
  }

  destroy(): void {
    this.clear();
  }

  down(event: PointerEvent): boolean {
    // Drops an earlier press first, so a second finger or another button also ends the one under
    // way.
    this.clear();
    if (!event.isPrimary || event.button !== 0) return false;
    const point = { x: event.clientX, y: event.clientY };
    const row = outlineRowAtPoint(this.view, point);
    // Rows win over guides where both are within reach; hovering uses the same order.
    const guide = row ? null : outlineGuideAt(this.view, point);
    if (row) {
      const press: Press = { event, kind: "row", row, isOpened: false };
      this.press = press;
      // The press stays in place after the menu opens, so that the release can see `isOpened` and
      // do nothing.
      this.timer = setTimeout(() => {
        press.isOpened = true;
        openOutlineMenu(this.view, row, point);
      }, LONG_PRESS_MS);
    } else if (guide) this.press = { event, kind: "guide", headingIndex: guide.headingIndex };
    else return false;
    // A finger may still scroll from here.
    if (event.pointerType !== "touch") event.preventDefault();
    // Returning true tells CodeMirror that the event is dealt with. A touch is remembered all the
    // same, so a tap still folds.
    return event.pointerType !== "touch";
  }

  move(event: PointerEvent): boolean {
    const { press, view } = this;
    if (!press) {
      if (event.pointerType !== "touch") hoverOutline(view, { x: event.clientX, y: event.clientY });
      return false;
    }
    const across = Math.abs(event.clientX - press.event.clientX);
    const down = Math.abs(event.clientY - press.event.clientY);
    // A move of 3 by 4 pixels is exactly 5 and still counts as holding still. At 2 across and 6
    // down it is about 6.3, and a drag begins; at 6 across and 2 down the press is just forgotten.
    if (Math.hypot(across, down) <= MOVE_TOLERANCE_PX) return false;
    this.clear();
    // A finger scrolls.
    const isDrag = press.kind === "row" && !press.isOpened && down > across && event.pointerType !== "touch";
    if (!isDrag || view.state.readOnly) return false;
    const nothing = () => {};
    // The press was cleared above, so the release will not fold the row as well.
    dragBlock(view, blockRangeAtLine(view.state, press.row.from), press.event, { onClick: nothing, onEnd: nothing });
    return true;
  }

  up(event: PointerEvent): boolean {
    const { press, view } = this;
    // Also leaves when there is no press, as undefined never equals a pointer id.
    if (press?.event.pointerId !== event.pointerId) return false;
    this.clear();
    if (press.kind === "guide") return toggleHeadingChildren(view, press.headingIndex);
    if (press.isOpened) return false;
    // Rows without anything to fold, such as a one-line paragraph, are selected.
    if (!toggleRowFold(view, press.row)) selectRow(view, press.row);
    return true;
  }

  menu(event: MouseEvent): boolean {
    const point = { x: event.clientX, y: event.clientY };
    const row = outlineRowAtPoint(this.view, point);
    if (!row) return false;
    // Stops the long-press timer, which would otherwise open the menu a second time.
    this.clear();
    event.preventDefault();
    openOutlineMenu(this.view, row, point);
    return true;
  }

  clear(): void {
    clearTimeout(this.timer);
    this.press = null;
  }
}

const outlinePointer = ViewPlugin.fromClass(OutlinePointer, {
  eventHandlers: {
    pointerdown(event) {
      return this.down(event);
    },
    // The browser would put the caret there.
    mousedown: (event, view) => {
      const point = { x: event.clientX, y: event.clientY };
      return outlineRowAtPoint(view, point) !== null || outlineGuideAt(view, point) !== null;
    },
    pointermove(event) {
      return this.move(event);
    },
    pointerup(event) {
      return this.up(event);
    },
    pointercancel() {
      this.clear();
    },
    pointerleave(_, view) {
      hoverOutline(view, null);
    },
    contextmenu(event) {
      return this.menu(event);
    },
  },
});

/** Shows what can be done with the block at the caret, also while the text is no outline. */
export function openMenuAtCaret(view: EditorView): boolean {
  const row = outlineRowAtCursor(view.state);
  // False lets the key go on to other bindings.
  if (!row) return false;
  // Far from what is in sight, the caret has no place.
  const place = view.coordsAtPos(view.state.selection.main.head) ?? view.dom.getBoundingClientRect();
  openOutlineMenu(view, row, { x: place.left, y: place.bottom });
  return true;
}

export const outlineInteraction: Extension = [
  outlinePointer,
  Prec.high(
    keymap.of([
      { key: "ContextMenu", run: openMenuAtCaret },
      { key: "Shift-F10", run: openMenuAtCaret },
    ]),
  ),
];
