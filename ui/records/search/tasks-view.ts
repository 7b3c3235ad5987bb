import { readJsonText } from "../../../shared/json/bounds";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { isPlainObject, type PlainObject, sortMembers } from "../../../shared/json/values";
import { MAX_TASKS_VIEW_ID_LENGTH, MAX_TASKS_VIEWS, TASKS_VIEW_BOUNDS, TASKS_VIEW_VERSION } from "./constants";
import { arrayItemIdentity } from "./identity-order";
import type { FieldComparison, FilterPreset, SearchColumn } from "./search-config";

/** What a filter tests: an expression of the search language, and comparisons of single fields. */
export interface FilterCriteria {
  readonly query: string;
  readonly filters: readonly FieldComparison[];
}

/** A view of the Tasks page without what belongs to one device, such as widths and the applied filter. */
export interface TasksViewDefinition {
  readonly id: string;
  readonly name: string;
  readonly columns: readonly SearchColumn[];
  readonly criteria: FilterCriteria;
  readonly [member: string]: unknown;
}

/** The part of the Tasks page that all devices of a person share. */
export interface TasksViewConfig {
  readonly version: typeof TASKS_VIEW_VERSION;
  readonly query: string;
  /** 1 to 1000. */
  readonly views: readonly TasksViewDefinition[];
  readonly filterPresets: readonly FilterPreset[];
  readonly defaultTemplate?: string | null;
  /** The settings for new tasks. */
  readonly [member: string]: unknown;
}

/** Throws an error that says what is wrong with a definition. */
export function validateTasksViewConfig(value: unknown): asserts value is TasksViewConfig {
  const isUsable =
    isPlainObject(value) &&
    value["version"] === TASKS_VIEW_VERSION &&
    typeof value["query"] === "string" &&
    isListOf(value["views"], 1) &&
    isListOf(value["filterPresets"], 0) &&
    !Object.hasOwn(value, "activeView");
  if (!isUsable) throw new Error("Tasks: unsupported or invalid definition format");
  for (const list of ["views", "filterPresets"] as const) {
    const ids = new Set<unknown>();
    for (const entry of value[list] as readonly unknown[]) {
      if (!isPlainObject(entry) || !isId(entry["id"]) || ids.has(entry["id"]) || !isName(entry["name"])) {
        throw new Error(`Tasks: invalid ${list} identity`);
      }
      ids.add(entry["id"]);
      if (list === "views") validateView(entry);
      else if (!isCriteria(entry)) throw new Error("Tasks: invalid filter preset");
    }
  }
}

/** Reads the file of the definition. Throws on what it can't read, and that must not be written over. */
export function parseTasksViewConfig(bytes: Uint8Array): TasksViewConfig {
  const json = readJsonText(new TextDecoder("utf-8", { fatal: true }).decode(bytes), TASKS_VIEW_BOUNDS);
  if (!json.ok) throw new Error(`Tasks: ${json.message}`);
  validateTasksViewConfig(json.value);
  return json.value;
}

/** The bytes of the definition's file: the same on every device for equal definitions. */
export function serializeTasksViewConfig(config: TasksViewConfig): Uint8Array<ArrayBuffer> {
  validateTasksViewConfig(config);
  return new TextEncoder().encode(canonicalDocument(sortMembers(config)));
}

function validateView(view: PlainObject): void {
  const { columns, criteria } = view;
  const holdsLocalState = ["activeFilterPresetId", "filter", "filterQuery"].some((key) => Object.hasOwn(view, key));
  if (
    holdsLocalState ||
    !Array.isArray(columns) ||
    !columns.every((column) => arrayItemIdentity(column)) ||
    !isPlainObject(criteria) ||
    !isCriteria(criteria)
  ) {
    throw new Error("Tasks: invalid saved view");
  }
  for (const column of columns as readonly PlainObject[]) {
    const holdsSize = ["width", "minWidth", "maxWidth"].some((key) => Object.hasOwn(column, key));
    if (typeof column["key"] !== "string" || holdsSize) throw new Error("Tasks: column sizing must be local");
  }
}

function isCriteria(value: PlainObject): boolean {
  return typeof value["query"] === "string" && Array.isArray(value["filters"]);
}

function isListOf(value: unknown, minimum: number): boolean {
  return Array.isArray(value) && value.length >= minimum && value.length <= MAX_TASKS_VIEWS;
}

function isId(value: unknown): boolean {
  return typeof value === "string" && value.length > 0 && value.length <= MAX_TASKS_VIEW_ID_LENGTH;
}

function isName(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}
