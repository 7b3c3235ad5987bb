import { readJsonText } from "../../../shared/json/bounds";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { asPlainObject, cloneJson, isPlainObject, type PlainObject, sortMembers } from "../../../shared/json/values";
import { DEFAULT_SEARCH_QUERY, NEW_VIEW_TITLE_WIDTH, SEARCH_CONFIG_BOUNDS } from "./constants";

/** A test of one field of the rows that a query found. */
export interface FieldComparison {
  readonly property: string;
  readonly operator: string;
  readonly value?: unknown;
  readonly value2?: unknown;
}

/** A named filter that the views of a configuration share. */
export interface FilterPreset {
  readonly id: string;
  readonly name: string;
  /** An expression of the search language. */
  readonly query: string;
  readonly filters: readonly FieldComparison[];
  readonly [member: string]: unknown;
}

export interface SearchColumn {
  readonly key: string;
  readonly visible?: boolean;
  readonly width?: number | null;
  readonly pinned?: boolean;
  readonly labelOverride?: string;
  readonly footer?: unknown;
  readonly [member: string]: unknown;
}

export interface SearchSort {
  readonly key: string;
  readonly dir: "asc" | "desc";
  readonly [member: string]: unknown;
}

/** One layout of a search's results. */
export interface SearchViewDefinition {
  readonly id: string;
  readonly name: string;
  /** "table", "board", "bento", "list", "calendar" or the global id of a plug-in's presentation. */
  readonly type: string;
  readonly columns: readonly SearchColumn[];
  readonly sort: readonly SearchSort[];
  readonly filter: readonly FieldComparison[];
  /** Narrows the configuration's query. */
  readonly filterQuery: string;
  readonly activeFilterPresetId: string | null;
  readonly group: Readonly<PlainObject> | null;
  readonly pagination?: Readonly<PlainObject>;
  readonly derivedColumns?: Readonly<PlainObject>;
  readonly manualOrder?: Readonly<PlainObject>;
  readonly options?: Readonly<PlainObject>;
  readonly [member: string]: unknown;
}

/** The settings for rows created in a view. An absent one leaves the choice to the query. */
export interface NewRowSettings {
  readonly newRowType?: string;
  /** The empty text is the root of the vault. */
  readonly newRowSubdir?: string;
  readonly suppressTypeMismatchConfirm?: true;
  readonly suppressFolderConfirm?: true;
}

/** All that a search view stores about itself. What a later version added to it stays. */
export interface SearchConfig extends NewRowSettings {
  readonly query: string;
  readonly filterPresets: readonly FilterPreset[];
  readonly activeView: string;
  /** Never empty. */
  readonly views: readonly SearchViewDefinition[];
  readonly defaultTemplate: string | null;
  /** Keys the view state of the search node. */
  readonly id?: string;
  readonly [member: string]: unknown;
}

/** What each setting for new rows accepts. They once stood in the views. */
const NEW_ROW_CHECKS: Readonly<Record<keyof NewRowSettings, (value: unknown) => boolean>> = {
  newRowType: (value) => typeof value === "string" && value.trim() !== "",
  newRowSubdir: (value) => typeof value === "string",
  suppressTypeMismatchConfirm: (value) => value === true,
  suppressFolderConfirm: (value) => value === true,
};

export const DEFAULT_CONFIG: SearchConfig = {
  query: DEFAULT_SEARCH_QUERY,
  filterPresets: [],
  activeView: "v1",
  views: [
    {
      id: "v1",
      name: "All",
      type: "table",
      columns: [
        { key: "title", visible: true, width: NEW_VIEW_TITLE_WIDTH },
        { key: "tags", visible: true },
        { key: "updated", visible: true },
      ],
      sort: [{ key: "updated", dir: "desc" }],
      filter: [],
      filterQuery: "",
      activeFilterPresetId: null,
      group: null,
      pagination: { mode: "global" },
    },
  ],
  defaultTemplate: null,
};

