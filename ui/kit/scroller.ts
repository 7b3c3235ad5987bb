/** What moves the page that an element lies on: the nearest one around it, or it itself, that has more than it shows. */
export function scrollerOf(element: HTMLElement): HTMLElement | null {
  for (let parent: HTMLElement | null = element; parent; parent = parent.parentElement) {
    // Half a pixel too much, as zoomed windows have it, is nothing to scroll.
    const overflows = parent.scrollHeight > parent.clientHeight + 1;
    if (overflows && /^(?:auto|scroll)$/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return null;
}
