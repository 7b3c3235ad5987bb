import { clamp } from "../../shared/clamp";
import { buildElement } from "./build-element";
import { rememberFocus } from "./focus-place";
import { openKeyLayer } from "./key-layers";
import "./popover.css";

/** Where a popover hangs: under an element, or at a point of the window. */
export type PopoverAnchor = Element | { readonly x: number; readonly y: number };

export interface PopoverOptions {
  readonly anchor: PopoverAnchor;
  /** Name for a screen reader. */
  readonly label: string;
  readonly role?: string;
  readonly class?: string;
  /** Which edge of the anchor it lines up with. */
  readonly align?: "start" | "end";
  /** Opens left or right of its anchor, where there is room: what stands below that stays in sight. */
  readonly isBeside?: boolean;
  /** Offered every key first; true means it is dealt with. */
  readonly onKey?: (event: KeyboardEvent) => boolean;
  readonly onClose?: () => void;
  /** Shown by the pointer alone: the keyboard goes on where it is, and the window's shortcuts work. */
  readonly passive?: boolean;
}

export interface PopoverHandle {
  readonly element: HTMLElement;
  /** Places it again after its content changed size. */
  reposition(): void;
  close(): void;
  isClosed(): boolean;
}

const MARGIN = 8;
const GAP = 4;

/**
 * Opens a small surface beside its anchor. Escape, a press elsewhere and a second click on the anchor close it,
 * and the focus goes back. Focus something inside after opening, so that the keyboard can reach it.
 */
export function openPopover(options: PopoverOptions, ...content: HTMLElement[]): PopoverHandle {
  const { anchor } = options;
  const element = buildElement(
    "div",
    {
      class: ["kit-popover", options.class].filter(Boolean).join(" "),
      role: options.role ?? "dialog",
      "aria-label": options.label,
      tabindex: "-1",
    },
    content,
  );
  const restoreFocus = rememberFocus();
  const leaveKeys = openKeyLayer({ element, handleKey, passive: options.passive });
  const trigger = anchor instanceof Element ? anchor : null;
  const listeners = new AbortController();
  const { signal } = listeners;
  let closed = false;
  /** Where the anchor stood last: a page that draws itself anew takes it away under the open popover. */
  let lastPlace = trigger?.getBoundingClientRect();

  trigger?.setAttribute("aria-expanded", "true");
  trigger?.classList.add("kit-trigger--open");
  document.body.append(element);
  reposition();
  document.addEventListener("pointerdown", pressElsewhere, { capture: true, signal });
  document.addEventListener("scroll", scrolled, { capture: true, passive: true, signal });
  window.addEventListener("resize", reposition, { signal });

  function reposition(): void {
    element.style.maxHeight = "";
    if (trigger?.isConnected) lastPlace = trigger.getBoundingClientRect();
    const from = lastPlace ?? pointRect(anchor as { x: number; y: number });
    const { width, height } = element.getBoundingClientRect();
    const besides = [from.right + GAP, from.left - GAP - width];
    const beside = besides.find((x) => x >= MARGIN && x + width <= window.innerWidth - MARGIN);
    if (options.isBeside && beside !== undefined && height <= window.innerHeight - 2 * MARGIN) {
      element.style.left = `${Math.round(beside)}px`;
      element.style.top = `${Math.round(clamp(from.top, MARGIN, window.innerHeight - MARGIN - height))}px`;
      return;
    }
    const gap = trigger ? GAP : 0;
    const below = window.innerHeight - MARGIN - from.bottom - gap;
    const above = from.top - gap - MARGIN;
    const upwards = height > below && above > below;
    // A button must stay in sight, unless it was scrolled out of it; a mere point may be covered, which spares its menu a
    // scrollbar.
    const isKept = trigger !== null && from.bottom > 0 && from.top < window.innerHeight;
    const shown = Math.min(height, isKept ? Math.max(above, below) : window.innerHeight - 2 * MARGIN);
    const top = upwards ? from.top - gap - shown : from.bottom + gap;
    const left = options.align === "end" ? from.right - width : from.left;
    element.style.left = `${Math.round(clamp(left, MARGIN, window.innerWidth - MARGIN - width))}px`;
    element.style.top = `${Math.round(isKept ? top : clamp(top, MARGIN, window.innerHeight - MARGIN - shown))}px`;
    if (shown < height) element.style.maxHeight = `${Math.floor(shown)}px`;
  }

  function handleKey(event: KeyboardEvent): void {
    if (options.onKey?.(event) || event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    close();
  }

  function pressElsewhere(event: Event): void {
    const target = event.target as Node;
    if (element.contains(target)) return;
    // A popover opened from this one stands after it; a press there belongs to both.
    if (target instanceof Element && isLaterPopover(target.closest(".kit-popover"))) return;
    // What the pointer showed by itself is no answer to a click, which means something else there.
    if (trigger?.contains(target) && !options.passive) swallowNextClick(trigger);
    close();
  }

  function isLaterPopover(other: Element | null): boolean {
    return Boolean(other && element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING);
  }

  function scrolled(event: Event): void {
    if (!element.contains(event.target as Node)) reposition();
  }

  function close(): void {
    if (closed) return;
    closed = true;
    listeners.abort();
    leaveKeys();
    trigger?.setAttribute("aria-expanded", "false");
    trigger?.classList.remove("kit-trigger--open");
    // Give the focus back only if it is still ours: a press elsewhere has its own plans for it.
    const focusInside = element.contains(document.activeElement);
    element.remove();
    if (focusInside) restoreFocus();
    options.onClose?.();
  }

  return { element, reposition, close, isClosed: () => closed };
}

/** The press that closed the popover would otherwise open it again with its click. */
function swallowNextClick(trigger: Element): void {
  const swallow = (event: Event) => {
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  trigger.addEventListener("click", swallow, { capture: true, once: true });
  // The pointer may be released elsewhere; then no click comes.
  const forget = () => setTimeout(() => trigger.removeEventListener("click", swallow, true));
  document.addEventListener("pointerup", forget, { capture: true, once: true });
}

function pointRect({ x, y }: { x: number; y: number }) {
  return { left: x, right: x, top: y, bottom: y };
}
