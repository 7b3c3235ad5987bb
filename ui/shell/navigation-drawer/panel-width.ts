import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { buildElement } from "../kit/build-element";

const WIDTH_KEY = "file-panel-width";
const LEAST = 200;
const MOST = 520;
const KEY_STEP = 16;

/** Lets the user drag the panel's edge, and keeps the width on this device. */
export function addResizeHandle(panel: HTMLElement, store: DeviceStore): void {
  const handle = buildElement("div", {
    class: "fp-resize-handle",
    role: "separator",
    tabindex: "0",
    "aria-label": "Width of the file browser",
    "aria-orientation": "vertical",
    "aria-valuemin": LEAST,
    "aria-valuemax": MOST,
    // Until somebody sets a width, only the style sheet knows it.
    onFocus: () => handle.setAttribute("aria-valuenow", String(Math.round(panel.getBoundingClientRect().width))),
    onPointerdown: start,
    onKeydown: (event) => {
      const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
      if (!step) return;
      event.preventDefault();
      setWidth(panel.getBoundingClientRect().width + step);
      save();
    },
  });
  panel.append(handle);
  const stored = Number(readDeviceKey(store, WIDTH_KEY));
  if (stored > 0) setWidth(stored);

  function setWidth(width: number): void {
    const shown = Math.round(Math.max(LEAST, Math.min(MOST, width)));
    document.documentElement.style.setProperty("--file-panel-width", `${shown}px`);
    handle.setAttribute("aria-valuenow", String(shown));
  }

  function save(): void {
    writeDeviceKey(store, WIDTH_KEY, String(Math.round(panel.getBoundingClientRect().width)));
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
    const options = { signal: listeners.signal };
    const end = () => {
      listeners.abort();
      handle.classList.remove("dragging");
    };
    handle.addEventListener("pointermove", (moved) => setWidth(width + moved.clientX - clientX), options);
    handle.addEventListener(
      "pointerup",
      () => {
        end();
        save();
      },
      options,
    );
    handle.addEventListener("pointercancel", end, options);
  }
}
