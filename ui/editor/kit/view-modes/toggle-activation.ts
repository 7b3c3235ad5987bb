/** Touch screens send a mouse press after a tap. */
const GHOST_PRESS_MS = 750;

/** Runs an action when an element inside the text is tapped or pressed, and keeps the editor out of it. */
export function bindToggleActivation(element: HTMLElement, action: () => void): void {
  let isTapPending = false;
  let lastTap = Number.NEGATIVE_INFINITY;
  const listen = (type: "touchstart" | "touchend" | "touchcancel" | "mousedown", handle: (event: Event) => void) =>
    element.addEventListener(
      type,
      (event) => {
        event.preventDefault();
        event.stopPropagation();
        handle(event);
      },
      { passive: false },
    );
  listen("touchstart", () => {
    isTapPending = true;
  });
  listen("touchcancel", () => {
    isTapPending = false;
  });
  listen("touchend", (event) => {
    if (!isTapPending) return;
    isTapPending = false;
    lastTap = event.timeStamp;
    action();
  });
  listen("mousedown", (event) => {
    const isPress = event instanceof MouseEvent && event.button === 0;
    if (isPress && event.timeStamp - lastTap >= GHOST_PRESS_MS) action();
  });
}
