import type { LibraryItems } from "@excalidraw/excalidraw/types";
import { showToast } from "../../ui/kit/toast";

const KEY = "quimbel-drawing-library";

/** The shapes that the person keeps for other drawings. They stay on this device. */
export function readShapeLibrary(): LibraryItems {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? "[]");
    return Array.isArray(stored) ? (stored as LibraryItems) : [];
  } catch {
    return [];
  }
}

export function keepShapeLibrary(items: LibraryItems): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(items));
  } catch {
    showToast({
      message: "The library has no room for more. What you added last is kept until you close the drawing.",
    });
  }
}
