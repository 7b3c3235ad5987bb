/*
 * Joins what a text needs on a touch screen: the caret's scrolling, a bar bound to the editor's
 * focus, and the keyboard's return on touch. Bar and touch listener end with the view.
 */
import type { Extension } from "@codemirror/state";
import { ViewPlugin } from "@codemirror/view";
import { AccessoryBar } from "./accessory-bar";
import { KeyboardSafeCaret } from "./keyboard-safe-caret";
import { refocusOnTouchWithoutKeyboard } from "./keyboard-visibility";

export const touchEditor: Extension = [
  KeyboardSafeCaret,
  ViewPlugin.define((view) => {
    const bar = new AccessoryBar(view);
    const stopRefocusing = refocusOnTouchWithoutKeyboard(view);
    return {
      update({ focusChanged, state }) {
        if (focusChanged) bar.follow(view.hasFocus && !state.readOnly);
      },
      destroy() {
        bar.destroy();
        stopRefocusing();
      },
    };
  }),
];
