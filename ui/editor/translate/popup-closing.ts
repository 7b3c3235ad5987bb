import { openKeyLayer } from "../../kit/key-layers";

/**
 * Closes a popup of the text with Escape, which the text then doesn't hear, and with a press elsewhere. The press that
 * opened the popup doesn't count.
 */
export function closeOnEscapeAndPress(element: HTMLElement, close: () => void): () => void {
  const leaveKeys = openKeyLayer({
    element,
    passive: true,
    handleKey(event) {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      close();
    },
  });
  const pressElsewhere = ({ target }: Event) => {
    if (!(target instanceof Node && element.contains(target))) close();
  };
  const frame = requestAnimationFrame(() => document.addEventListener("pointerdown", pressElsewhere, true));
  return () => {
    leaveKeys();
    cancelAnimationFrame(frame);
    document.removeEventListener("pointerdown", pressElsewhere, true);
  };
}
