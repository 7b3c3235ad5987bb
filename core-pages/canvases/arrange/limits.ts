// Distances in canvas units.

/** Between neighbours in a column, a row and a grid. */
export const ARRANGE_GAP = 24;
/** From the top of one card of a stack to the next: its title stays in sight. */
export const STACK_STEP = 48;
export const DIAGONAL_STEP = 48;
/** The most cards that are sorted at once. A sort by property reads the note of each. */
export const MAX_SORTED_CARDS = 500;

/** Between a dropped card and those that it pushes down. */
export const PUSH_DOWN_GAP = 24;
/** One drop pushes at most so many times. */
export const MAX_PUSHES = 2000;
