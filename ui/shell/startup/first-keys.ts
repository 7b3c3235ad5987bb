import { isTouchPlatform } from "../../platform/touch-platform";
import { keepTyping } from "../kit/keep-typing";
import { hasOpenKeyLayer } from "../kit/key-layers";

let handOver: ((hasCome: boolean) => void) | null = null;

/** Takes what is typed from the window's first moment on, until `takeFirstKeys`, or until something else has the focus. */
export function keepFirstKeys(): void {
  const end = keepTyping();
  document.addEventListener("focusin", leaveFirstKeys, { capture: true });
  handOver = (hasCome) => {
    handOver = null;
    document.removeEventListener("focusin", leaveFirstKeys, { capture: true });
    end(hasCome);
  };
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
