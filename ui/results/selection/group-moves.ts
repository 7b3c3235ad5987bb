import { dayKeyOfValue, dayNumberOf } from "../../../shared/day-keys";
import { asPlainObject } from "../../../shared/json/values";
import { shiftStored } from "../../calendar/views/zone-times";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { ownValue } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { displayText } from "../../search/formulas/values";
import { moveRowsInto, rowsOf } from "../bulk/file-actions";
import { EMPTY_GROUP_KEY, TOAST_FAILURE_MS } from "../constants";
import type { SearchView } from "../contract/view";
import { groupValueOf, propertyNameOf } from "../group-values";

/** Whether a note can be put into a group: its value is one that people give, and the group names just one. */
export function canCreateInGroup(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (groupBy === "created" || groupBy === "updated" || groupBy.startsWith("derived:")) return false;
  if (isDerivedPropertyDefinition(ownValue(currentPropertyDefinitions(), propertyNameOf(groupBy)))) return false;
  const { dateBuckets } = asPlainObject(view.active.group);
  if (typeof dateBuckets === "string" && dateBuckets !== "") return false;
  return groupBy !== "due" || /^(?:Today$|No date$|week:|next:)/.test(groupKey);
}

/** Whether notes can be moved into a group from others. A note's type changes more than a value. */
export function canMoveToGroup(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (groupBy === "type" || (groupBy === "folder" && !view.can.move)) return false;
  return !isUntagged(groupBy, groupKey) && canCreateInGroup(view, groupBy, groupKey);
}

/** Dragging a note there would have to take all its tags away. */
function isUntagged(groupBy: string, groupKey: string): boolean {
  return groupBy === "tags" && groupKey === EMPTY_GROUP_KEY;
}

/** Gives notes the value of a group, or moves their files where groups are folders. True when any was written; a refusal is told in the view. */
export async function moveRowsToGroup(
  view: SearchView,
  ids: readonly string[],
  groupBy: string,
  groupKey: string,
): Promise<boolean> {
  if (!view.can.editValues || !groupBy || ids.length === 0 || !acceptsRows(view, groupBy, groupKey)) return false;
  if (groupBy === "folder") {
    const rows = rowsOf(view, ids).filter((row) => !view.isRowReadOnly(row));
    return rows.length > 0 && moveRowsInto(view, rows, groupKey === EMPTY_GROUP_KEY ? "" : groupKey);
  }
  const writes = patchRows(view, ids, groupBy, groupKey);
  if (writes.length === 0) return false;
  view.updateRows();
  await Promise.all(writes.map((write) => write()));
  return true;
}

/** Says why rows can't go there, if they can't. */
export function acceptsRows(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (canMoveToGroup(view, groupBy, groupKey)) return true;
  view.showToast(
    isUntagged(groupBy, groupKey) ? "Cannot move to Untagged via drag." : `Cannot assign tasks to ${groupKey} by drag.`,
    TOAST_FAILURE_MS,
  );
  return false;
}

/** Shows the group's value in the rows at once. The answers write it. */
export function patchRows(
  view: SearchView,
  ids: readonly string[],
  groupBy: string,
  groupKey: string,
): (() => Promise<void>)[] {
  const { editing } = view.parts;
  const value = shownGroupValue(view, groupBy, groupKey);
  if (!editing || value === undefined) return [];
  return ids.flatMap((id) => {
    const row = view.rowOf(id);
    if (!row || view.isRowReadOnly(row)) return [];
    const hasTag = groupBy === "tags" && row.tags.some((tag) => String(tag) === groupKey);
    if (hasTag) return [];
    const before = groupBy === "tags" ? [...row.tags] : undefined;
    const held = view.parts.columns.rawValue(row, groupBy);
    const next = before ? [...before, groupKey] : onAnotherDay(held, value, view.dateContext.timeZone);
    editing.patchLocalRow(id, groupBy, next);
    return [() => editing.commitCellValue(id, groupBy, next, { before })];
  });
}

/** A group goes by a text. Only its notes tell whether “A, B” are two values, and “3” is a number. */
function shownGroupValue(view: SearchView, groupBy: string, groupKey: string): unknown {
  const value = groupValueOf(groupBy, groupKey, view.dateContext);
  if (typeof value !== "string" || value === "") return value;
  const [member] = view.groups().find(({ key }) => key === groupKey)?.rows ?? [];
  const held = member && view.parts.columns.rawValue(member, groupBy);
  return typeof held !== "string" && displayText(held) === groupKey ? held : value;
}

/** The value of a group, where that is a day with the time that the note's own date has. */
function onAnotherDay(held: unknown, value: unknown, timeZone: string): unknown {
  const from = dayNumberOf(dayKeyOfValue(held, timeZone) ?? "");
  const to = typeof value === "string" ? dayNumberOf(value) : null;
  if (typeof held !== "string" || from === null || to === null) return value;
  return shiftStored(held.trim(), to - from, timeZone) ?? value;
}
