import { listPropertyOptionValues } from "../note/properties/list-options";
import { valueNamed } from "../note/properties/plain-data";
import { currentPropertyDefinitions } from "../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS } from "../note/types/builtins";
import type { SearchDateContext } from "../records/search/date-groups";
import type { SearchViewDefinition } from "../records/search/search-config";
import { groupRows } from "../search/filters/groups";
import { createDerivedValueAccessor } from "../search/relations/columns";
import { fileKeyOf } from "../vault/index/path-rules";
import { groupKeyOf, presentView } from "./columns/presentation";
import { EMPTY_GROUP_KEY } from "./constants";
import type { ViewGroup, ViewRow } from "./contract/columns";
import type { ManualRanksStore } from "./contract/options";
import { manualOrderKey, propertyNameOf } from "./group-values";

/** The rows whose ids are listed, in that order, and then all others as they were. */
export function applyManualOrder(rows: readonly ViewRow[], order: unknown): readonly ViewRow[] {
  if (!Array.isArray(order) || order.length === 0) return rows;
  const find = rowFinder(rows);
  const first = new Set(order.flatMap((id) => find(id) ?? []));
  return [...first, ...rows.filter((row) => !first.has(row))];
}

/** Finds rows by the keys that an order has kept. Files may have got an id since. */
export function rowFinder(rows: readonly ViewRow[]): (key: unknown) => ViewRow | undefined {
  const byKey = new Map<unknown, ViewRow>(rows.map((row) => [fileKeyOf(row.path), row]));
  for (const row of rows) byKey.set(row.id, row);
  return (key) => byKey.get(key);
}

/** The rows in the order that a host keeps for its files. Those without a place there come last, as they were. */
export function applyManualRanks(rows: readonly ViewRow[], { rankOf }: Pick<ManualRanksStore, "rankOf">) {
  const ranked = rows.map((row) => ({ row, rank: rankOf(row) }));
  const compare = (a: string | null, b: string | null) =>
    a === b ? 0 : a === null ? 1 : b === null ? -1 : a < b ? -1 : 1;
  return ranked.sort((a, b) => compare(a.rank, b.rank)).map(({ row }) => row);
}

/** The rows in the order made by hand, unless the view is sorted. A list's host may keep that order itself. */
export function orderRows(
  definition: SearchViewDefinition,
  rows: readonly ViewRow[],
  groupKey: string | null,
  ranks?: ManualRanksStore,
): readonly ViewRow[] {
  if (definition.sort.length > 0) return rows;
  if (ranks && definition.type === "list") return applyManualRanks(rows, ranks);
  return applyManualOrder(rows, definition.manualOrder?.[manualOrderKey(groupKeyOf(definition), groupKey)]);
}

/** The groups of a view in the order in which all layouts show them, each with its rows in order. */
export function groupViewRows(
  definition: SearchViewDefinition,
  rows: readonly ViewRow[],
  dateContext: SearchDateContext,
  ranks?: ManualRanksStore,
): readonly ViewGroup[] {
  const key = groupKeyOf(definition);
  if (key === null) return [];
  const { groupBy, derived } = presentView(definition);
  const { dateBuckets, dayGroupMode } = definition.group ?? {};
  const groups: readonly ViewGroup[] = groupRows(rows, groupBy ?? key, dateContext, {
    ...(typeof dateBuckets === "string" && { dateBuckets }),
    derived: createDerivedValueAccessor(derived),
  });
  const isUpcoming = key === "due" && !dateBuckets;
  const shown = isUpcoming ? arrangeDays(groups, dayGroupMode) : withChoices(definition, key, groups);
  return shown.map((group) => ({ ...group, rows: orderRows(definition, group.rows, group.key, ranks) }));
}

/** The days of this week and the next each have a group, or only those that hold something, or none. */
function arrangeDays(groups: readonly ViewGroup[], mode: unknown): readonly ViewGroup[] {
  if (mode === "hideEmpty") return groups.filter(({ dateStr, rows }) => dateStr === undefined || rows.length > 0);
  if (mode !== "hideAll") return groups;
  const joined: ViewGroup[] = [];
  for (const group of groups) {
    const week = /^(week|next):/.exec(group.key)?.[1];
    const key = week === "week" ? "this-week" : "next-week";
    const last = joined.at(-1);
    if (!week) joined.push(group);
    else if (last?.key === key) joined[joined.length - 1] = { ...last, rows: [...last.rows, ...group.rows] };
    else joined.push({ key, label: week === "week" ? "This week" : "Next 7 days", rows: group.rows });
  }
  return joined;
}

/** Boards have a column for each choice, so that cards can be dragged there. Elsewhere empty groups only take place. */
function withChoices(
  { type }: SearchViewDefinition,
  groupBy: string,
  groups: readonly ViewGroup[],
): readonly ViewGroup[] {
  const filled = groups.filter(({ rows }) => rows.length > 0);
  if (type !== "board") return filled;
  const name = propertyNameOf(groupBy);
  const field = BUILTIN_PROPERTY_FIELDS[name];
  const options = field?.options ?? listPropertyOptionValues(valueNamed(currentPropertyDefinitions(), name));
  const choices = options.filter((choice) => choice !== "");
  const known = new Map(filled.map((group) => [group.key, group]));
  const columns = choices.map(
    (choice): ViewGroup =>
      known.get(choice) ?? { key: choice, label: field?.optionLabels?.[choice] ?? choice, rows: [] },
  );
  const listed = new Set(choices);
  const others = filled.filter(({ key }) => !listed.has(key) && key !== EMPTY_GROUP_KEY);
  return [...columns, ...others, ...filled.filter(({ key }) => key === EMPTY_GROUP_KEY)];
}