/** The configuration that a stored value means. It takes anything and never fails. */
export function normalizeSearchConfig(value: unknown): SearchConfig {
  const fallback = cloneJson(DEFAULT_CONFIG);
  if (!isPlainObject(value)) return fallback;
  const stored = Array.isArray(value["views"]) ? value["views"].filter(isPlainObject) : [];
  const filterPresets = normalizeFilterPresets(value["filterPresets"]);
  const presetIds = new Set(filterPresets.map((preset) => preset.id));
  const viewIds = new Set<string>();
  const views = (stored.length > 0 ? stored : fallback.views).map((view, index) => {
    const id = uniqueText(view["id"], `view-${index + 1}`, viewIds);
    return normalizeView(view, id, presetIds);
  });
  const { query, activeView, defaultTemplate, id, filterPresets: _presets, views: _views, ...others } = value;
  for (const key of Object.keys(NEW_ROW_CHECKS)) delete others[key];
  const trimmedId = typeof id === "string" ? id.trim() : "";
  return {
    ...cloneJson(others),
    query: typeof query === "string" ? query : fallback.query,
    filterPresets,
    activeView: typeof activeView === "string" && viewIds.has(activeView) ? activeView : views[0]!.id,
    views,
    defaultTemplate: typeof defaultTemplate === "string" ? defaultTemplate : null,
    ...(trimmedId && { id: trimmedId }),
    ...liftConfigLevelSettings(value, stored),
  };
}

/**
 * A stored configuration after a change. Members that the change doesn't know stay; a whole configuration without a
 * setting for new rows has given that up.
 */
export function mergeSearchConfig(stored: SearchConfig, change: Readonly<PlainObject>): SearchConfig {
  const kept: PlainObject = { ...stored };
  if (Object.hasOwn(change, "query")) for (const key of Object.keys(NEW_ROW_CHECKS)) delete kept[key];
  return normalizeSearchConfig({ ...kept, ...change });
}

/**
 * The settings for new rows, taken from the views when the configuration has none. A setting that the
 * configuration holds without a value is gone for good, whatever an old view still says.
 */
export function liftConfigLevelSettings(config: Readonly<PlainObject>, views: readonly unknown[]): NewRowSettings {
  const records = views.filter(isPlainObject);
  const active = records.filter((view) => view["id"] === config["activeView"]);
  const sources = [...active.slice(0, 1), ...records.filter((view) => view !== active[0])];
  const settings: PlainObject = {};
  for (const [key, accepts] of Object.entries(NEW_ROW_CHECKS)) {
    const holder = Object.hasOwn(config, key) ? config : sources.find((view) => accepts(view[key]));
    if (holder && accepts(holder[key])) settings[key] = holder[key];
  }
  return settings;
}

export function normalizeFilterPresets(value: unknown): FilterPreset[] {
  if (!Array.isArray(value)) return [];
  const ids = new Set<string>();
  const names = new Set<string>();
  return (
    value
      .filter(isPlainObject)
      .map(({ id, name, query, filters, ...others }) => ({
        id,
        name,
        query: typeof query === "string" ? query.trim() : "",
        filters: Array.isArray(filters) ? filters : [],
        others: cloneJson(others),
      }))
      // One that only a later version understands is not empty.
      .filter(({ query, filters, others }) => query !== "" || filters.length > 0 || Object.keys(others).length > 0)
      .map(({ id, name, query, filters, others }, index) => ({
        ...others,
        id: uniqueText(id, `filter-preset-${index + 1}`, ids),
        name: uniqueText(name, `Filter ${index + 1}`, names),
        query,
        filters: cloneJson(comparisonsOf(filters)),
      }))
  );
}

/**
 * A configuration with the filters of a stored one that this version can't read. They have no place among the
 * filters that people see and change, and must not be lost when those are stored.
 */
export function withForeignFilters(config: SearchConfig, stored: unknown): SearchConfig {
  const { views, filterPresets } = asPlainObject(stored);
  return {
    ...config,
    views: config.views.map((view) => {
      const filter = joinForeign(view.filter, storedEntry(views, view.id)["filter"]);
      return filter === view.filter ? view : { ...view, filter };
    }),
    filterPresets: config.filterPresets.map((preset) => {
      const filters = joinForeign(preset.filters, storedEntry(filterPresets, preset.id)["filters"]);
      return filters === preset.filters ? preset : { ...preset, filters };
    }),
  };
}

function storedEntry(list: unknown, id: string): Readonly<PlainObject> {
  return asPlainObject(Array.isArray(list) ? list.find((entry) => asPlainObject(entry)["id"] === id) : null);
}

