/*
 * Turns habit models and the stored view settings into what the page lists. Filtering, sorting,
 * grouping and manual order are separate functions without state that leave the lists they are
 * given unchanged. Fields are named by keys that readHabitField resolves, and isMissing settles
 * for sorting, grouping and the group options alike what counts as no value. In the other
 * direction, valueOfGroup and headerKeyOf turn a group and a field back into a value and a header
 * key that can be written.
 */
import { asPlainObject, isPlainObject } from "../../shared/json/values";
import type { PropertyDefinition, PropertyDefinitions } from "../../ui/note/properties/definition";
import { defaultPropertyValue } from "../../ui/note/properties/field-specs";
import { asDefined, propertyKindOf } from "../../ui/note/properties/kinds";
import { listOptionsOf } from "../../ui/note/properties/list-options";
import { ownValue } from "../../ui/note/properties/plain-data";
import type { HabitViewModel } from "../../ui/routines/habits/view-model";
import { foldText } from "../../ui/search/fold-text";
import { displayText } from "../../ui/search/formulas/values";
import { compareDerivedValues } from "../../ui/search/relations/columns";
import { valueFromText, valueKindOf } from "../../ui/search/value-kinds";

// Which habits are shown, in which groups and in which order.

export interface HabitSortLevel {
  /**
   * A key as readHabitField takes it, with "custom:" before the name of a property.
   */
  readonly key: string;
  /**
   * Turns only the order of habits that have a value.
   */
  readonly dir: "asc" | "desc";
}

export interface HabitViewConfig {
  /** Empty for the order that the person dragged them into. */
  readonly sort: readonly HabitSortLevel[];
  /**
   * `collapsed` holds the keys of closed groups, not their labels.
   */
  readonly group: { readonly key: string; readonly collapsed: readonly string[] } | null;
  /** The habits of each list, by its group's key. */
  readonly manualOrder: Readonly<Record<string, readonly string[]>>;
}

/**
 * One habit can stand in several groups, for example with two tags, so the groups' sizes may add
 * up to more than the number of habits.
 */
export interface HabitGroup {
  /** Null for the one list without grouping. */
  readonly key: string | null;
  readonly label: string;
  readonly models: readonly HabitViewModel[];
}

export interface HabitField {
  readonly key: string;
  readonly label: string;
}

/**
 * Keys of the groups for habits without a tag or a value. They share one space with real values,
 * so a tag with this very text would fall into the same group.
 */
export const UNTAGGED = "__untagged__";
export const EMPTY = "__empty__";
/**
 * Keeps properties apart from built-in fields of the same name: "custom:priority" reads the
 * property, "priority" the note's own field.
 */
const CUSTOM = "custom:";

/**
 * The order of the members counts: it is the order of the status groups and of sorting by status.
 */
export const LIFECYCLE_LABELS = { active: "Active", paused: "Paused", archived: "Archived" } as const;
/**
 * The position is the rank. A value that isn't listed ranks after "very-low".
 */
const PRIORITIES = ["critical", "high", "medium", "low", "very-low"];

const BUILTIN_FIELDS: readonly HabitField[] = [
  { key: "status", label: "Status" },
  { key: "tags", label: "Tags" },
  { key: "priority", label: "Priority" },
  { key: "title", label: "Title" },
  { key: "subdir", label: "Folder" },
  { key: "habitMode", label: "Target mode" },
  { key: "habitQuantity", label: "Target quantity" },
  { key: "habitUnit", label: "Target unit" },
];

/**
 * Takes whatever was stored and lets each part fall back by itself. A sort of [{ key: " title " },
 * { dir: "desc" }] becomes one level, "title" ascending, because the second has no key. Keys
 * aren't checked against the fields that exist.
 */
