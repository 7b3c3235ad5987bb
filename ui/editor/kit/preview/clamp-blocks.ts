const BLANK_LINE = "md-blank-line";

/** Keeps the first blocks of a rendered text, with the blank lines between them. */
export function clampPreviewParagraphs(container: HTMLElement, count: number): void {
  const isBlank = (element: Element) => element.classList.contains(BLANK_LINE);
  const blocks = [...container.children].filter((child) => !isBlank(child));
  const last = blocks[Math.min(count, blocks.length) - 1];
  if (!last) {
    container.replaceChildren();
    return;
  }
  while (last.nextSibling) last.nextSibling.remove();
  while (container.firstElementChild && isBlank(container.firstElementChild)) container.firstElementChild.remove();
}
