/** Larger texts aren't drawn as maps: at these sizes a key in a label still shows within a frame or two. */
export const MAX_SOURCE_BYTES = 4 * 1024 * 1024;
export const MAX_SOURCE_LINES = 100_000;
