import { focusableElements } from "./focus";

/** Each of them may mean that a control of the player was pressed. */
const USED = ["focusin", "pointerup", "play", "pause", "seeked", "volumechange"];

/**
 * No key that is pressed in the browser's own controls of a sound or film ever reaches the window, not even Quick
 * Open's. So the player keeps the focus as a whole: it plays with Space, the arrows wind and set the volume, and Tab
 * goes past it.
 */
export function keepMediaKeys(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener(
    "keydown",
    (event) => {
      const { target, key, shiftKey } = event;
      if (key !== "Tab" || event.defaultPrevented || !(target instanceof HTMLMediaElement)) return;
      const side = shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
      const stops = focusableElements(document.body);
      const beyond = stops.filter((stop) => target.compareDocumentPosition(stop) & side);
      const next = shiftKey ? (beyond.at(-1) ?? stops.at(-1)) : (beyond[0] ?? stops[0]);
      if (!next) return;
      event.preventDefault();
      next.focus();
    },
    options,
  );
  for (const type of USED) {
    document.addEventListener(
      type,
      ({ target }) => {
        if (target instanceof HTMLMediaElement && target === document.activeElement)
          target.focus({ preventScroll: true });
      },
      options,
    );
  }
  return () => listening.abort();
}
