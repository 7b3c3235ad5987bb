import { isTouchPlatform } from "../../platform/touch-platform";
import { shellActions } from "../../records/workspace/shell-actions";
import { afterKeptTyping, keepTyping } from "../keep-typing";
import { hasOpenKeyLayer } from "../key-layers";
import { writesWithAlt } from "../option-letters";

let handOver: ((hasCome: boolean) => void) | null = null;

/** Takes what is typed from the window's first moment on, until `takeFirstKeys`, or until something else has the focus. */
export function keepFirstKeys(): void {
  const end = keepTyping();
  document.addEventListener("keydown", keepCommand);
  document.addEventListener("focusin", leaveFirstKeys, { capture: true });
  handOver = (hasCome) => {
    handOver = null;
    document.removeEventListener("keydown", keepCommand);
    document.removeEventListener("focusin", leaveFirstKeys, { capture: true });
    end(hasCome);
  };
}

/** Until the shell hears commands, they wait among the letters: what follows one is meant for where it leads. */
function keepCommand(event: KeyboardEvent): void {
  const { altKey, ctrlKey, metaKey, key } = event;
  const isText = !(altKey || ctrlKey || metaKey) || writesWithAlt(event);
  if (isText || /^(Alt|Control|Meta|Shift)$/.test(key) || shellActions.handleGlobalKeydown) return;
  // The event itself may be one that the browser was kept from answering, which counts as dealt with.
  afterKeptTyping(() => shellActions.handleGlobalKeydown?.(new KeyboardEvent(event.type, event)));
}

/** Shows what was typed if nothing has taken it. */
export function leaveFirstKeys(): void {
  handOver?.(false);
}

/**
 * For what a start shows, right before it takes the focus: gives it what was typed by then, if one writes there. False
 * when it may not have the focus, as somebody has begun something else, or a keyboard would cover half of a phone.
 */
export function takeFirstKeys(isText: boolean): boolean {
  const { activeElement, body } = document;
  const isFree = (!activeElement || activeElement === body) && !hasOpenKeyLayer() && !isTouchPlatform();
  handOver?.(isFree && isText);
  return isFree;
}
