/*
 * Works out lookup and rollup columns for search rows and for single notes. The relations module
 * is loaded on demand and kept; a plan then binds the column specs to the vault's data and one
 * date context. Values go through a store keyed by owner, generation and column spec, so filling
 * them ahead helps a later step just when it uses the same three. Filling pauses between rows,
 * whereas attaching runs in one go.
 */
import { Slices } from "../../../shared/slices";
import type { SearchDateContext } from "../../records/search/date-groups";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../../vault/index/records";
import { normalizeSearchDateContext } from "../dates/context";
import { matchesSearchDateOverlap } from "../dates/match";
import { getCompiledSearchPredicatePlan } from "../language/parse";
import {
  createDerivedColumnPlan,
  type DerivedColumnDeps,
  type DerivedColumnPlan,
  type DerivedStoreUse,
  DerivedValueStore,
  derivedValueOf,
} from "../matching/derived-columns";
import type { FieldSource } from "../matching/fields";
import { matchesFilters } from "../matching/match-filters";
import { evaluateQueryNode, type NodeMatchContext, searchTodayDate } from "../matching/match-node";
import { derivedColumnId } from "../relations/columns";
import type { Relations } from "../relations/relations";
import type { DerivedValue } from "../relations/spec";
import type { SearchResultRow } from "../result";
import { buildDateOverlapPlan } from "./plans";
import { buildResultRow } from "./rows";
import type { SearchData } from "./state";

/** What was worked out, for all searches while the vault stays as it is. */
export const derivedValues = new DerivedValueStore();

/**
 * Set once loading succeeds, which lets evaluateDerived answer without waiting.
 */
let relations: Relations | null = null;
let loading: Promise<Relations> | null = null;

/** Lookups and rollups are loaded by the first search that has them. */
export function loadRelations(): Promise<Relations> {
  if (relations) return Promise.resolve(relations);
  // Calls made while the import runs share its promise.
  loading ??= import("../relations/relations")
    .then((loaded) => {
      relations = loaded;
      return loaded;
    })
    .finally(() => {
      // Cleared after a failure too, so the next call tries the import again instead of getting
      // the old rejection.
      loading = null;
    });
  return loading;
}

/** Resolves once `evaluateDerived` gives values. */
export async function whenDerivedReady(): Promise<void> {
  await loadRelations();
}

type RelationData = Pick<SearchData, "resolveNoteStatus" | "visitRelatedNotes" | "readReference">;

export function planDerivedColumns(
  specs: unknown,
  loaded: Relations,
  data: RelationData,
  dateContext: SearchDateContext,
  signal?: AbortSignal,
): DerivedColumnPlan | null {
  const host = createDerivedValueHost(data, dateContext, loaded, signal);
  // Today comes from the same context that the rollup filters get, so both agree on the day.
  return createDerivedColumnPlan(specs, loaded, host, { today: searchTodayDate(dateContext) });
}

/**
 * Gives the plan its access to notes and references. The signal is bound here, so visits to
 * related notes carry it without the plan knowing of it.
 */
function createDerivedValueHost(
  data: RelationData,
  dateContext: SearchDateContext,
  { validateRollupFilter }: Relations,
  signal?: AbortSignal,
): DerivedColumnDeps {
  return {
    getNote: (id) => data.resolveNoteStatus(id),
    readReference: (...args) => data.readReference(...args),
    visitRelated: (property, noteId, { sourceTypes }, visitor) =>
      data.visitRelatedNotes(
        property,
        noteId,
        { ...(sourceTypes && { sourceTypes }), ...(signal && { signal }) },
        visitor,
      ),
    compileFilter(filter) {
      const check = validateRollupFilter(filter);
      // A filter that fails its check matches no note. Null further down means something else: the
      // filter is empty and there is nothing to test.
      if (!check.ok) return () => false;
      const { ast, parsed } = check;
      if (!ast) return null;
      // Built once per filter and shared by the notes it tests, so the date overlap plan isn't
      // worked out again for each.
      const context: NodeMatchContext = {
        matchesFilters,
        dateContext,
        dateOverlapPlan: buildDateOverlapPlan(ast, dateContext),
        matchesDateOverlap: matchesSearchDateOverlap,
        predicatePlan: getCompiledSearchPredicatePlan(parsed),
      };
      return (note) => matchesTree(ast, note, context);
    },
  };
}

