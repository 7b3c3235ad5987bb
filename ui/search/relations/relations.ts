// All that a search needs of lookups and rollups, in one module that is loaded when a search has them.

export { isAggregateCalculation, reduceAggregate } from "./aggregate";
export {
  compareDerivedValues,
  derivedColumnId,
  derivedFilterDefinition,
  derivedSortKey,
  isLookupSortable,
  shownValue,
  terminalValueType,
} from "./columns";
export { ROLLUP_MAX_SOURCES_PER_CALL } from "./limits";
export { createLookupEvaluator } from "./lookup";
export { normaliseRelationSpec, normaliseResolvedSpec } from "./normalise";
export { calculateField } from "./note-fields";
export { resolveDerivedSpec, validateRollupFilter } from "./resolve";
export { createRollupEvaluator } from "./rollup";

/** The module itself, as it comes from `import()`. */
export type Relations = typeof import("./relations");
