/** One thing that the engine does before it looks for the next. */
export type Work = () => Promise<unknown>;
