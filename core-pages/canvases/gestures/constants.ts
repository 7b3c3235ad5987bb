/** How far a finger moves on a node before it drags it, in pixels. */
export const NODE_DRAG_THRESHOLD = 8;

/** How far a finger moves on the board before it pans or selects. */
export const PAN_THRESHOLD = 6;

/** How long a finger rests on the board before it selects in place of panning. */
export const LONG_PRESS_MS = 450;

/** The least zoom that distances are divided by. */
export const MIN_DIVIDING_ZOOM = 0.001;

/** How far around the cards of an expanded pile its area reaches, when the pile doesn't say. */
export const PILE_REGION_MARGIN = 24;
