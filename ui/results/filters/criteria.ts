import { cloneJson, jsonEqual } from "../../../shared/json/values";
import type {
  FieldComparison,
  FilterPreset,
  SearchConfig,
  SearchViewDefinition,
} from "../../records/search/search-config";

/** What narrows a view beside the query of its search. */
export interface FilterCriteria {
  readonly query: string;
  readonly filters: readonly FieldComparison[];
}

type FilteredView = Pick<SearchViewDefinition, "filter" | "filterQuery" | "activeFilterPresetId">;
/** The parts of a configuration that a change of presets replaces. */
export type PresetChange = Pick<SearchConfig, "filterPresets" | "views">;

export function criteriaOf({ filterQuery, filter }: Pick<FilteredView, "filter" | "filterQuery">): FilterCriteria {
  return { query: filterQuery, filters: filter };
}

/** The comparisons with one of them changed, wherever it stands by now. One that is gone comes back as it was meant. */
export function withChangedComparison(
  filters: readonly FieldComparison[],
  before: FieldComparison,
  changed: FieldComparison,
): readonly FieldComparison[] {
  const at = filters.findIndex((comparison) => jsonEqual(comparison, before));
  return at < 0 ? [...filters, changed] : filters.with(at, changed);
}

export function countCriteria({ query, filters }: FilterCriteria): number {
  return filters.length + (query.trim() === "" ? 0 : 1);
}

function isSame(a: FilterCriteria, b: FilterCriteria): boolean {
  return a.query.trim() === b.query.trim() && jsonEqual(a.filters, b.filters);
}

/** How a view's filter stands to the presets: the one that it came from, and whether it has changed since. */
export interface FilterState {
  readonly count: number;
  readonly preset: FilterPreset | null;
  readonly isModified: boolean;
}

export function filterStateOf(view: FilteredView, presets: readonly FilterPreset[]): FilterState {
  const criteria = criteriaOf(view);
  const preset = presets.find(({ id }) => id === view.activeFilterPresetId) ?? null;
  return { count: countCriteria(criteria), preset, isModified: preset !== null && !isSame(criteria, preset) };
}

/** A view that shows what the preset says, and is linked to it. */
export function applyPreset<View extends FilteredView>(view: View, { id, query, filters }: FilterPreset): View {
  return { ...view, filter: cloneJson(filters), filterQuery: query, activeFilterPresetId: id };
}

/** Keeps the criteria of a view under a name, and links the view to it. */
export function addPreset({ filterPresets, views }: PresetChange, viewId: string, preset: FilterPreset): PresetChange {
  return {
    filterPresets: [...filterPresets, preset],
    views: views.map((view) => (view.id === viewId ? applyPreset(view, preset) : view)),
  };
}

/** Views that showed the preset as it was follow it. One that was changed since keeps its own criteria. */
export function updatePreset({ filterPresets, views }: PresetChange, preset: FilterPreset): PresetChange | null {
  const before = filterPresets.find(({ id }) => id === preset.id);
  if (!before) return null;
  return {
    filterPresets: filterPresets.map((other) => (other === before ? { ...before, ...preset } : other)),
    views: views.map((view) =>
      view.activeFilterPresetId === preset.id && isSame(criteriaOf(view), before) ? applyPreset(view, preset) : view,
    ),
  };
}

/** The views that used it keep what they show. */
export function removePreset({ filterPresets, views }: PresetChange, presetId: string): PresetChange {
  return {
    filterPresets: filterPresets.filter(({ id }) => id !== presetId),
    views: views.map((view) =>
      view.activeFilterPresetId === presetId ? { ...view, activeFilterPresetId: null } : view,
    ),
  };
}

/** Says what is wrong with a name for a preset; an empty text when nothing is. Names differ by more than case. */
export function presetNameProblem(name: string, presets: readonly FilterPreset[], ownId?: string): string {
  const wanted = name.trim().toLocaleLowerCase();
  if (wanted === "") return "Enter a name.";
  const isTaken = presets.some(({ id, name: other }) => id !== ownId && other.trim().toLocaleLowerCase() === wanted);
  return isTaken ? `There is already a filter named “${name.trim()}”.` : "";
}
