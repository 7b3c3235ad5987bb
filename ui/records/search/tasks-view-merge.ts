import { canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import {
  cloneJson,
  compareText,
  hasOwn,
  isPlainObject,
  jsonEqual,
  type PlainObject,
} from "../../../shared/json/values";
import { DEFAULT_TASKS_QUERY, MAX_TASKS_VIEW_ID_LENGTH, TASKS_VIEW_VERSION } from "./constants";
import { identityMapOf, mergeIdentityOrder } from "./identity-order";
import { type TasksViewConfig, validateTasksViewConfig } from "./tasks-view";

/** An absent value means that the member or element goes. */
export type TasksValueMerge = { readonly kind: "clean"; readonly value: unknown } | { readonly kind: "conflict" };

const CONFLICT: TasksValueMerge = { kind: "conflict" };

/** Half of one sort order and half of another make none that anyone chose. */
const WHOLE_FIELDS: ReadonlySet<string> = new Set(["criteria", "filters", "sort", "group"]);

/**
 * Merges two versions of the Tasks page's definition. Where both sides changed one view or saved filter, both
 * versions stay. Throws when a version is invalid or the page's own settings contradict each other.
 */
export function mergeTasksViewConfig(
  base: TasksViewConfig | null | undefined,
  ours: TasksViewConfig,
  theirs: TasksViewConfig,
): TasksViewConfig {
  for (const version of [ours, theirs, ...(base ? [base] : [])]) validateTasksViewConfig(version);
  const rootOf = (config: TasksViewConfig) => ({ ...config, views: [], filterPresets: [] });
  const baseRoot = base
    ? rootOf(base)
    : { version: TASKS_VIEW_VERSION, query: DEFAULT_TASKS_QUERY, views: [], filterPresets: [] };
  const root = mergeTasksViewValue(baseRoot, rootOf(ours), rootOf(theirs));
  if (root.kind === "conflict") throw new Error("Tasks: incompatible root settings require review");
  const merged = {
    ...(root.value as PlainObject),
    views: mergeTasksViewEntries(base?.views ?? [], ours.views, theirs.views, false),
    filterPresets: mergeTasksViewEntries(base?.filterPresets ?? [], ours.filterPresets, theirs.filterPresets, true),
  };
  validateTasksViewConfig(merged);
  return merged;
}

/** Merges two versions of one value. `field` names the member that holds it. */
export function mergeTasksViewValue(base: unknown, ours: unknown, theirs: unknown, field?: string): TasksValueMerge {
  if (jsonEqual(ours, theirs)) return clean(ours);
  if (jsonEqual(base, ours)) return clean(theirs);
  if (jsonEqual(base, theirs)) return clean(ours);
  if (field !== undefined && WHOLE_FIELDS.has(field)) return CONFLICT;
  if (Array.isArray(base) && Array.isArray(ours) && Array.isArray(theirs)) return mergeLists(base, ours, theirs);
  if (!isPlainObject(base) || !isPlainObject(ours) || !isPlainObject(theirs)) return CONFLICT;
  const merged: [string, unknown][] = [];
  for (const name of unionOf(Object.keys(base), Object.keys(ours), Object.keys(theirs))) {
    const [from, left, right] = [base, ours, theirs].map((side) => (hasOwn(side, name) ? side[name] : undefined));
    const member = mergeTasksViewValue(from, left, right, name);
    if (member.kind === "conflict") return CONFLICT;
    if (member.value !== undefined) merged.push([name, member.value]);
  }
  return { kind: "clean", value: Object.fromEntries(merged) };
}

function mergeLists(base: readonly unknown[], ours: readonly unknown[], theirs: readonly unknown[]): TasksValueMerge {
  const maps = [base, ours, theirs].map(identityMapOf);
  if (maps.includes(null)) return CONFLICT;
  const [before, left, right] = maps as [Map<string, unknown>, Map<string, unknown>, Map<string, unknown>];
  const kept = new Map<string, unknown>();
  for (const key of unionOf(before.keys(), left.keys(), right.keys())) {
    const element = mergeTasksViewValue(before.get(key), left.get(key), right.get(key));
    if (element.kind === "conflict") return CONFLICT;
    if (element.value !== undefined) kept.set(key, element.value);
  }
  const order = mergeIdentityOrder([...before.keys()], [...left.keys()], [...right.keys()], new Set(kept.keys()));
  return { kind: "clean", value: order.map((key) => kept.get(key)) };
}

interface Entry {
  readonly id: string;
  readonly name: string;
}

/**
 * Merges two versions of the views or of the saved filters. An entry that both sides changed stays in both
 * versions, one of them under a new id. With `criteriaAtomic` a filter's two halves merge only together.
 */
export function mergeTasksViewEntries<T extends Entry>(
  base: readonly T[],
  ours: readonly T[],
  theirs: readonly T[],
  criteriaAtomic: boolean,
): T[] {
  const [before, left, right] = [base, ours, theirs].map((list) => new Map(list.map((entry) => [entry.id, entry]))) as [
    Map<string, T>,
    Map<string, T>,
    Map<string, T>,
  ];
  const kept = new Map<string, T>();
  for (const id of unionOf(before.keys(), left.keys(), right.keys())) {
    const versions = [before.get(id), left.get(id), right.get(id)] as const;
    const criteria = criteriaAtomic ? mergeTasksViewValue(...mapThree(versions, criteriaOf), "criteria") : null;
    const entry = criteria?.kind === "conflict" ? criteria : mergeTasksViewValue(...versions);
    if (entry.kind === "clean") {
      if (entry.value !== undefined) kept.set(id, entry.value as T);
      continue;
    }
    const rivals = versions
      .slice(1)
      .filter((version) => version !== undefined)
      .sort((a, b) => compareText(canonicalJson(a), canonicalJson(b)));
    if (rivals.length === 2) kept.set(id, cloneJson(rivals.shift()!));
    for (const rival of rivals) {
      const newId = alternativeId(rival);
      // Where a list already has it, an earlier merge of the same two versions put it there.
      if (left.has(newId) || right.has(newId)) continue;
      kept.set(newId, { ...cloneJson(rival), id: newId, name: `${rival.name} (alternative)` });
    }
  }
  const order = mergeIdentityOrder([...before.keys()], [...left.keys()], [...right.keys()], new Set(kept.keys()));
  return order.map((id) => kept.get(id)!);
}

/** The same on every device, since it comes from the version alone. */
function alternativeId(version: Entry): string {
  const suffix = `-alt-${sha256Hex(canonicalJson(version)).slice(0, 16)}`;
  return `${version.id.slice(0, MAX_TASKS_VIEW_ID_LENGTH - suffix.length)}${suffix}`;
}

function criteriaOf(entry: Entry | undefined): unknown {
  const { query, filters } = (entry ?? {}) as PlainObject;
  return entry && { query, filters };
}

function mapThree<T, R>([a, b, c]: readonly [T, T, T], map: (value: T) => R): [R, R, R] {
  return [map(a), map(b), map(c)];
}

function unionOf(...lists: readonly Iterable<string>[]): string[] {
  return [...new Set(lists.flatMap((list) => [...list]))].sort(compareText);
}

function clean(value: unknown): TasksValueMerge {
  return { kind: "clean", value: cloneJson(value) };
}