export function normalizeHabitViewConfig(stored: unknown): HabitViewConfig {
  const { sort, group, manualOrder } = asPlainObject(stored);
  // Drops members that aren't text but keeps the rest of the list.
  const texts = (list: unknown) => (Array.isArray(list) ? list.filter((item) => typeof item === "string") : []);
  const keyOf = (value: unknown) => {
    const { key } = asPlainObject(value);
    return typeof key === "string" && key.trim() !== "" ? key.trim() : null;
  };
  const groupKey = keyOf(group);
  return {
    sort: Array.isArray(sort)
      ? sort.flatMap((level) => {
          const key = keyOf(level);
          return key
            ? [{ key, dir: asPlainObject(level)["dir"] === "desc" ? ("desc" as const) : ("asc" as const) }]
            : [];
        })
      : [],
    group: groupKey ? { key: groupKey, collapsed: texts(asPlainObject(group)["collapsed"]) } : null,
    manualOrder: isPlainObject(manualOrder)
      ? Object.fromEntries(
          Object.entries(manualOrder).flatMap(([key, ids]) => (Array.isArray(ids) ? [[key, texts(ids)]] : [])),
        )
      : {},
  };
}

/** What a habit has in a field: one of the note's, or "custom:" and the name of a property. */
export function readHabitField(model: HabitViewModel, key: string): unknown {
  // The status comes from the model's lifecycle, not from the row. Mode, quantity and unit fall
  // back to the target, so a habit that doesn't spell them out still sorts and groups by what
  // applies to it.
  const { row, target } = model;
  if (key === "status") return model.lifecycle;
  if (key === "tags") return row.tags ?? [];
  if (key === "habitMode") return row.habitMode ?? target.mode;
  if (key === "habitQuantity") return row.habitQuantity ?? target.quantity;
  if (key === "habitUnit") return row.habitUnit ?? target.unit;
  if (key.startsWith(CUSTOM)) return ownValue(row.custom ?? {}, key.slice(CUSTOM.length));
  return ownValue(row as unknown as Record<string, unknown>, key);
}

/** Whether a property can be arranged by, and given to many habits: it holds one value that a person chose. */
export function isArrangeable(definition: PropertyDefinition | undefined): boolean {
  // Also called for names without a definition, so propertyKindOf decides about those too.
  const { isOffered, source, refersTo } = propertyKindOf(definition);
  return isOffered && source === "notes" && !refersTo;
}

/** Members of the header that habits keep for themselves. */
const HABIT_KEYS = new Set(["habitSchedule", "repeat", "timezone"]);

export function listHabitCustomFields(
  models: readonly HabitViewModel[],
  definitions: PropertyDefinitions,
): readonly HabitField[] {
  // Brings in properties that habits hold though nobody defined them. In the Set below, defined
  // names come first and doubles vanish.
  const found = models.flatMap(({ row }) => Object.keys(row.custom ?? {}));
  return [...new Set([...Object.keys(definitions), ...found])]
    .filter((name) => !HABIT_KEYS.has(name) && isArrangeable(ownValue(definitions, name)))
    .map((name) => ({ key: CUSTOM + name, label: ownValue(definitions, name)?.label || name }));
}

/**
 * Ignores case and accents and reads digits as numbers, so "Week 2" comes before "Week 10".
 */
const byLabel = new Intl.Collator("en", { sensitivity: "base", numeric: true });

/** All that habits can be sorted by. */
export function listHabitSortFields(
  models: readonly HabitViewModel[],
  definitions: PropertyDefinitions,
): readonly HabitField[] {
  return [...BUILTIN_FIELDS, ...listHabitCustomFields(models, definitions)];
}

/** What the habits can be grouped by: only fields that one of them has a value in. */
export function listHabitGroupOptions(
  models: readonly HabitViewModel[],
  definitions: PropertyDefinitions,
): readonly HabitField[] {
  // The title can be sorted by but is no way to group. `filter` makes a new array, so sorting it
  // in place below changes nothing else.
  const fields = listHabitSortFields(models, definitions).filter(
    ({ key }) => key !== "title" && models.some((model) => !isMissing(readHabitField(model, key))),
  );
  // "None" is put in front after sorting, so it stays first. Fields with equal labels are told
  // apart by key, which keeps their order steady.
  return [
    { key: "", label: "None" },
    ...fields.sort((a, b) => byLabel.compare(a.label, b.label) || (a.key < b.key ? -1 : 1)),
  ];
}

/**
 * Zero and false are values; only undefined, null, empty text and an empty list are missing.
 */
function isMissing(value: unknown): boolean {
  return value === undefined || value === null || value === "" || (Array.isArray(value) && value.length === 0);
}

