/**
 * Estimates the unbroken width of a column's text by measuring its text nodes on a canvas, line by
 * line, then compares that with the images, tables and other wide elements. The widest wins, and
 * the search stops as soon as the cap is reached. Of a single text node, at most this many
 * characters are measured.
 */
const MEASURED_LENGTH = 2048;
/** Keeps rounding from breaking the widest line. */
const ROOM = 4;
const SKIPPED = 'button, [aria-hidden="true"], .cm-widgetBuffer';

/**
 * Shared by all measurements, so the font has to be set before each text is measured.
 */
let drawing: CanvasRenderingContext2D | null | undefined;

/** How wide a column's text would be if no line had to break, up to `cap`. Nothing is laid out for it. */
export function measureColumnContentWidth(editor: HTMLElement, cap: number): number {
  drawing ??= document.createElement("canvas").getContext?.("2d") ?? null;
  // Without a canvas the text counts as being as wide as allowed.
  if (!drawing) return cap;
  const content = editor.querySelector<HTMLElement>(".cm-content") ?? editor;
  const padding = horizontalPadding(getComputedStyle(content));
  let widest = 0;
  for (const line of content.querySelectorAll<HTMLElement>(".cm-line")) {
    const style = getComputedStyle(line);
    if (style.display === "none") continue;
    widest = Math.max(widest, padding + horizontalPadding(style) + textWidth(drawing, line, cap));
    if (widest >= cap) return cap;
  }
  for (const element of content.querySelectorAll<HTMLElement>("img, video, canvas, table, iframe")) {
    widest = Math.max(widest, padding + naturalWidth(element));
    if (widest >= cap) return cap;
  }
  return Math.min(cap, Math.ceil(widest + ROOM));
}

function textWidth(context: CanvasRenderingContext2D, line: HTMLElement, cap: number): number {
  const nodes = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  let width = 0;
  for (let node = nodes.nextNode(); node && width < cap; node = nodes.nextNode()) {
    const parent = node.parentElement!;
    const skipped = parent.closest(SKIPPED);
    // A match outside the line, or the line itself, doesn't count; otherwise a hidden ancestor
    // would make the whole text measure 0.
    if (skipped && skipped !== line && line.contains(skipped)) continue;
    const style = getComputedStyle(parent);
    if (style.display === "none") continue;
    context.font = style.font;
    width += context.measureText((node.nodeValue ?? "").slice(0, MEASURED_LENGTH)).width;
  }
  return width;
}

function naturalWidth(element: HTMLElement): number {
  // The file's own width, not the one that the column has already squeezed it to.
  if (element instanceof HTMLImageElement) return element.naturalWidth;
  if (element instanceof HTMLVideoElement) return element.videoWidth;
  return element.scrollWidth;
}

function horizontalPadding({ paddingLeft, paddingRight }: CSSStyleDeclaration): number {
  return (Number.parseFloat(paddingLeft) || 0) + (Number.parseFloat(paddingRight) || 0);
}
