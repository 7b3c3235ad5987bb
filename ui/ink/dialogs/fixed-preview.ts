import type { InkPreviewHandle, InkPreviewState } from "../contracts/previews";
import type { InkSheet } from "../records/types";

/** Shows one sheet that never changes, whether or not there is a note behind it. */
export function fixedInkPreview(sheet: InkSheet, revision: string): InkPreviewHandle {
  const state: InkPreviewState = Object.freeze({ status: "ready", sheet, revision });
  return {
    state: () => state,
    subscribe(listener) {
      listener(state);
      return () => {};
    },
    release() {},
  };
}
