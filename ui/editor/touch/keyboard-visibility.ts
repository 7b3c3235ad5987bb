import type { EditorView } from "@codemirror/view";
import { isTouchPlatform } from "../../platform/touch-platform";
import { visibleViewportRect } from "./visible-viewport";

/** No bar of a browser is as high as this. */
const KEYBOARD_HEIGHT = 120;

export interface KeyboardVisibilityTracker {
  isVisible(): boolean;
}

const trackers = new WeakMap<Window, KeyboardVisibilityTracker>();

/** Nothing tells a page that there is a keyboard on the screen, but that less of the window is left than there was. */
export function keyboardVisibilityTracker(scope: Window): KeyboardVisibilityTracker {
  const known = trackers.get(scope);
  if (known) return known;
  const highest = new Map<string, number>();
  const look = () => {
    const orientation = scope.screen?.orientation?.type ?? "";
    const { height } = visibleViewportRect(scope);
    const most = Math.max(height, highest.get(orientation) ?? 0);
    highest.set(orientation, most);
    return { height, most };
  };
  look();
  scope.addEventListener("resize", look);
  scope.visualViewport?.addEventListener("resize", look);
  const tracker: KeyboardVisibilityTracker = {
    isVisible() {
      const { height, most } = look();
      return most - height >= KEYBOARD_HEIGHT;
    },
  };
  trackers.set(scope, tracker);
  return tracker;
}

/**
 * Somebody who has put the keyboard away gets it back with a touch on the text: systems show it only for a text that
 * gets the focus, not for one that has it.
 */
export function refocusOnTouchWithoutKeyboard(view: EditorView): () => void {
  if (!isTouchPlatform()) return () => {};
  const keyboard = keyboardVisibilityTracker(view.dom.ownerDocument.defaultView ?? window);
  const touched = ({ touches, target }: TouchEvent) => {
    const isText = target instanceof Node && view.contentDOM.contains(target);
    if (touches.length === 1 && isText && view.hasFocus && !keyboard.isVisible()) view.contentDOM.blur();
  };
  const options = { capture: true, passive: true };
  view.dom.addEventListener("touchstart", touched, options);
  return () => view.dom.removeEventListener("touchstart", touched, options);
}
