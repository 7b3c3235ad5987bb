declare global {
  interface Window {
    EXCALIDRAW_ASSET_PATH?: string | string[];
    EXCALIDRAW_THROTTLE_RENDER?: boolean;
  }
}

export type DrawingComponent = typeof import("@excalidraw/excalidraw");

/** Loads the drawing component when somebody first draws, or first sees a drawing: it is larger than all else. */
export function loadDrawingComponent(): Promise<DrawingComponent> {
  // It looks for its fonts there.
  window.EXCALIDRAW_ASSET_PATH = new URL("/excalidraw/", window.location.href).href;
  // Has it draw with the next frame, not in the middle of what changes the drawing.
  window.EXCALIDRAW_THROTTLE_RENDER = true;
  return import("@excalidraw/excalidraw");
}
