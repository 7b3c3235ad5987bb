// The rules that people build from menus, in one module that is loaded when a search has them.

export { applyFilters } from "./apply";
export { buildCustomFilterFields, type FilterField, filterFieldFor } from "./fields";
export { buildUpcomingBuckets, groupRows, groupRowsByValue, type RowGroup, upcomingBucketOf } from "./groups";
export { type NewRowDefaults, newRowDefaults } from "./new-row";
export { applySorts, compareRows, createRowSorting, type SortRule } from "./sort";
export { filtersDependOnToday, validateFilterRule } from "./validate";

/** The module itself, as it comes from `import()`. */
export type SearchFilterEngine = typeof import("./search-filters");
