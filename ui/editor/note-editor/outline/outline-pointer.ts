import { type Extension, Prec } from "@codemirror/state";
import { type EditorView, keymap, ViewPlugin } from "@codemirror/view";
import { openOutlineMenu, selectRow, toggleHeadingChildren, toggleRowFold } from "./outline-actions";
import { outlineGuideAt, outlineRowAtPoint } from "./outline-presentation";
import { type OutlineRow, outlineRowAtCursor } from "./outline-rows";

const LONG_PRESS_MS = 500;
const MOVE_TOLERANCE_PX = 5;

type Press = { readonly x: number; readonly y: number; readonly pointerId: number } & (
  | { readonly kind: "guide"; readonly headingIndex: number }
  | { readonly kind: "row"; readonly row: OutlineRow; isOpened: boolean }
);

/** Presses on bullets and guides. Everything else is a press on the text. */
class OutlinePointer {
  private press: Press | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly view: EditorView) {}

  update({ docChanged }: { readonly docChanged: boolean }): void {
    if (docChanged) this.clear();
  }

  destroy(): void {
    this.clear();
  }

  down(event: PointerEvent): boolean {
    this.clear();
    if (!event.isPrimary || event.button !== 0) return false;
    const point = { x: event.clientX, y: event.clientY };
    const start = { ...point, pointerId: event.pointerId };
    const row = outlineRowAtPoint(this.view, point);
    const guide = row ? null : outlineGuideAt(this.view, point);
    if (row) {
      const press: Press = { ...start, kind: "row", row, isOpened: false };
      this.press = press;
      this.timer = setTimeout(() => {
        press.isOpened = true;
        openOutlineMenu(this.view, row, point);
      }, LONG_PRESS_MS);
    } else if (guide) this.press = { ...start, kind: "guide", headingIndex: guide.headingIndex };
    else return false;
    // A finger may still scroll from here.
    if (event.pointerType !== "touch") event.preventDefault();
    return event.pointerType !== "touch";
  }

  move(event: PointerEvent): boolean {
    const { press } = this;
    if (press && Math.hypot(event.clientX - press.x, event.clientY - press.y) > MOVE_TOLERANCE_PX) this.clear();
    return false;
  }

  up(event: PointerEvent): boolean {
    const { press, view } = this;
    if (press?.pointerId !== event.pointerId) return false;
    this.clear();
    if (press.kind === "guide") return toggleHeadingChildren(view, press.headingIndex);
    if (press.isOpened) return false;
    if (!toggleRowFold(view, press.row)) selectRow(view, press.row);
    return true;
  }

  menu(event: MouseEvent): boolean {
    const point = { x: event.clientX, y: event.clientY };
    const row = outlineRowAtPoint(this.view, point);
    if (!row) return false;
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
    contextmenu(event) {
      return this.menu(event);
    },
  },
});

function openMenuAtCaret(view: EditorView): boolean {
  const row = outlineRowAtCursor(view.state);
  const place = view.coordsAtPos(view.state.selection.main.head);
  if (!row || !place) return false;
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
