// Distances in canvas units.

/** The pill that an expanded pile shrinks to stands above the place of its face. */
export const PILL_HEIGHT = 40;
export const PILL_MAX_WIDTH = 220;
export const PILL_GAP = 12;

/** Between the cards that a pile lays out beside it, and between them and the pile. */
export const PILE_GRID_GAP = 24;
export const PILE_GRID_OFFSET = 48;

/** How far the area of an expanded pile reaches beyond its cards. */
export const PILE_REGION_PADDING = 24;
