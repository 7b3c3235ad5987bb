/** Later than browsers that open menus by a long press themselves. */
const LONG_PRESS_MS = 650;
/** Fingers tremble. */
const STILL_PX = 10;
/** A long press there selects text. */
const TEXT = "input, textarea, select, [contenteditable]";

/** Opens menus by a long press. Not all phones do that: without it, nobody there could rename a folder. */
export function followLongPresses(window: Window): void {
  const { document } = window;
  let timer = 0;
  let start: Touch | null = null;
  let isOpened = false;

  const forget = () => {
    window.clearTimeout(timer);
    start = null;
  };
  const open = () => {
    const touch = start;
    forget();
    if (!touch || !(touch.target instanceof Element)) return;
    const { clientX, clientY } = touch;
    const menu = new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX, clientY, button: 2 });
    // Who shows a menu keeps the browser's own away.
    isOpened = !touch.target.dispatchEvent(menu);
  };
  const options = { capture: true, passive: true };
  document.addEventListener(
    "touchstart",
    ({ touches, target }) => {
      forget();
      isOpened = false;
      const [touch] = touches;
      if (!touch || touches.length > 1 || !(target instanceof Element) || target.closest(TEXT)) return;
      start = touch;
      timer = window.setTimeout(open, LONG_PRESS_MS);
    },
    options,
  );
  document.addEventListener(
    "touchmove",
    ({ touches: [touch] }) => {
      if (!start || !touch) return;
      if (Math.hypot(touch.clientX - start.clientX, touch.clientY - start.clientY) > STILL_PX) forget();
    },
    options,
  );
  for (const type of ["touchcancel", "contextmenu", "dragstart"]) document.addEventListener(type, forget, options);
  document.addEventListener(
    "touchend",
    (event) => {
      forget();
      // The finger that opened the menu neither chooses from it nor closes it.
      if (isOpened) event.preventDefault();
    },
    { capture: true, passive: false },
  );
}
