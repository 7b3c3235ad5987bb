// The rules that people build from menus, in one module that is loaded when a search has them.

export { applyFilters } from "./apply";
export type { FilterField } from "./fields";
export type { NewRowDefaults } from "./new-row";
export { createRowSorting, type SortRule } from "./sort";
