/** Tells whether the focus moves because somebody presses Tab. */
export function followTabKey(signal: AbortSignal): () => boolean {
  let isPressed = false;
  const hear = ({ type, key, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
    // Both events rewrite this, so it is true only from a press of Tab until the next key event;
    // Shift+Tab counts too.
    isPressed = type === "keydown" && key === "Tab" && !ctrlKey && !altKey && !metaKey;
  };
  document.addEventListener("keydown", hear, { capture: true, signal });
  document.addEventListener("keyup", hear, { capture: true, signal });
  return () => isPressed;
}
