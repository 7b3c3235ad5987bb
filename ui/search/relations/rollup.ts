/*
 * Builds a function that works out one rollup value for a row from the notes whose property refers
 * to it. The visit fills arrays that belong to that row, while the budget object carries over from
 * row to row. Lists then go through `listResult`, other calculations through `completenessOf` and
 * `display`. Both ways end in a `DerivedValue` that names the gathered notes and tells whether a
 * limit cut the visit short.
 */
import { isFormulaProperty } from "../../note/properties/derived";
import type { NoteMeta } from "../../vault/index/records";
import type { FormulaOptions } from "../formulas/formula";
import { displayText, isEmptyValue, shownText, toNumber } from "../formulas/values";
import { noteFieldValue } from "../matching/fields";
import { type Aggregate, reduceAggregate } from "./aggregate";
import { MAX_ROLLUP_IDS, MAX_ROLLUP_ITEMS, ROLLUP_MAX_SOURCES_PER_CALL, ROLLUP_MAX_SOURCES_PER_ROW } from "./limits";
import { type DerivedEvaluator, followed, type RelatedNotes } from "./lookup";
import { normaliseResolvedSpec } from "./normalise";
import { calculateField, refersToNotes } from "./note-fields";
import type { Completeness, DerivedItem, DerivedValue, ResolvedRollup, RollupCalculation } from "./spec";

export interface RollupNotes extends RelatedNotes {
  /** Offers the notes whose property refers to a note, until the visitor returns false. */
  visitRelated(
    property: string,
    noteId: string,
    options: { readonly sourceTypes?: readonly string[] },
    visitor: (note: NoteMeta) => boolean,
  ): void;
  /** The rollup's filter, when it has one. */
  readonly matchesFilter?: ((note: NoteMeta) => boolean) | null;
}

export interface RollupOptions extends FormulaOptions {
  /**
   * Counts the notes that pass the filter, whereas `budget` is also spent on those that the filter
   * turns away.
   */
  readonly maxSourcesPerRow?: number;
  /** Shared by all rollups of a search. */
  readonly budget?: { remaining: number };
}

/** Gathers a field of the notes that refer to a row. At a limit it stops and says that the value is incomplete. */
export function createRollupEvaluator(
  resolved: unknown,
  notes: RollupNotes,
  options: RollupOptions = {},
): DerivedEvaluator {
  const spec = normaliseResolvedSpec(resolved);
  if (spec?.kind !== "rollup") throw new TypeError("Invalid rollup spec.");
  const { maxSourcesPerRow = ROLLUP_MAX_SOURCES_PER_ROW, budget = { remaining: ROLLUP_MAX_SOURCES_PER_CALL } } =
    options;
  const { via, sourceTypes, calc } = spec;
  const read = fieldReader(spec, options);
  const isList = calc === "list" || calc === "uniqueList";

  return (row) => {
    const ids: string[] = [];
    const values: unknown[] = [];
    const items: DerivedItem[] = [];
    let matched = 0;
    let isCapped = false;
    notes.visitRelated(via.property, row.id, sourceTypes.length > 0 ? { sourceTypes } : {}, (note) => {
      // Tested when a further note is offered, so a row that ends exactly at the limit is
      // complete: with a limit of 2, two notes leave `isCapped` false and a third sets it.
      if (matched >= maxSourcesPerRow || budget.remaining <= 0) {
        isCapped = true;
        return false;
      }
      budget.remaining -= 1;
      if (notes.matchesFilter && !notes.matchesFilter(note)) return true;
      matched += 1;
      // Ids stop at their own limit while `matched` goes on, so the count can be larger than the
      // list of ids.
      if (ids.length < MAX_ROLLUP_IDS) ids.push(note.id);
      if (calc === "count") return true;
      const value = read(note);
      // Aggregates receive blank values too and report how many they skipped. Lists drop them,
      // except when the field is the title.
      if (!isList) {
        values.push(value);
      } else if (!isEmptyValue(value) || spec.field?.key === "title") {
        values.push(value);
        // Names that repeat would take the places of others.
        if (calc === "uniqueList" || items.length < MAX_ROLLUP_ITEMS) {
          items.push({ id: note.id, display: itemDisplay(spec, note, value, notes) });
        }
      }
      return true;
    });
    const found = { ids, bucket: { property: via.property, target: row.id } };
    if (isList) return { ...listResult(calc, items, values.length, isCapped), ...found };
    const result: Aggregate = calc === "count" ? { value: matched, skipped: 0 } : reduceAggregate(calc, values);
    const completeness = completenessOf(calc, isCapped, result.skipped, values);
    // A count of 0 still has the status "ok"; null alone means empty.
    const isEmpty = result.value === null;
    return {
      status: isEmpty ? "empty" : "ok",
      value: result.value,
      display: isEmpty ? "" : display(calc, result.value, completeness),
      count: matched,
      completeness,
      ...found,
    };
  };
}

