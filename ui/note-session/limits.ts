/** A save comes this long after the last key. */
export const PERSISTENCE_DEBOUNCE_MS = 800;

/**
 * Somebody who types without a pause has a save at least this often. No word may be older than two seconds when all ends,
 * so a slow disk has nearly one of them.
 */
export const PERSISTENCE_MAX_WAIT_MS = 1100;

/** So long after a key, the host has it too, and saves it should the window be ended from outside. */
export const LAST_WORDS_DELAY_MS = 100;

/** So long another program may take from emptying a file to writing it. */
export const EMPTIED_FILE_WAIT_MS = 300;

/** Somebody who types on and on keeps the locked notes open after so many tries to save them all. */
export const MAX_FLUSHES = 10;

export const MAX_SHARED_REVISION_VALUES = 64;

export const MAX_DIAGNOSTIC_ENTRIES = 50;

/** Notes that were edited and left, to which undo still reaches back. */
export const MAX_LEFT_TEXTS = 10;

/** Steps of undo that one view keeps. */
export const MAX_HISTORY_ENTRIES = 500;

/** While somebody writes in a note, its History gets a version this often. */
export const HISTORY_INTERVAL_MS = 10 * 60_000;
