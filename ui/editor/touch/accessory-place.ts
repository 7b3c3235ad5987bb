import { clamp } from "../../../shared/clamp";
import { visibleViewportRect } from "./visible-viewport";

export const COLLAPSED_CLASS = "editor-mobile-accessory--collapsed";
const BUTTON_CLASS = "editor-mobile-accessory-btn";

const BUTTON_SIZE = 40;
const BUTTON_GAP = 4;
const EDGE_INSET = 6;
const OUTER_MARGIN = 8;
const DEFAULT_WIDTH = BUTTON_SIZE + 2 * EDGE_INSET;
const POPOVER_MARGIN = 8;
const LOWEST_POPOVER = 120;

export interface Place {
  readonly x: number;
  readonly y: number;
}

interface PlaceAccessoryOptions {
  readonly collapsed?: boolean;
}

/** Where the bar was left, as parts of the room that it had there: that may be smaller or turned the next time. */
const left: { expanded: Place | null; collapsed: Place | null } = { expanded: null, collapsed: null };
const DEFAULT_PLACES = { expanded: { x: 1, y: 0.5 }, collapsed: { x: 1, y: 1 } } as const;

export function forgetCollapsedPlace(): void {
  left.collapsed = null;
}

/** Puts the bar where it is wanted, else where it was left, and always where it can be seen. */
export function placeAccessoryBar(bar: HTMLElement, wanted: Place | null, options: PlaceAccessoryOptions = {}): Place {
  const state = (options.collapsed ?? bar.classList.contains(COLLAPSED_CLASS)) ? "collapsed" : "expanded";
  const viewport = visibleViewportRect();
  const highest = Math.max(BUTTON_SIZE, viewport.height - 2 * OUTER_MARGIN);
  const height = Math.min(bar.offsetHeight || naturalHeight(bar), highest);
  const room = {
    x: viewport.left + OUTER_MARGIN,
    y: viewport.top + OUTER_MARGIN,
    width: Math.max(0, viewport.width - 2 * OUTER_MARGIN - (bar.offsetWidth || DEFAULT_WIDTH)),
    height: Math.max(0, viewport.height - 2 * OUTER_MARGIN - height),
  };
  const part = left[state] ?? DEFAULT_PLACES[state];
  const { x, y } = wanted ?? { x: room.x + part.x * room.width, y: room.y + part.y * room.height };
  const place = { x: clamp(x, room.x, room.x + room.width), y: clamp(y, room.y, room.y + room.height) };
  Object.assign(bar.style, {
    left: `${Math.round(place.x)}px`,
    top: `${Math.round(place.y)}px`,
    right: "",
    bottom: "",
    width: "",
    maxHeight: `${highest}px`,
  });
  // Where a keyboard leaves no room to stand elsewhere, it says nothing of where the bar is wanted.
  left[state] = {
    x: room.width > 0 ? (place.x - room.x) / room.width : part.x,
    y: room.height > 0 ? (place.y - room.y) / room.height : part.y,
  };
  return place;
}

/** How much of a text at its right a bar covers that stands at the right edge of what can be seen. */
export function roomBesideBar(bar: HTMLElement, text: HTMLElement): number {
  const { left: start, right: end } = bar.getBoundingClientRect();
  const isAtEdge = end >= visibleViewportRect().right - OUTER_MARGIN - 1;
  return isAtEdge ? Math.max(0, text.getBoundingClientRect().right - start) : 0;
}

function naturalHeight(bar: HTMLElement): number {
  const buttons = Math.max(1, bar.querySelectorAll(`.${BUTTON_CLASS}:not([hidden])`).length);
  return 2 * EDGE_INSET + buttons * BUTTON_SIZE + (buttons - 1) * BUTTON_GAP;
}

/** Puts a menu beside its button, on the side with more room. */
export function placePopover(popover: HTMLElement, button: HTMLElement): void {
  popover.style.visibility = "hidden";
  const viewport = visibleViewportRect();
  popover.style.maxHeight = `${Math.max(LOWEST_POPOVER, viewport.height - 2 * POPOVER_MARGIN)}px`;
  const anchor = button.getBoundingClientRect();
  const { width, height } = popover.getBoundingClientRect();
  const before = anchor.left - POPOVER_MARGIN - width;
  const behind = anchor.right + POPOVER_MARGIN;
  const fitsBefore = before >= viewport.left + POPOVER_MARGIN;
  const fitsBehind = behind + width <= viewport.right - POPOVER_MARGIN;
  const isRight = (anchor.left + anchor.right) / 2 > (viewport.left + viewport.right) / 2;
  const x = isRight ? (fitsBefore || !fitsBehind ? before : behind) : fitsBehind || !fitsBefore ? behind : before;
  const y = (anchor.top + anchor.bottom - height) / 2;
  const lastX = viewport.right - POPOVER_MARGIN - width;
  const lastY = viewport.bottom - POPOVER_MARGIN - height;
  popover.style.left = `${clamp(x, viewport.left + POPOVER_MARGIN, lastX)}px`;
  popover.style.top = `${clamp(y, viewport.top + POPOVER_MARGIN, lastY)}px`;
  popover.style.visibility = "";
}