function joinForeign(filters: readonly FieldComparison[], stored: unknown): readonly FieldComparison[] {
  const foreign = Array.isArray(stored) ? stored.filter((entry) => !isComparison(entry)) : [];
  const known = filters.filter(isComparison);
  return foreign.length > 0 ? [...known, ...cloneJson(foreign)] : filters;
}

export type ParsedSearchConfig =
  | { readonly config: SearchConfig; readonly error: null }
  /** The text can't be read: the default configuration stands in, and `error` says why. */
  | { readonly config: SearchConfig; readonly error: string };

export function parseSearchConfig(text: unknown): ParsedSearchConfig {
  const source = typeof text === "string" ? text.trim() : "";
  if (!source) return { config: cloneJson(DEFAULT_CONFIG), error: null };
  const json = readJsonText(source, SEARCH_CONFIG_BOUNDS);
  if (!json.ok) return { config: cloneJson(DEFAULT_CONFIG), error: json.message };
  return { config: normalizeSearchConfig(json.value), error: null };
}

/** The text of a configuration: the same for equal ones, however their members are ordered. */
export function serializeSearchConfig(config: unknown): string {
  const { query, activeView, defaultTemplate, id, filterPresets, views, ...others } = normalizeSearchConfig(config);
  return canonicalDocument({
    query,
    activeView,
    defaultTemplate,
    id,
    ...sortMembers(others),
    filterPresets: filterPresets.map(({ id, name, query, filters, ...rest }) => ({
      id,
      name,
      query,
      filters: sortMembers(filters),
      ...sortMembers(rest),
    })),
    views: views.map((view) => {
      const { id, name, type, ...rest } = view;
      return { id, name, type, ...sortMembers(rest) };
    }),
  });
}

function normalizeView(view: Readonly<PlainObject>, id: string, presetIds: ReadonlySet<string>): SearchViewDefinition {
  const { name, type, filterQuery, activeFilterPresetId, group, ...others }: PlainObject = cloneJson(view);
  for (const key of Object.keys(NEW_ROW_CHECKS)) delete others[key];
  for (const key of ["pagination", "derivedColumns", "manualOrder", "options"]) {
    if (!isPlainObject(others[key])) delete others[key];
  }
  const preset = typeof activeFilterPresetId === "string" ? activeFilterPresetId : "";
  const layout = typeof type === "string" && type.trim() ? type : "table";
  return {
    ...others,
    // Tables are shown in pages unless they say otherwise, and everybody who asks has to read the same.
    ...(layout === "table" && others["pagination"] === undefined && { pagination: { mode: "global" } }),
    id,
    name: typeof name === "string" && name.trim() ? name : "View",
    type: layout,
    columns: columnsOf(others["columns"]),
    sort: sortOf(others["sort"]),
    filter: comparisonsOf(others["filter"]),
    filterQuery: typeof filterQuery === "string" ? filterQuery : "",
    activeFilterPresetId: presetIds.has(preset) ? preset : null,
    group: isPlainObject(group) ? group : null,
  };
}

function columnsOf(value: unknown): SearchColumn[] {
  const columns = new Map<string, SearchColumn>();
  for (const column of Array.isArray(value) ? value : []) {
    const { key } = asPlainObject(column);
    if (typeof key === "string" && key.trim() && !columns.has(key)) columns.set(key, column);
  }
  return [...columns.values()];
}

function sortOf(value: unknown): SearchSort[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry) => {
    const { key, dir, ...others } = asPlainObject(entry);
    return typeof key === "string" && key.trim()
      ? [{ ...others, key, dir: dir === "desc" ? "desc" : "asc" } as const]
      : [];
  });
}

function comparisonsOf(value: unknown): FieldComparison[] {
  return Array.isArray(value) ? value.filter(isComparison) : [];
}

function isComparison(value: unknown): value is FieldComparison {
  return typeof asPlainObject(value)["property"] === "string";
}

/** A stored text when it is usable and not yet taken, else the fallback, numbered further until it is free. */
function uniqueText(value: unknown, fallback: string, taken: Set<string>): string {
  let text = typeof value === "string" && value.trim() ? value : fallback;
  if (taken.has(text)) text = fallback;
  for (let number = 2; taken.has(text); number++) text = `${fallback} (${number})`;
  taken.add(text);
  return text;
}
