/*
 * Puts a draggable, focusable separator on each boundary between a region's slots. Pointer and
 * arrow keys both turn into a boundary position from 0 to 1, which resizeSlotPair makes into new
 * shares and `show` draws on the grid and the handles. `shares` is the one state that all handles
 * of the grid have in common. Nothing is stored while a boundary moves: the record is written when
 * the pointer or the arrow key is let go.
 */
import { clamp } from "../../../../shared/clamp";
import { buildElement } from "../../../kit/build-element";
import type { ShownRegion } from "./contracts";
import { resizeSlotPair } from "./region-changes";

/** How far an arrow key moves a boundary, as a part of the region's width. */
const KEY_STEP = 0.02;

/** Gives each slot its share of the width. The style sheet stacks them where there is no room. */
export function layOutGrid(grid: HTMLElement, shares: readonly number[]): void {
  // The minimum of 0 lets a slot get narrower than its content, which a bare `fr` would not.
  // Shares of 0.25 and 0.75 give "minmax(0, 0.25fr) minmax(0, 0.75fr)".
  grid.style.setProperty("--region-tracks", shares.map((share) => `minmax(0, ${share}fr)`).join(" "));
}

/** The boundaries between the slots, by which they are made wider and narrower. */
export function createResizeHandles(region: ShownRegion, grid: HTMLElement, initial: readonly number[]): HTMLElement[] {
  let shares = initial;
  // With shares of 0.2, 0.3 and 0.5, the boundary after index 1 is at 0.5.
  const boundaryAfter = (index: number) => shares.slice(0, index + 1).reduce((total, share) => total + share, 0);
  const show = (next: readonly number[]) => {
    shares = next;
    layOutGrid(grid, shares);
    for (const [index, handle] of handles.entries()) {
      handle.style.left = `${boundaryAfter(index) * 100}%`;
      handle.setAttribute("aria-valuenow", String(Math.round(boundaryAfter(index) * 100)));
    }
  };
  const save = () => {
    // Taken now, as the record may be changed later, after another drag has begun.
    const slotWidths = [...shares];
    const { columns } = region.props!.layout;
    void region.saveRegionRecord((stored) => {
      // Slots that came or went meanwhile have widths of their own.
      if (stored.layout.columns !== columns) return stored;
      return { ...stored, layout: { ...stored.layout, slotWidths } };
    });
  };

  const drag = (handle: HTMLElement, index: number, press: PointerEvent) => {
    if (press.button !== 0 || !press.isPrimary) return;
    press.preventDefault();
    press.stopPropagation();
    // Each move is reckoned from the shares at the press, not from the last move, and a cancelled
    // drag goes back to them.
    const before = shares;
    const follow = ({ clientX }: PointerEvent) => {
      const { left, width } = grid.getBoundingClientRect();
      // A grid without width would mean dividing by zero, so the boundary stays. With left 100 and
      // width 400, a pointer at 300 gives 0.5.
      const boundary = width > 0 ? clamp(clientX - left, 0, width) / width : boundaryAfter(index);
      show(resizeSlotPair(before, index, boundary));
    };
    const listening = new AbortController();
    const { signal } = listening;
    const isOurs = (event: PointerEvent) => event.pointerId === press.pointerId;
    // Moves keep coming to the narrow handle when the pointer has left it.
    handle.setPointerCapture(press.pointerId);
    handle.addEventListener("pointermove", (event) => isOurs(event) && follow(event), { signal });
    handle.addEventListener("pointerup", (event) => isOurs(event) && end(save), { signal });
    handle.addEventListener("pointercancel", (event) => isOurs(event) && end(() => show(before)), { signal });
    const end = (finish: () => void) => {
      listening.abort();
      finish();
    };
    follow(press);
  };

  // One handle fewer than slots: three shares give handles 0 and 1, each after the slot of its
  // index.
  const handles = initial.slice(1).map((_, index) => {
    const handle: HTMLElement = buildElement("div", {
      class: "cm-quimbel-region-resize-handle",
      role: "separator",
      "aria-orientation": "vertical",
      "aria-label": "Resize slots",
      title: "Resize slots",
      tabindex: "0",
      onPointerdown: (event) => drag(handle, index, event),
      onKeydown: (event) => {
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
        if (!step) return;
        event.preventDefault();
        event.stopPropagation();
        show(resizeSlotPair(shares, index, boundaryAfter(index) + step));
      },
      // A key held down repeats its steps, but is saved once.
      onKeyup: ({ key }) => {
        if (key === "ArrowLeft" || key === "ArrowRight") save();
      },
    });
    return handle;
  });
  // Has to come after `handles` is set, since `show` goes through them.
  show(initial);
  return handles;
}
