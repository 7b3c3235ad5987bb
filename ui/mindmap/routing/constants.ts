/** Measures of the connectors, in pixels of the map. */

/** A curve leaves and enters its nodes at least this far straight on, also between close neighbours. */
export const CURVE_MIN_OFFSET = 22;
/** Corner radius of the rounded style. */
export const ROUNDED_RADIUS = 14;
/** Into how many straight pieces a curve is cut to find out what it runs through. */
export const CURVE_SAMPLES = 16;
/** How far a rerouted connector runs straight away from its nodes before it may turn. */
export const STUB_LENGTH = 10;
/** The room that a reroute leaves beside other nodes, tried widest first. */
export const ROUTE_MARGINS: readonly number[] = [12, 7, 3];
/** What a turn costs, as a length: fewer corners win over a slightly shorter way. */
export const BEND_PENALTY = 60;
/** At most this many obstacles shape the grid in which a way is searched. */
export const SEARCH_LIMIT = 12;
/** Corner radius of rerouted connectors, by style. */
export const REROUTE_RADII: Readonly<Record<string, number>> = { curved: 16, straight: 8, elbow: 0, rounded: 14 };
/** A narrow passage gets tighter corners: at most this many pixels of radius for each of its margin. */
export const RADIUS_PER_MARGIN = 1.5;

/** What the toggles at a heading's side take up, so that connectors begin beyond them. */
export const COLLAPSE_TOGGLE_OFFSET = 15;
export const TEXT_TOGGLE_OFFSET = 4;

/** The line down to texts below their heading: how far in it runs, and how it turns. */
export const STACK_INSET = 14;
export const STACK_RADIUS = 8;
/** Free room around each node that connectors avoid. */
export const OBSTACLE_PADDING = 3;
