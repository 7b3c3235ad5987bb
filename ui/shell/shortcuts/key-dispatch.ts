import { hasOpenKeyLayer } from "../../kit/key-layers";
import { type KeyCombo, shortcutComboFromEvent } from "./combos";
import type { ShortcutRegistry } from "./shortcut-registry";

/** Runs an action for a key press. Returning exactly false lets the key through to whatever has the focus. */
export type ShortcutHandler = (event: KeyboardEvent) => unknown;

export interface KeyDispatchPorts {
  readonly registry: Pick<ShortcutRegistry, "match">;
  handlerOf(actionId: string): ShortcutHandler | undefined;
  /** Closes the topmost thing that Escape closes; false when there is none. */
  closeOnEscape(): boolean;
  /** Whether the window is the application's own, which has no use for what a browser does by keys. */
  readonly isOwnWindow: boolean;
}

/** With these the browser that shows the window would open one of its own, empty or with what it has loaded. */
const BROWSER_COMBOS = new Set<KeyCombo>(["Mod+Shift+N", "Mod+H", "Mod+J", "Mod+O", "Mod+U"]);

/** Gives the window's key listener, which starts the action that a combination belongs to. */
export function createGlobalKeydown({ registry, handlerOf, closeOnEscape, isOwnWindow }: KeyDispatchPorts) {
  return function handleGlobalKeydown(event: KeyboardEvent): void {
    // Whatever had the focus has dealt with the key, or a dialog keeps all keys to itself.
    if (event.defaultPrevented || hasOpenKeyLayer()) return;
    if (event.key === "Escape" && !event.metaKey && !event.ctrlKey && !event.altKey && closeOnEscape()) {
      event.preventDefault();
      return;
    }
    // Everywhere else these keys close a tab and begin something new. The browser would end the whole application, and
    // open a window of its own.
    const combo = shortcutComboFromEvent(event);
    const actionId =
      combo === "Mod+W" ? "close-tab" : (registry.match(event) ?? (combo === "Mod+N" ? "new-note" : null));
    if (actionId === null) {
      if (isOwnWindow && combo && BROWSER_COMBOS.has(combo)) event.preventDefault();
      return;
    }
    let handled: unknown = true;
    try {
      // A key that is held down repeats: closing one tab must not close them all.
      if (!event.repeat) handled = handlerOf(actionId)?.(event);
    } finally {
      if (handled !== false) event.preventDefault();
    }
  };
}
