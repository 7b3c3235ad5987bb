/** The part of an element that can be seen, in layout pixels of the element. */
export interface VisibleBand {
  readonly top: number;
  readonly height: number;
  /** Pixels of the window for one layout pixel: a canvas draws its cards smaller or larger. */
  readonly zoom: number;
}

/** The elements around `element` that cut off what reaches beyond them. */
export function clippingAncestors(element: HTMLElement): readonly HTMLElement[] {
  const found: HTMLElement[] = [];
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (getComputedStyle(parent).overflowY !== "visible") found.push(parent);
  }
  return found;
}

export function visibleBand(element: HTMLElement, clipping: readonly HTMLElement[]): VisibleBand {
  const place = element.getBoundingClientRect();
  // The layout's width is a rounded one: a difference below a pixel is no zoom, and drawn as one it would blur.
  const isZoomed = element.offsetWidth > 0 && Math.abs(place.width - element.offsetWidth) >= 1;
  const zoom = isZoomed ? place.width / element.offsetWidth : 1;
  let top = Math.max(place.top, 0);
  let bottom = Math.min(place.bottom, window.innerHeight);
  for (const ancestor of clipping) {
    const { top: from, bottom: to } = ancestor.getBoundingClientRect();
    top = Math.max(top, from);
    bottom = Math.min(bottom, to);
  }
  const first = Math.floor((top - place.top) / zoom);
  const last = Math.ceil((bottom - place.top) / zoom);
  return { top: first, height: Math.max(0, Math.min(last, element.offsetHeight) - first), zoom };
}
