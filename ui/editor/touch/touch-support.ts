import { type Extension, StateEffect } from "@codemirror/state";
import { ViewPlugin } from "@codemirror/view";
import { isTouchPlatform } from "../../platform/touch-platform";

/** What an editor needs beside a keyboard on the screen. Only phones and tablets load it. */
export function touchSupport(): Extension {
  if (!isTouchPlatform()) return [];
  return ViewPlugin.define((view) => {
    let isDestroyed = false;
    import("./touch-editor").then(
      ({ touchEditor }) => {
        if (!isDestroyed) view.dispatch({ effects: StateEffect.appendConfig.of(touchEditor) });
      },
      (error: unknown) => console.warn("[editor] the bar for touch can't be shown:", error),
    );
    return {
      destroy() {
        isDestroyed = true;
      },
    };
  });
}
