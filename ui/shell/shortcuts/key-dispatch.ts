import { hasOpenKeyLayer } from "../../kit/key-layers";
import { shortcutComboFromEvent } from "./combos";
import type { ShortcutRegistry } from "./shortcut-registry";

/** Runs an action for a key press. Returning exactly false lets the key through to whatever has the focus. */
export type ShortcutHandler = (event: KeyboardEvent) => unknown;

export interface KeyDispatchPorts {
  readonly registry: Pick<ShortcutRegistry, "match">;
  handlerOf(actionId: string): ShortcutHandler | undefined;
  /** Closes the topmost thing that Escape closes; false when there is none. */
  closeOnEscape(): boolean;
}

/** Gives the window's key listener, which starts the action that a combination belongs to. */
export function createGlobalKeydown({ registry, handlerOf, closeOnEscape }: KeyDispatchPorts) {
  return function handleGlobalKeydown(event: KeyboardEvent): void {
    // Whatever had the focus has dealt with the key, or a dialog keeps all keys to itself.
    if (event.defaultPrevented || hasOpenKeyLayer()) return;
    if (event.key === "Escape" && !event.metaKey && !event.ctrlKey && !event.altKey && closeOnEscape()) {
      event.preventDefault();
      return;
    }
    // Everywhere else these keys close a tab, and the browser would end the whole application with them.
    const actionId = shortcutComboFromEvent(event) === "Mod+W" ? "close-tab" : registry.match(event);
    if (actionId === null) return;
    let handled: unknown = true;
    try {
      // A key that is held down repeats: closing one tab must not close them all.
      if (!event.repeat) handled = handlerOf(actionId)?.(event);
    } finally {
      if (handled !== false) event.preventDefault();
    }
  };
}
