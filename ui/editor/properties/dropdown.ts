import { makeRoomInDialog } from "../../kit/dialog-room";
import { editorServices } from "../kit/services";
import { openFieldLayer } from "./field-layer";

export interface DropdownOptions {
  readonly field: HTMLElement;
  readonly element: HTMLElement;
  readonly minWidth: number;
  /** Less than this below the field, and the list opens above it if there is more room. */
  readonly minHeight: number;
  /** What the element needs once it is filled, if it isn't yet. */
  readonly height?: number;
  /** A press elsewhere, or Escape. */
  readonly onDismiss: (how: "press" | "escape") => void;
  /** The height that the element may take. */
  readonly onPlace?: (maxHeight: number) => void;
}

export interface Dropdown {
  /** Places the element again after the field or the list changed. */
  place(): void;
  close(): void;
}

const MAX_WIDTH = 448;
const MARGIN = 8;
const GAP = 4;

/** Hangs a list under a field, and keeps it there while pages scroll. */
export function openDropdown(options: DropdownOptions): Dropdown {
  const { field, element, onDismiss } = options;
  const release = editorServices().holdActiveNoteOpen?.(field, null);
  const leaveKeys = openFieldLayer(element, field, () => onDismiss("escape"));
  /** The most that a dialog leaves above its buttons. */
  let room: number | null = null;
  const listeners = new AbortController();
  const capture = { capture: true, signal: listeners.signal };
  document.body.append(element);
  document.addEventListener(
    "mousedown",
    ({ target }) => {
      if (!field.contains(target as Node) && !element.contains(target as Node)) onDismiss("press");
    },
    capture,
  );
  document.addEventListener("scroll", ({ target }) => !element.contains(target as Node) && follow(), capture);
  window.addEventListener("resize", place, capture);
  place();

  function place(): void {
    if (!field.isConnected) return;
    room = makeRoomInDialog(field, element, options.height);
    follow();
  }

  function follow(): void {
    if (!field.isConnected) return;
    const { clientWidth, clientHeight } = document.documentElement;
    const viewport = { width: clientWidth || window.innerWidth, height: clientHeight || window.innerHeight };
    const box = placeDropdown(field.getBoundingClientRect(), viewport, options);
    element.style.width = `${box.width}px`;
    element.style.left = `${box.left}px`;
    element.style.top = box.top === null ? "auto" : `${box.top}px`;
    element.style.bottom = box.bottom === null ? "auto" : `${box.bottom}px`;
    const maxHeight = Math.min(box.maxHeight, room ?? box.maxHeight);
    element.style.maxHeight = `${maxHeight}px`;
    options.onPlace?.(maxHeight);
  }

  return {
    place,
    close() {
      listeners.abort();
      leaveKeys();
      element.remove();
      release?.();
    },
  };
}

export interface DropdownBox {
  readonly width: number;
  readonly left: number;
  /** One of the two is null: the list grows down from its top, or up from its bottom. */
  readonly top: number | null;
  readonly bottom: number | null;
  readonly maxHeight: number;
}

export function placeDropdown(
  field: Pick<DOMRect, "left" | "top" | "bottom" | "width">,
  viewport: { readonly width: number; readonly height: number },
  { minWidth, minHeight }: { readonly minWidth: number; readonly minHeight: number },
): DropdownBox {
  const width = Math.max(0, Math.min(MAX_WIDTH, Math.max(minWidth, field.width), viewport.width - 2 * MARGIN));
  const left = Math.max(MARGIN, Math.min(field.left, viewport.width - width - MARGIN));
  const below = viewport.height - field.bottom - GAP - MARGIN;
  const above = field.top - GAP - MARGIN;
  const isAbove = below < minHeight && above > below;
  return {
    width,
    left,
    top: isAbove ? null : field.bottom + GAP,
    bottom: isAbove ? viewport.height - field.top + GAP : null,
    maxHeight: Math.max(minHeight, isAbove ? above : below),
  };
}
