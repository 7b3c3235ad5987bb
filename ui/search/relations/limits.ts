/** References that a lookup may follow. */
export const MAX_LOOKUP_HOPS = 5;
/** Related notes that a rollup looks at for one row. */
export const ROLLUP_MAX_SOURCES_PER_ROW = 5_000;
/** Related notes that all rollups of one search look at together. */
export const ROLLUP_MAX_SOURCES_PER_CALL = 200_000;
/** Items that a list rollup keeps to show. */
export const MAX_ROLLUP_ITEMS = 50;
/** Notes whose change a rollup's value is known to hang on. */
export const MAX_ROLLUP_IDS = 20 * MAX_ROLLUP_ITEMS;
/** Lookups and rollups that one search works out. */
export const MAX_DERIVED_COLUMNS = 24;
/** Different lookups and rollups whose values are kept between searches. */
export const MAX_CACHED_DERIVED_SPECS = 64;
