/** The part of an element that can be seen, in layout pixels of the element. */
export interface VisibleBand {
  readonly top: number;
  readonly height: number;
  /** Pixels of the window for one layout pixel: a canvas draws its cards smaller or larger. */
  readonly zoom: number;
  /** Moves the band onto whole pixels of the screen: ink between two of them is blurred. */
  readonly shift: { readonly x: number; readonly y: number };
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
  const zoom = element.offsetWidth > 0 && place.width > 0 ? place.width / element.offsetWidth : 1;
  let top = Math.max(place.top, 0);
  let bottom = Math.min(place.bottom, window.innerHeight);
  for (const ancestor of clipping) {
    const { top: from, bottom: to } = ancestor.getBoundingClientRect();
    top = Math.max(top, from);
    bottom = Math.min(bottom, to);
  }
  const first = Math.floor((top - place.top) / zoom);
  const last = Math.ceil((bottom - place.top) / zoom);
  const shift = { x: toPixel(place.left) / zoom, y: toPixel(place.top + first * zoom) / zoom };
  return { top: first, height: Math.max(0, Math.min(last, element.offsetHeight) - first), zoom, shift };
}

function toPixel(position: number): number {
  const scale = window.devicePixelRatio || 1;
  return Math.round(position * scale) / scale - position;
}

/** What moves the page that an element lies on. */
export function scrollerOf(element: HTMLElement): HTMLElement | null {
  for (let parent: HTMLElement | null = element; parent; parent = parent.parentElement) {
    const scrolls = parent.scrollHeight > parent.clientHeight + 1;
    if (scrolls && /^(?:auto|scroll)$/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return null;
}