/**
 * Expects two values that are there; sortHabitModels deals with missing ones before it calls this.
 */
export function compareHabitFieldValues(a: unknown, b: unknown, key: string, definitions: PropertyDefinitions): number {
  const inOrder = (order: readonly unknown[]) => {
    // Unlisted values get the length of the order: "high" against an unknown priority is 1 - 5, so
    // "high" comes first, and two unknown ones are equal.
    const [left, right] = [a, b].map((value) => (order.includes(value) ? order.indexOf(value) : order.length));
    return left! - right!;
  };
  if (key === "status") return inOrder(Object.keys(LIFECYCLE_LABELS));
  if (key === "priority") return inOrder(PRIORITIES);
  if (key === "habitQuantity") return Number(a) - Number(b);
  if (!key.startsWith(CUSTOM)) return byLabel.compare(String(a), String(b));
  const definition = ownValue(definitions, key.slice(CUSTOM.length));
  // The kind of the property supplies the sort key, so that its values needn't be compared as
  // plain text.
  const sortKey = valueKindOf(definition).order(definition);
  const keyOf = (value: unknown) => sortKey(value, displayText(value).toLowerCase());
  return compareDerivedValues(keyOf(a), keyOf(b));
}

/** Habits without a value come last, whichever way the others are sorted. */
export function sortHabitModels(
  models: readonly HabitViewModel[],
  levels: readonly HabitSortLevel[],
  definitions: PropertyDefinitions,
): readonly HabitViewModel[] {
  // Sorts a copy, since `sort` works in place. A later level is asked only when all levels before
  // it are equal.
  return [...models].sort((a, b) => {
    for (const { key, dir } of levels) {
      const [left, right] = [readHabitField(a, key), readHabitField(b, key)];
      const missing = Number(isMissing(left)) - Number(isMissing(right));
      // Returned before `dir` is looked at; otherwise a descending sort would bring habits without
      // a value to the top.
      if (missing !== 0) return missing;
      // Here either both values are missing or neither is. Two missing ones are equal, and the
      // next level decides.
      const order = isMissing(left) ? 0 : compareHabitFieldValues(left, right, key, definitions);
      if (order !== 0) return dir === "desc" ? -order : order;
    }
    // The id settles what is still equal, so the result doesn't depend on the order in which the
    // models came.
    return a.id < b.id ? -1 : 1;
  });
}

export function applyHabitManualOrder(
  models: readonly HabitViewModel[],
  ids: readonly string[] = [],
): readonly HabitViewModel[] {
  const byId = new Map(models.map((model) => [model.id, model]));
  // Unknown ids are passed over and repeated ones count once. Models a, b, c with the ids c, x, c
  // give c, a, b: those not named follow in the order they had.
  const named = [...new Set(ids)].flatMap((id) => byId.get(id) ?? []);
  const first = new Set(named);
  return [...named, ...models.filter((model) => !first.has(model))];
}

/** A list's order after a drag. Habits that a filter, a tab or a closed group hides keep their places. */
export function manualOrderAfterDrag(before: readonly string[], shown: readonly string[]): readonly string[] {
  // Each place of a shown habit takes the next one from `shown`. With h hidden, a, h, b, c before
  // and c, a, b shown give c, h, a, b. Shown habits that `before` doesn't know are added at the
  // end. `before` must not name a shown habit twice, or `next` could run out.
  const isShown = new Set(shown);
  const next = [...shown];
  const order = before.map((id) => (isShown.has(id) ? next.shift()! : id));
  return [...order, ...next];
}

