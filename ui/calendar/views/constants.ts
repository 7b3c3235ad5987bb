// What the calendar's views leave to choose: limits and delays, once for all of them.

/** The lines of a day in a month, until it is known how many fit. */
export const MONTH_ITEMS = 3;

/** How long a pointer rests on an entry before its details show, and how long they stay once it has left. */
export const PREVIEW_HOVER_MS = 280;
export const PREVIEW_FOCUS_MS = 180;
export const PREVIEW_LEAVE_MS = 160;
export const MAX_PREVIEW_ATTENDEES = 6;

/** The same for the list of a day. */
export const POPOVER_HOVER_MS = 350;
export const POPOVER_LEAVE_MS = 220;

/** A wheel moves days once it has turned this far, and again after it has rested. */
export const WHEEL_DISTANCE = 60;
export const WHEEL_REST_MS = 180;
/** How far a finger has to go past the end of a strip of days to see the next one. */
export const SWIPE_DISTANCE = 48;

/** How often a visible calendar asks how its imports are. */
export const IMPORT_HEALTH_MS = 60_000;

/** How often the clock is looked at: a timer until midnight stands still while the machine sleeps. */
export const LOOK_AGAIN_MS = 60_000;
