import { asPlainObject } from "../../../shared/json/values";
import type { InkPenSettings, InkWidthName } from "../contracts/edit-controller";
import { HIGHLIGHTER_PALETTE, INK_WIDTHS, PEN_PALETTE } from "./tools";

const STORAGE_KEY = "quimbel:ink-pen";
const DEFAULT_PEN: InkPenSettings = { color: "ink", highlightColor: "highlight", width: "medium" };

/** The pen that was used last on this device. */
export function readPen(store: Pick<Storage, "getItem"> = localStorage): InkPenSettings {
  let stored: unknown;
  try {
    stored = JSON.parse(store.getItem(STORAGE_KEY) ?? "null");
  } catch {
    return DEFAULT_PEN;
  }
  const { color, highlightColor, width } = asPlainObject(stored);
  return {
    color: typeof color === "string" && PEN_PALETTE.has(color) ? color : DEFAULT_PEN.color,
    highlightColor:
      typeof highlightColor === "string" && HIGHLIGHTER_PALETTE.has(highlightColor)
        ? highlightColor
        : DEFAULT_PEN.highlightColor,
    width: typeof width === "string" && Object.hasOwn(INK_WIDTHS, width) ? (width as InkWidthName) : DEFAULT_PEN.width,
  };
}

const FINGER_KEY = "quimbel:ink-finger";

/** Whether somebody draws with a finger on this device. */
export function drawsWithFinger(store: Pick<Storage, "getItem"> = localStorage): boolean {
  try {
    return store.getItem(FINGER_KEY) === "true";
  } catch {
    return false;
  }
}

export function keepFinger(draws: boolean, store: Pick<Storage, "setItem"> = localStorage): void {
  try {
    store.setItem(FINGER_KEY, String(draws));
  } catch {
    // Without room on the device it holds for this page.
  }
}

export function keepPen(pen: InkPenSettings, store: Pick<Storage, "setItem"> = localStorage): void {
  try {
    store.setItem(STORAGE_KEY, JSON.stringify(pen));
  } catch {
    // Without room on the device the pen is remembered until the window closes.
  }
}