export function groupHabitModels(
  models: readonly HabitViewModel[],
  key: string | null,
  definitions: PropertyDefinitions,
): readonly HabitGroup[] {
  if (!key) return [{ key: null, label: "", models }];
  const definition = key.startsWith(CUSTOM) ? ownValue(definitions, key.slice(CUSTOM.length)) : undefined;
  // Groups that exist even without habits, and that come first in this order. Sorting aside, a
  // value that no seed names gets its group when the first habit with it turns up, after the
  // seeded ones.
  const seeds: readonly (readonly [string, string])[] =
    key === "status"
      ? Object.entries(LIFECYCLE_LABELS)
      : key === "tags"
        ? [[UNTAGGED, "Untagged"]]
        : (valueKindOf(definition).choices?.(definition) ?? []);
  // Labels from the property's options go before those of the seeds.
  const labels = new Map(listOptionsOf(definition).map(({ value, label }) => [value, label || value]));
  const groups = new Map(
    seeds.map(([value, label]) => [value, { label: labels.get(value) ?? label, models: [] as HabitViewModel[] }]),
  );
  for (const model of models) {
    const held = asDefined(definition, readHabitField(model, key));
    // A box that nobody has ticked is off.
    const value = isMissing(held) ? defaultPropertyValue(definition?.type) : held;
    // A habit with a list goes into a group for each of its values. Setting a group again doesn't
    // move it, because a Map keeps the place of the first insertion.
    for (const groupKey of groupKeysOf(value, key)) {
      const group = groups.get(groupKey) ?? { label: groupKey === EMPTY ? "Empty" : groupKey, models: [] };
      group.models.push(model);
      groups.set(groupKey, group);
    }
  }
  return [...groups].map(([groupKey, group]) => ({ key: groupKey, ...group }));
}

/**
 * Keys are text, so the number 3 and the text "3" share a group. The Set keeps a habit with a
 * repeated value from standing twice in one group.
 */
function groupKeysOf(value: unknown, key: string): readonly string[] {
  if (isMissing(value)) return [key === "tags" ? UNTAGGED : EMPTY];
  return Array.isArray(value) ? [...new Set(value.map(String))] : [String(value)];
}

/**
 * "all" switches off `cadence`, `status` and `paused`, each by itself. What remains must all hold
 * together.
 */
export interface HabitFilter {
  readonly tab: "active" | "archived";
  readonly query: string;
  /**
   * Compared with the kind of the schedule; a habit without one counts as "unscheduled".
   */
  readonly cadence: string;
  readonly status: string;
  /**
   * "only" keeps paused habits, and a value other than "all" and "only" leaves them out.
   */
  readonly paused: string;
}

export function filterHabitModels(
  models: readonly HabitViewModel[],
  { tab, query, cadence, status, paused }: HabitFilter,
): readonly HabitViewModel[] {
  const text = foldText(query.trim());
  // Either sign is enough: today's cell or the lifecycle.
  const isPaused = (model: HabitViewModel) => model.todayCell.state === "paused" || model.lifecycle === "paused";
  return models.filter((model) => {
    const { schedule, todayCell } = model;
    // Most states are looked for in today's cell, where "due" also takes in "available". "missed"
    // and "unknown" match if one day in the whole history grid has that state, so more weeks can
    // bring up more habits.
    return (
      (model.lifecycle === "archived") === (tab === "archived") &&
      foldText(model.title).includes(text) &&
      (cadence === "all" || (schedule?.kind ?? "unscheduled") === cadence) &&
      (paused === "all" || isPaused(model) === (paused === "only")) &&
      (status === "all" ||
        (status === "paused"
          ? isPaused(model)
          : status === "due"
            ? todayCell.state === "due" || todayCell.state === "available"
            : status === "missed" || status === "unknown"
              ? model.historyGrid.some(({ state }) => state === status)
              : todayCell.state === status))
    );
  });
}

/** What a habit gets in a field when it is dragged into a group. */
export function valueOfGroup(
  field: string,
  groupKey: string,
  definitions: PropertyDefinitions,
): string | number | boolean {
  // Empty text is what isMissing takes for no value.
  if (groupKey === EMPTY) return "";
  // Group keys are text, and the quantity has no definition to convert by, so "3" becomes 3 here.
  if (field === "habitQuantity") return Number(groupKey);
  const definition = field.startsWith(CUSTOM) ? ownValue(definitions, field.slice(CUSTOM.length)) : undefined;
  return valueFromText(definition, groupKey) as string | number | boolean;
}

/** The key of a note's header that a field stands for. */
export function headerKeyOf(field: string): string {
  // "custom:mood" gives "mood", while "due" stays as it is.
  return field.startsWith(CUSTOM) ? field.slice(CUSTOM.length) : field;
}
