import { calendarDayNumber } from "../../../shared/day-keys";
import type { PropertyDefinition } from "../../note/properties/definition";
import type { FormulaOptions } from "../formulas/formula";
import { type DerivedAccess, derivedColumnId } from "../relations/columns";
import { MAX_CACHED_DERIVED_SPECS, MAX_DERIVED_COLUMNS } from "../relations/limits";
import type { RelatedNotes } from "../relations/lookup";
import type { Relations } from "../relations/relations";
import type { RollupNotes } from "../relations/rollup";
import type { DerivedValue, ResolvedSpec } from "../relations/spec";
import type { SortKey } from "../value-kinds";
import type { FieldSource } from "./fields";

export interface DerivedColumn {
  readonly id: string;
  readonly spec: ResolvedSpec;
  readonly sortable: boolean;
  evaluate(row: FieldSource): DerivedValue;
  /** Whether this search may look at no further notes, so that what is worked out now tells too little. */
  isSpent(): boolean;
  /** What was worked out so. It belongs to this search alone. */
  readonly cutShort: Map<string, DerivedValue>;
}

/** The lookups and rollups of one search. */
export interface DerivedColumnPlan {
  readonly relations: Relations;
  readonly columns: ReadonlyMap<string, DerivedColumn>;
}

export interface DerivedColumnDeps extends RelatedNotes, Pick<RollupNotes, "visitRelated"> {
  /** The test of a rollup's filter, or null when everything passes. One that makes no sense matches nothing. */
  compileFilter(filter: string): RollupNotes["matchesFilter"] | null;
}

export type DerivedColumnErrorCode = "derived-column-limit" | "derived-column-unknown" | "derived-sort-unsupported";

class DerivedColumnError extends Error {
  override readonly name = "DerivedColumnError";
  constructor(
    readonly code: DerivedColumnErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** Null for a search without such columns. What is no lookup or rollup is left out. */
export function createDerivedColumnPlan(
  specs: unknown,
  relations: Relations,
  { compileFilter, ...related }: DerivedColumnDeps,
  options: FormulaOptions = {},
): DerivedColumnPlan | null {
  const entries = typeof specs === "object" && specs !== null && !Array.isArray(specs) ? Object.entries(specs) : [];
  if (entries.length > MAX_DERIVED_COLUMNS) {
    const message = `Searches support at most ${MAX_DERIVED_COLUMNS} derived columns.`;
    throw new DerivedColumnError("derived-column-limit", message);
  }
  const budget = { remaining: relations.ROLLUP_MAX_SOURCES_PER_CALL };
  const columns = new Map<string, DerivedColumn>();
  for (const [id, raw] of entries) {
    const spec = relations.normaliseResolvedSpec(raw);
    if (id === "" || !spec) continue;
    const matchesFilter = spec.kind === "rollup" && spec.filter !== "" ? (compileFilter(spec.filter) ?? null) : null;
    const evaluate =
      spec.kind === "rollup"
        ? relations.createRollupEvaluator(spec, { ...related, matchesFilter }, { ...options, budget })
        : relations.createLookupEvaluator(spec, related, options);
    const isSpent = () => spec.kind === "rollup" && budget.remaining <= 0;
    const sortable = relations.isLookupSortable(spec);
    columns.set(id, Object.freeze({ id, spec, sortable, evaluate, isSpent, cutShort: new Map() }));
  }
  return columns.size > 0 ? Object.freeze({ relations, columns }) : null;
}

/** Keeps what was worked out while the vault stays as it is, for all searches of a day. */
export class DerivedValueStore {
  private owner: unknown = null;
  private generation = -1;
  private day = 0;
  private readonly bySpec = new Map<string, Map<string, DerivedValue>>();

  /** The values of a lookup or rollup by row, to read and to add to. */
  valuesFor(owner: unknown, generation: number, spec: ResolvedSpec): Map<string, DerivedValue> {
    const day = calendarDayNumber(new Date());
    if (owner !== this.owner || generation !== this.generation || day !== this.day) {
      this.bySpec.clear();
      this.day = day;
      this.owner = owner;
      this.generation = generation;
    }
    const key = JSON.stringify(spec);
    const known = this.bySpec.get(key);
    if (known) return known;
    const [oldest] = this.bySpec.keys();
    if (oldest !== undefined && this.bySpec.size >= MAX_CACHED_DERIVED_SPECS) this.bySpec.delete(oldest);
    const values = new Map<string, DerivedValue>();
    this.bySpec.set(key, values);
    return values;
  }

  clear(): void {
    this.owner = null;
    this.generation = -1;
    this.bySpec.clear();
  }
}

/** The value of a column for a row: known to all searches, or worked out now and kept for them. */
export function derivedValueOf(
  column: DerivedColumn,
  row: FieldSource,
  shared: Map<string, DerivedValue>,
): DerivedValue {
  const known = shared.get(row.id) ?? column.cutShort.get(row.id);
  if (known) return known;
  const value = column.evaluate(row);
  (column.isSpent() ? column.cutShort : shared).set(row.id, value);
  return value;
}

export interface DerivedStoreUse {
  readonly owner: unknown;
  readonly generation: number;
  readonly store: DerivedValueStore;
}

type RowAccess = Required<DerivedAccess<{ readonly id: string }>>;

/** Works out the columns that filters, sorts, groups or totals name, for every row. Null when they name none. */
export function prepareDerivedAccess(
  rows: readonly FieldSource[],
  plan: DerivedColumnPlan | null,
  relations: Relations,
  rules: readonly { readonly property?: unknown }[],
  { owner, generation, store }: DerivedStoreUse,
): RowAccess | null {
  const ids = new Set(rules.flatMap(({ property }) => derivedColumnId(property) ?? []));
  if (ids.size === 0) return null;
  const prepared = new Map<string, PreparedColumn>();
  for (const id of ids) {
    const column = sortableColumn(plan, id);
    const shared = store.valuesFor(owner, generation, column.spec);
    const values = new Map<string, DerivedValue>();
    const sortKeys = new Map<string, SortKey>();
    for (const row of rows) {
      const value = derivedValueOf(column, row, shared);
      values.set(row.id, value);
      sortKeys.set(row.id, relations.derivedSortKey(column.spec, value));
    }
    prepared.set(id, { spec: column.spec, values, sortKeys, def: relations.derivedFilterDefinition(column.spec) });
  }
  return Object.freeze<RowAccess>({
    value: (row, id) => {
      const column = prepared.get(id);
      return column ? relations.shownValue(column.spec, column.values.get(row.id)) : null;
    },
    sortKey: (row, id) => prepared.get(id)?.sortKeys.get(row.id) ?? null,
    def: (id) => prepared.get(id)?.def ?? null,
    completeness: (row, id) => prepared.get(id)?.values.get(row.id)?.completeness ?? null,
  });
}

interface PreparedColumn {
  readonly spec: ResolvedSpec;
  readonly values: ReadonlyMap<string, DerivedValue>;
  readonly sortKeys: ReadonlyMap<string, SortKey>;
  readonly def: PropertyDefinition;
}

function sortableColumn(plan: DerivedColumnPlan | null, id: string): DerivedColumn {
  const column = plan?.columns.get(id);
  if (!column) {
    throw new DerivedColumnError("derived-column-unknown", `Derived column “${id}” is not part of this search.`);
  }
  if (column.sortable) return column;
  const message = `Derived column “${id}” cannot be sorted, filtered or grouped.`;
  throw new DerivedColumnError("derived-sort-unsupported", message);
}
