/** Edits are on this device so soon after the first that isn't: the promise is one second. */
export const CHECKPOINT_DELAY_MS = 250;
/** A large page waits longer: each save writes all of it, and the checkpoint after it too. */
export const COMMIT_DELAY_MS_PER_MB = 1000;
/** Edits go into the note's file in a pause of the writing, or when the oldest has waited long enough. */
export const COMMIT_DELAY_MS = 1500;
export const COMMIT_MAX_WAIT_MS = 20_000;
/** How often a page that another window writes asks whether that has closed. */
export const WRITER_RETRY_MS = 5000;
/** So many strokes can be taken back together with what was decided about their place in the text. */
export const MAX_REMEMBERED_RUNS = 8;
