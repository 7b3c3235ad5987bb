/** How wide an arrow can be grasped at least, in pixels from afar and in canvas units from near. */
export const MIN_ARROW_HIT_WIDTH = 18;

/** How far beyond its line a thick arrow can be grasped. */
export const ARROW_HIT_MARGIN = 12;

/** How far an arrow key moves the end of an arrow, and with Shift. */
export const NUDGE_STEP = 1;
export const LARGE_NUDGE_STEP = 10;

/** What grasps an arrow to drag it. The board names it as the arrow's drag handle. */
export const ARROW_DRAG_SURFACE = "canvas-arrow-body-drag-surface";

/** An arrow that was drawn no further than this was a click, and makes nothing. In pixels. */
export const MIN_DRAWN_LENGTH = 8;
