// Sizes and distances of a map, in pixels at full size. The styles of the nodes go by them.

/** Headings up to this level count when the branches are shared between the two sides. */
export const BALANCE_LEVEL = 2;

export const SIBLING_GAP = 12;
/** From a node to its children. */
export const LEVEL_GAP = 56;

export const STACK_INDENT = 20;
/** Above each block of a stack. */
export const STACK_GAP = 4;
export const STACK_MARGIN = 8;

export const BASE_HEIGHT = 36;
export const LINE_HEIGHT = 20;

/** What a heading's box adds to the width of its text. */
export const HEADING_MARGIN = 32;
export const HEADING_MIN_WIDTH = 48;
export const HEADING_MAX_WIDTH = 300;
export const HEADING_MAX_LINES = 8;
/** A character's width by the heading's level, the title first; the last counts for all deeper ones. */
export const HEADING_CHARACTER_WIDTHS: readonly number[] = [9.5, 8.5, 8, 7.5];

export const TEXT_CHARACTER_WIDTH = 7;
export const TEXT_MARGIN = 28;
export const TEXT_MIN_WIDTH = 96;
export const TEXT_MAX_WIDTH = 320;
