/** A changed file counts as settled once it has rested this long; most programs have then finished their write. */
export const DEFAULT_WRITE_STABILITY_THRESHOLD_MS = 500;
