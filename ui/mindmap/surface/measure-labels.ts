/** Room for rounding, so that a label never breaks by a fraction of a pixel. */
const SPARE = 2;

const HIDDEN = "position:absolute;left:0;top:0;width:max-content;visibility:hidden;pointer-events:none;";
const HEADING_CLONE = `${HIDDEN}white-space:nowrap`;
const PREVIEW_CLONE = `${HIDDEN}max-width:none;max-height:none;white-space:pre;-webkit-line-clamp:none`;

/** A label as it is to be measured. */
interface Measurable {
  readonly element: HTMLElement;
  readonly text: HTMLElement;
  /** Its padding is part of the width, and the clone stands in it. */
  readonly padded: HTMLElement;
  readonly cloneStyle: string;
}

/**
 * The widths that the labels of headings and cards take on one line, in unscaled pixels; null without a label. All
 * copies go into the page before the first is read: the browser lays it out once for a thousand labels.
 */
export function measureNaturalWidths(elements: readonly HTMLElement[]): readonly (number | null)[] {
  const measured = elements.map((element) => {
    const label = headingLabelOf(element) ?? previewTextOf(element);
    if (!label) return null;
    const clone = label.text.cloneNode(true) as HTMLElement;
    clone.removeAttribute("id");
    clone.setAttribute("aria-hidden", "true");
    clone.style.cssText = label.cloneStyle;
    return { ...label, clone };
  });
  for (const label of measured) label?.padded.append(label.clone);
  const widths = measured.map((label) => {
    if (!label) return null;
    const { element, padded, clone } = label;
    const scale = element.getBoundingClientRect().width / element.offsetWidth;
    const natural = clone.getBoundingClientRect().width / (Number.isFinite(scale) && scale > 0 ? scale : 1);
    const { paddingLeft, paddingRight } = getComputedStyle(padded);
    const border = Number.parseFloat(getComputedStyle(element).borderLeftWidth) || 0;
    const extra = (Number.parseFloat(paddingLeft) || 0) + (Number.parseFloat(paddingRight) || 0) + 2 * border;
    return Number.isFinite(natural) && natural > 0 ? Math.ceil(natural + extra) + SPARE : null;
  });
  for (const label of measured) label?.clone.remove();
  return widths;
}

function headingLabelOf(element: HTMLElement): Measurable | null {
  const label = childWith(element, ".canvas-mindmap-heading-label");
  const text = label && childWith(label, ".canvas-mindmap-heading-label-text");
  // Without words it says that it is new, which takes room as well.
  return text && { element, text, padded: label!, cloneStyle: HEADING_CLONE };
}

function previewTextOf(element: HTMLElement): Measurable | null {
  if (!element.matches(".canvas-mindmap-preview:not(.is-image)")) return null;
  const text = childWith(element, ".canvas-mindmap-preview-content:not(.is-editing)");
  return text?.textContent ? { element, text, padded: element, cloneStyle: PREVIEW_CLONE } : null;
}

function childWith(element: Element, selector: string): HTMLElement | null {
  return element.querySelector<HTMLElement>(`:scope > ${selector}`);
}
