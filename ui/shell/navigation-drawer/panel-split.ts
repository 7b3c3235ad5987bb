/*
 * Sets a panel height through a custom property on the root element and keeps it on the device as
 * a share of the window height, between 0.25 and 0.75. Arrow keys change the share and save at
 * once; a drag writes pixels on each move and saves on release. Both start from the rendered
 * height, so no copy of the share has to be kept in step.
 */
import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const KEY = "favourites-file-browser-split";
const VARIABLE = "--favourites-file-browser-height";
const LEAST = 0.25;
const MOST = 0.75;
const KEY_STEP = 0.05;

/** The edge between two pinned panels, which the pointer drags and the arrow keys move. */
export function createPanelSplitHandle(store: DeviceStore = localStorage): HTMLElement {
  const stored = Number(readDeviceKey(store, KEY));
  // Null becomes 0 and other text NaN; both fail this test and leave the height to the style
  // sheet.
  if (stored >= LEAST && stored <= MOST) setHeight(`${stored * 100}dvh`);
  const handle = buildElement("div", {
    class: "favourites-stack-resize-handle",
    role: "separator",
    tabindex: "0",
    "aria-label": "Resize file browser and favourites",
    "aria-orientation": "horizontal",
    onPointerdown: start,
    onKeydown: (event) => {
      const step = { ArrowUp: -KEY_STEP, ArrowDown: KEY_STEP }[event.key];
      if (!step) return;
      event.preventDefault();
      const split = clamp(currentSplit() + step, LEAST, MOST);
      setHeight(`${split * 100}dvh`);
      save(split);
    },
  });
  return handle;

  function start(event: PointerEvent): void {
    if (!event.isPrimary || event.button > 0) return;
    event.preventDefault();
    const { pointerId, clientY } = event;
    const height = currentSplit() * window.innerHeight;
    handle.setPointerCapture(pointerId);
    handle.classList.add("dragging");
    const listeners = new AbortController();
    const { signal } = listeners;
    const end = () => {
      listeners.abort();
      handle.classList.remove("dragging");
    };
    const move = (moved: PointerEvent) => {
      // Measured from the start of the drag, so moves don't add up: from 500 of 1000 pixels, 400
      // down gives 900, clamped to 750.
      const next = height + moved.clientY - clientY;
      setHeight(`${clamp(next, window.innerHeight * LEAST, window.innerHeight * MOST)}px`);
    };
    handle.addEventListener("pointermove", move, { signal });
    // A cancelled drag ends without saving.
    handle.addEventListener("pointercancel", end, { signal });
    handle.addEventListener(
      "pointerup",
      () => {
        end();
        save(currentSplit());
      },
      { signal },
    );
  }

  function save(split: number): void {
    writeDeviceKey(store, KEY, String(Math.round(split * 1000) / 1000));
  }
}

function setHeight(height: string): void {
  document.documentElement.style.setProperty(VARIABLE, height);
}

function currentSplit(): number {
  const height = document.getElementById("file-panel")?.getBoundingClientRect().height ?? 0;
  // Without a rendered panel there is nothing to measure, so half is assumed.
  return height > 0 ? height / window.innerHeight : 0.5;
}
