import { getSettings, onChange } from "../vault/settings/settings";
import { READABLE_WIDTH_KEY } from "../vault/settings/settings-store";

// Lines as long as one reads well, or as long as the window is wide. The choice holds for all notes and journals on
// this device.

const CHANGED = "quimbel:readable-width";

export function isReadableWidth(): boolean {
  return localStorage.getItem(READABLE_WIDTH_KEY) !== "false";
}

export function toggleReadableWidth(): void {
  localStorage.setItem(READABLE_WIDTH_KEY, String(!isReadableWidth()));
  window.dispatchEvent(new Event(CHANGED));
}

/** Calls after every change, whichever page made it, and when the settings say another width. The answer ends that. */
export function onReadableWidthChange(listener: () => void): () => void {
  let width = getSettings().style.readableLineWidth;
  const stopFollowing = onChange(({ style }) => {
    if (style.readableLineWidth === width) return;
    width = style.readableLineWidth;
    listener();
  });
  window.addEventListener(CHANGED, listener);
  return () => {
    stopFollowing();
    window.removeEventListener(CHANGED, listener);
  };
}