/** Rollup filters ask for metadata alone, so the whole tree can be tested on one note. */
function matchesTree(
  node: Parameters<typeof evaluateQueryNode>[0],
  note: NoteMeta,
  context: NodeMatchContext,
): boolean {
  switch (node.type) {
    case "and":
      return node.children.every((child) => matchesTree(child, note, context));
    case "or":
      return node.children.some((child) => matchesTree(child, note, context));
    case "not":
      return !matchesTree(node.child, note, context);
    default:
      // A private note is tested as a copy with the flag off, so the flag can't change the answer
      // and the note itself stays as it was.
      return evaluateQueryNode(node, note.private ? { ...note, private: false } : note, context);
  }
}

/** Works out the columns that rules name, a few rows at a time, so that preparing them finds everything ready. */
export async function fillDerivedValues(
  rows: readonly FieldSource[],
  plan: DerivedColumnPlan | null,
  rules: readonly { readonly property?: unknown }[],
  { owner, generation, store }: DerivedStoreUse,
): Promise<void> {
  const slices = new Slices();
  // The set drops columns that several rules name, and properties that are no derived column share
  // a single null, skipped below.
  for (const id of new Set(rules.map(({ property }) => derivedColumnId(property)))) {
    const column = id === null ? undefined : plan?.columns.get(id);
    if (!column?.sortable) continue;
    for (const row of rows) {
      // The result is dropped on purpose: the call is made for the value it leaves in the store.
      derivedValueOf(column, row, store.valuesFor(owner, generation, column.spec));
      // Checked after each row, so a long list gives way to other work between rows, though not
      // within one.
      if (slices.due()) await slices.rest();
    }
  }
}

/** The rows with the values of all columns. */
export function attachDerivedValues(
  rows: readonly SearchResultRow[],
  plan: DerivedColumnPlan | null,
  { owner, generation, store }: DerivedStoreUse,
): readonly SearchResultRow[] {
  if (!plan) return rows;
  return rows.map((row) => {
    const derived: Record<string, DerivedValue> = {};
    for (const column of plan.columns.values()) {
      const shared = store.valuesFor(owner, generation, column.spec);
      derived[column.id] = derivedValueOf(column, row as FieldSource, shared);
    }
    // Rows are copied, so those passed in keep their shape.
    return { ...row, derived };
  });
}

/** The lookups and rollups of one note. Null while that can't be told yet: ask again after `whenDerivedReady`. */
export function evaluateDerived(
  noteId: string,
  columns: Readonly<Record<string, unknown>>,
  { data, dateContext }: EvaluateDerivedOptions,
): Readonly<Record<string, DerivedValue>> | null {
  if (!relations) {
    // The caller gets null instead of a promise, so a failed load is swallowed here rather than
    // left as an unhandled rejection. The next call starts another.
    loadRelations().catch(() => {});
    return null;
  }
  const note = data.resolveNoteStatus(noteId);
  // This null comes from the note's status, not from loading.
  if (note.status !== "ok") return null;
  const plan = planDerivedColumns(columns, relations, data, normalizeSearchDateContext(dateContext));
  const use = { owner: data, generation: data.getSourceGeneration(), store: derivedValues };
  // One note takes the same path as a page of rows. With no plan the row comes back as it was, and
  // a row without derived values gives an empty record.
  return attachDerivedValues([buildResultRow(note.meta)], plan, use)[0]?.derived ?? {};
}

interface EvaluateDerivedOptions {
  readonly data: VaultDataLayer;
  readonly dateContext?: SearchDateContext;
}
