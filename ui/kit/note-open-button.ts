import type { AnchorRect, HoverFloatOptions } from "../records/workspace/page-context";
import { buildElement } from "./build-element";
import { createIcon } from "./icons";
import "./note-open-button.css";

export interface NoteOpenButtonOptions {
  readonly noteId: string;
  readonly title?: string;
  /** The title at the moment of the hover, where it may have changed. */
  readonly getTitle?: () => string;
  readonly onOpen?: () => void;
  /** A page hands on the operations of its context; without them the workspace is asked by its own events. */
  readonly openHoverFloat?: (title: string, anchorRect: AnchorRect, options: HoverFloatOptions) => void;
  readonly scheduleTopHoverDismiss?: () => void;
  readonly className?: string;
}

/** A pointer that only passes by opens nothing. */
const HOVER_MS = 500;

/** The small button beside a note that a page shows inline. It opens the note, and previews it on hover. */
export function createNoteOpenButton(options: NoteOpenButtonOptions): HTMLButtonElement {
  const { noteId, onOpen, openHoverFloat = requestHoverFloat, scheduleTopHoverDismiss = requestHoverDismiss } = options;
  let hover: ReturnType<typeof setTimeout> | undefined;

  const button = buildElement(
    "button",
    {
      type: "button",
      class: ["quimbel-note-open-button", options.className].filter(Boolean).join(" "),
      "aria-label": "Open in new tab",
      "data-tooltip": "Open in new tab",
      onClick: (event) => {
        // The row or card around the button has a click of its own.
        event.stopPropagation();
        clearTimeout(hover);
        onOpen?.();
      },
      onPointerenter: (event) => {
        if (event.pointerType !== "mouse") return;
        clearTimeout(hover);
        hover = setTimeout(() => {
          const title = options.getTitle?.() ?? options.title ?? "";
          openHoverFloat(title, anchorRectOf(button), { noteId });
        }, HOVER_MS);
      },
      onPointerleave: (event) => {
        if (event.pointerType === "touch" || event.pointerType === "pen") return;
        clearTimeout(hover);
        scheduleTopHoverDismiss();
      },
    },
    createIcon("open-outside", 14),
  );
  return button;
}

/** The place of an element in this window, as a preview beside it is asked for. */
export function anchorRectOf(element: Element): AnchorRect {
  const { top, left, bottom, right, width, height } = element.getBoundingClientRect();
  return { top, left, bottom, right, width, height };
}

/** Asks the workspace for a preview beside a rectangle of this window. */
export function requestHoverFloat(title: string, anchorRect: AnchorRect, options: HoverFloatOptions = {}): void {
  request("openHoverFloat", "quimbel:openHoverFloat", { title, anchorRect, options });
}

/** Tells the workspace that the pointer left what the topmost preview belongs to. */
export function requestHoverDismiss(): void {
  request("scheduleHoverDismiss", "quimbel:scheduleHoverDismiss");
}

export function requestOpenNewTab(id: string, title = ""): void {
  if (id) request("openNewTab", "quimbel:openNewTab", { id, title });
}

/** Inside a frame the workspace is in the window above, which hears messages of the same names. */
function request(type: string, eventName: string, detail?: object): void {
  if (window.parent === window) window.dispatchEvent(new CustomEvent(eventName, { detail }));
  else window.parent.postMessage({ type, ...detail }, window.location.origin);
}
