import { buildElement } from "../../kit/build-element";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const WIDTH_KEY = "file-panel-width";
const KEY_STEP = 16;

/** Lets the user drag the panel's edge, and keeps the width on this device. */
export function addResizeHandle(panel: HTMLElement, store: DeviceStore): void {
  panel.append(
    createWidthHandle(panel, {
      label: "Width of the file browser",
      variable: "--file-panel-width",
      least: 200,
      most: 520,
      stored: Number(readDeviceKey(store, WIDTH_KEY)),
      save: (width) => writeDeviceKey(store, WIDTH_KEY, String(width)),
    }),
  );
}

export interface WidthHandleOptions {
  readonly label: string;
  /** The custom property of the root that holds the width. */
  readonly variable: string;
  /** In pixels, as all widths here. */
  readonly least: number;
  readonly most: number;
  /** The width from last time; anything but a positive number leaves it to the style sheet. */
  readonly stored: number;
  readonly save: (width: number) => void;
}

/** The right edge of a panel, which the pointer drags and the arrow keys move. */
export function createWidthHandle(panel: HTMLElement, options: WidthHandleOptions): HTMLElement {
  const { label, variable, least, most, stored } = options;
  const handle = buildElement("div", {
    class: "fp-resize-handle",
    role: "separator",
    tabindex: "0",
    "aria-label": label,
    "aria-orientation": "vertical",
    "aria-valuemin": least,
    "aria-valuemax": most,
    onPointerdown: start,
    onKeydown: (event) => {
      const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
      if (!step) return;
      event.preventDefault();
      event.stopPropagation();
      setWidth(widthOf(panel) + step);
      options.save(widthOf(panel));
    },
  });
  if (stored > 0) setWidth(stored);
  // Until somebody sets a width, only the style sheet knows it.
  new ResizeObserver(() => handle.setAttribute("aria-valuenow", String(widthOf(panel)))).observe(panel);

  function setWidth(width: number): void {
    const shown = Math.round(Math.max(least, Math.min(most, width)));
    document.documentElement.style.setProperty(variable, `${shown}px`);
    handle.setAttribute("aria-valuenow", String(shown));
  }

  function start(event: PointerEvent): void {
    if (!event.isPrimary || event.button > 0) return;
    event.preventDefault();
    event.stopPropagation();
    const { pointerId, clientX } = event;
    const { width } = panel.getBoundingClientRect();
    handle.setPointerCapture(pointerId);
    handle.classList.add("dragging");
    const listeners = new AbortController();
    const { signal } = listeners;
    const end = () => {
      listeners.abort();
      handle.classList.remove("dragging");
    };
    handle.addEventListener("pointermove", (moved) => setWidth(width + moved.clientX - clientX), { signal });
    handle.addEventListener(
      "pointerup",
      () => {
        end();
        options.save(widthOf(panel));
      },
      { signal },
    );
    handle.addEventListener("pointercancel", end, { signal });
  }
  return handle;
}

function widthOf(panel: HTMLElement): number {
  return Math.round(panel.getBoundingClientRect().width);
}
