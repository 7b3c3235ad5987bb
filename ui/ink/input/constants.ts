/** What one call of the session takes. */
export const MAX_SAMPLES_PER_BATCH = 1024;
export const MAX_COALESCED_EVENTS = 8192;
export const MAX_PREDICTED_EVENTS = 128;
/** A longer stroke is never a loop around writing, so its way isn't kept. */
export const MAX_TRACKED_POINTS = 4096;

/** A finger has to go so far, in client pixels, before it moves the page. */
export const PAN_SLOP = 6;
/** A touch so soon after the pen was seen is the hand that holds it. */
export const PALM_MS = 500;