function fieldReader({ field, calculatedDefs }: ResolvedRollup, options: FormulaOptions): (note: NoteMeta) => unknown {
  if (!field) return () => null;
  // Stored fields are read from the note itself. A calculated one needs the definitions that the
  // spec carries with it.
  if (!isFormulaProperty(field.def)) return (note) => noteFieldValue(note, field.key) ?? null;
  return (note) => calculateField(note, field, calculatedDefs, options).value;
}

function itemDisplay({ field }: ResolvedRollup, note: NoteMeta, value: unknown, related: RelatedNotes): string {
  if (field?.key === "title") return note.title;
  if (!field || !refersToNotes(field)) return displayText(value);
  // A reference can lead to several notes. One whose title is absent adds nothing, not even a
  // separator.
  return followed(note.id, value, related)
    .flatMap(({ meta }) => meta?.title ?? [])
    .join(", ");
}

type ListResult = Omit<DerivedValue, "ids" | "bucket">;

function listResult(
  calc: RollupCalculation,
  found: readonly DerivedItem[],
  filled: number,
  isCapped: boolean,
): ListResult {
  const items = calc === "uniqueList" ? uniqueItems(found) : found;
  // A plain list was already cut while it was gathered, so `filled` has its full number. Unique
  // items are counted after merging and before the cut below.
  const count = calc === "uniqueList" ? items.length : filled;
  const shown = items.slice(0, 3).map((item) => item.display);
  // With 5 entries, three are shown and the text ends in " +2 more".
  const more = count - shown.length;
  return {
    status: count === 0 ? "empty" : "ok",
    value: count,
    display: shown.join(", ") + (more > 0 ? ` +${more} more` : ""),
    items: items.slice(0, MAX_ROLLUP_ITEMS),
    count,
    completeness: isCapped ? "atLeast" : null,
  };
}

/** One item for each text, whatever its letter case: in the place of the first, and written as the last. */
function uniqueItems(items: readonly DerivedItem[]): readonly DerivedItem[] {
  const unique = new Map<string, DerivedItem>();
  // Setting a key again keeps its place in the `Map` but replaces the item: Ann, Bo, ANN gives
  // ANN, Bo. Blank texts are left out and so are not counted.
  for (const item of items) if (item.display !== "") unique.set(item.display.toLowerCase(), item);
  return [...unique.values()];
}

function completenessOf(
  calc: RollupCalculation,
  isCapped: boolean,
  skipped: number,
  values: readonly unknown[],
): Completeness | null {
  if (isCapped) {
    // Further notes can only raise a count or a maximum, but they can lower a minimum and move an
    // average either way. A sum belongs to the first kind when no gathered value is negative.
    const onlyGrows =
      calc === "count" || calc === "countFilled" || calc === "max" || (calc === "sum" && !values.some(isNegative));
    return onlyGrows ? "atLeast" : "partial";
  }
  return skipped > 0 ? "partial" : null;
}

function isNegative(value: unknown): boolean {
  return toNumber(value) < 0;
}

function display(calc: RollupCalculation, value: unknown, completeness: Completeness | null): string {
  const isRounded = typeof value === "number" && (calc === "avg" || calc === "percentChecked");
  const digits = calc === "avg" ? 2 : 0;
  // Rounds the text alone; the result's `value` keeps its digits. `toFixed` gives a string, and
  // `Number` drops its trailing zeros: an average of 2.5 becomes "2.50" and then 2.5.
  const text = shownText(isRounded ? Number(value.toFixed(digits)) : value) + (calc === "percentChecked" ? "%" : "");
  return completeness === "atLeast" ? `${text}+` : completeness === "partial" ? `${text} (partial)` : text;
}
