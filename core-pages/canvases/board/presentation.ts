/** Below this a card's text can't be read, in pixels of the screen. */
const MIN_READABLE_WIDTH = 110;
const MIN_READABLE_HEIGHT = 64;
const MIN_READABLE_ZOOM = 0.4;
/** Steps of the zoom at which cards look whether they show another amount. */
const STEPS_PER_DOUBLING = 4;

/** How much a card shows at its size on the screen. */
export function canvasCardPresentationForViewport(card: {
  readonly width: number;
  readonly height: number;
  readonly zoom: number;
}): { readonly titleOnly: boolean } {
  const { width, height, zoom } = card;
  const titleOnly =
    zoom < MIN_READABLE_ZOOM || width * zoom < MIN_READABLE_WIDTH || height * zoom < MIN_READABLE_HEIGHT;
  return { titleOnly };
}

/** The zoom in steps, so that turning the wheel doesn't draw every card anew at each notch. */
export function steppedZoom(zoom: number): number {
  return zoom > 0 ? 2 ** (Math.floor(Math.log2(zoom) * STEPS_PER_DOUBLING) / STEPS_PER_DOUBLING) : 1;
}

const PALETTE_GAP = 12;

/** Where the tools stand when their place in the middle is taken by the view's own buttons; null leaves them there. */
export function canvasBottomPaletteLeft(widths: {
  readonly flowWidth: number;
  readonly viewLeft: number;
  readonly viewWidth: number;
  readonly paletteWidth: number;
}): number | null {
  const { flowWidth, viewLeft, viewWidth, paletteWidth } = widths;
  const beside = viewLeft + viewWidth + PALETTE_GAP;
  const centred = (flowWidth - paletteWidth) / 2;
  if (centred >= beside) return null;
  return Math.max(0, Math.round(Math.min(beside, flowWidth - paletteWidth - PALETTE_GAP)));
}
