import type { InkSheet } from "../../records/ink/types";
import type { InkPreviewState } from "../contracts/previews";
import type { InkSurface, InkSurfaceVault } from "../contracts/surface";
import { createInkSurface } from "../surface/ink-surface";

/** Shows all of one sheet that never changes, whether or not there is a note behind it. What is too long scrolls. */
export function showFixedSheet(
  pane: HTMLElement,
  vault: InkSurfaceVault,
  sheet: InkSheet,
  leastRows: number,
): InkSurface {
  const state: InkPreviewState = Object.freeze({ status: "ready", sheet, revision: "fixed" });
  const surface: InkSurface = createInkSurface(pane, {
    vault,
    acquirePreview: () => ({
      state: () => state,
      subscribe(listener) {
        listener(state);
        return () => {};
      },
      release() {},
    }),
    acquireSession: () => Promise.reject(new Error("read-only")),
    editable: false,
    rows: leastRows,
    // Nothing is laid out before the surface is there.
    onState: ({ rowCount }) => rowCount !== null && surface.setRows(Math.max(leastRows, rowCount)),
  });
  return surface;
}
