/** How many connections a canvas draws. More are a tangle that nobody reads, and slow to draw. */
export const MAX_SHOWN_CONNECTIONS = 1000;

/** How many links of one note or block are asked for. */
export const MAX_NEIGHBORHOOD_ITEMS = 200;

/** How many notes the connections panel adds at once. */
export const MAX_ADDED_CONNECTED_NOTES = 50;
