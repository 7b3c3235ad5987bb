import { asPlainObject, cloneJson, isPlainObject, jsonEqual } from "../../shared/json/values";
import { TASKS_VIEW_VERSION } from "../../ui/records/search/constants";
import {
  type FilterPreset,
  normalizeSearchConfig,
  type SearchColumn,
  type SearchConfig,
  withForeignFilters,
} from "../../ui/records/search/search-config";
import type { FilterCriteria, TasksViewConfig } from "../../ui/records/search/tasks-view";
import { criteriaOf } from "../../ui/results/filters/criteria";

/** The Tasks page as it looks before anybody has arranged it. */
export const DEFAULT_TASKS_CONFIG: SearchConfig = normalizeSearchConfig({
  query: "type:task",
  activeView: "v1",
  views: [
    {
      id: "v1",
      name: "All Tasks",
      type: "table",
      columns: ["title", "status", "priority", "due", "tags"].map((key) => ({ key, visible: true })),
      sort: [
        { key: "status", dir: "asc" },
        { key: "priority", dir: "asc" },
        { key: "updated", dir: "desc" },
      ],
      filter: [],
      group: null,
    },
  ],
});

interface ColumnSizes {
  readonly width: number | null;
  readonly minWidth: number | null;
  readonly maxWidth: number | null;
}

/** What one device remembers of the page, and no other one hears of. */
export interface TasksPresentation {
  readonly version: 2;
  readonly activeView: string;
  /** By the id of the view, then by the key of the column. */
  readonly widths: Readonly<Record<string, Readonly<Record<string, ColumnSizes>>>>;
  /** The saved filter that each view shows here in place of its own criteria. */
  readonly appliedPresets: Readonly<Record<string, string>>;
}

export const NO_PRESENTATION: TasksPresentation = { version: 2, activeView: "", widths: {}, appliedPresets: {} };

/** Reads what a device has stored. What can't be read, or is of another version, counts as nothing. */
export function parseTasksPresentation(text: string | null): TasksPresentation {
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? "null");
  } catch {
    return NO_PRESENTATION;
  }
  const { version, activeView, widths, appliedPresets } = asPlainObject(stored);
  if (version !== 2) return NO_PRESENTATION;
  return {
    version,
    activeView: typeof activeView === "string" ? activeView : "",
    widths: asPlainObject(widths) as TasksPresentation["widths"],
    appliedPresets: asPlainObject(appliedPresets) as TasksPresentation["appliedPresets"],
  };
}

/** What this device is to remember of a configuration as it is shown. */
export function tasksPresentationFromConfig({ activeView, views, filterPresets }: SearchConfig): TasksPresentation {
  const applied = views.flatMap((view) => {
    const preset = filterPresets.find(({ id }) => id === view.activeFilterPresetId);
    return preset && isSame(criteriaOf(view), preset) ? [[view.id, preset.id] as const] : [];
  });
  return {
    version: 2,
    activeView,
    widths: Object.fromEntries(
      views.map((view) => [view.id, Object.fromEntries(view.columns.map((column) => [column.key, sizesOf(column)]))]),
    ),
    appliedPresets: Object.fromEntries(applied),
  };
}

/**
 * What all devices share of a configuration. A view that shows a saved filter on this device keeps the criteria that
 * it has for everybody.
 */
export function tasksDefinitionFromConfig(
  config: SearchConfig,
  previous: TasksViewConfig | null,
  { appliedPresets }: Pick<TasksPresentation, "appliedPresets">,
): TasksViewConfig {
  const { activeView: _, views, ...root } = cloneJson(config);
  return {
    ...root,
    version: TASKS_VIEW_VERSION,
    views: views.map((view) => {
      const { filter: _filter, filterQuery: _query, activeFilterPresetId: _preset, columns, group, ...rest } = view;
      const shared = Object.hasOwn(appliedPresets, view.id) && previous?.views.find(({ id }) => id === view.id);
      return {
        ...rest,
        group: group && withoutCollapsed(group),
        columns: columns.map(({ width: _width, minWidth: _min, maxWidth: _max, ...column }) => column),
        criteria: shared ? cloneJson(shared.criteria) : criteriaOf(view),
      };
    }),
  };
}

/** The configuration that a definition means on this device. */
export function tasksConfigFromDefinition(definition: TasksViewConfig, presentation: TasksPresentation): SearchConfig {
  const { version: _, views, filterPresets, ...root } = cloneJson(definition);
  const config = {
    ...root,
    filterPresets,
    // An unknown one is replaced by the first.
    activeView: presentation.activeView,
    views: views.map(({ criteria, columns, ...view }) => {
      const preset = filterPresets.find(({ id }) => id === presentation.appliedPresets[view.id]) ?? null;
      const { query, filters }: FilterCriteria | FilterPreset = preset ?? criteria;
      const sizes = asPlainObject(presentation.widths[view.id]);
      return {
        ...view,
        columns: columns.map((column) => ({ ...column, ...knownSizes(sizes[column.key]) })),
        filter: filters,
        filterQuery: query,
        activeFilterPresetId: preset?.id ?? null,
      };
    }),
  };
  return withForeignFilters(normalizeSearchConfig(config), config);
}

function isSame(criteria: FilterCriteria, { query, filters }: FilterCriteria): boolean {
  return criteria.query === query && jsonEqual(criteria.filters, filters);
}

function withoutCollapsed({ collapsed: _, ...group }: Readonly<Record<string, unknown>>): Record<string, unknown> {
  return group;
}

function sizesOf(column: SearchColumn): ColumnSizes {
  const size = (value: unknown) => (typeof value === "number" ? value : null);
  return { width: size(column.width), minWidth: size(column["minWidth"]), maxWidth: size(column["maxWidth"]) };
}

function knownSizes(stored: unknown): Record<string, unknown> {
  if (!isPlainObject(stored)) return {};
  return Object.fromEntries(Object.entries(stored).filter(([, size]) => typeof size === "number"));
}
