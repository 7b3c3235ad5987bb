export interface VisibleViewport {
  readonly top: number;
  readonly bottom: number;
  readonly left: number;
  readonly right: number;
  readonly height: number;
  readonly width: number;
}

/** What can be seen of a window: a keyboard on the screen covers the rest, and zooming hides it. */
export function visibleViewportRect(scope: Window = window): VisibleViewport {
  const { visualViewport: visible, innerHeight, innerWidth } = scope;
  const top = visible?.offsetTop ?? 0;
  const left = visible?.offsetLeft ?? 0;
  const height = visible?.height ?? innerHeight;
  const width = visible?.width ?? innerWidth;
  return { top, bottom: top + height, left, right: left + width, height, width };
}
