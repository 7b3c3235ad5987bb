import { dayKeyOfValue, dayNumberOf } from "../../../shared/day-keys";
import { asPlainObject } from "../../../shared/json/values";
import { shiftStored } from "../../calendar/views/zone-times";
import { OTHERS_STAY } from "../../editor/pane/note-property-write";
import { referenceValue } from "../../editor/properties/reference-candidates";
import { showToast } from "../../kit/toast";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { propertyKindOf } from "../../note/properties/kinds";
import { valueNamed } from "../../note/properties/plain-data";
import { titleOfMissing, writtenReferences } from "../../note/properties/references";
import { currentPropertyDefinitions, referenceTo } from "../../note/properties/services";
import { displayText } from "../../search/formulas/values";
import { valueKindOf } from "../../search/value-kinds";
import { moveRowsInto, rowsOf } from "../bulk/file-actions";
import { type RowEdit, writeRowEdits } from "../bulk/property-update";
import { EMPTY_GROUP_KEY, TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { groupValueOf, propertyNameOf } from "../group-values";

/** Whether a note can be put into a group: its value is one that people give, and the group names just one. */
export function canCreateInGroup(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (groupBy === "created" || groupBy === "updated" || groupBy.startsWith("derived:")) return false;
  if (isDerivedPropertyDefinition(valueNamed(currentPropertyDefinitions(), propertyNameOf(groupBy)))) return false;
  const { dateBuckets } = asPlainObject(view.active.group);
  if (typeof dateBuckets === "string" && dateBuckets !== "") return false;
  return groupBy !== "due" || /^(?:Today$|No date$|week:|next:)/.test(groupKey);
}

/** Whether notes can be moved into a group from others. A note's type changes more than a value. */
export function canMoveToGroup(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (groupBy === "type" || (groupBy === "folder" && !view.can.move)) return false;
  return !isUntagged(groupBy, groupKey) && !isLost(groupBy, groupKey) && canCreateInGroup(view, groupBy, groupKey);
}

/** The group is of notes that name a file which is no more. */
function isLost(groupBy: string, groupKey: string): boolean {
  const definition = valueNamed(currentPropertyDefinitions(), propertyNameOf(groupBy));
  return (
    groupKey !== EMPTY_GROUP_KEY && propertyKindOf(definition).refersTo === "note" && referenceTo(groupKey) === null
  );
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
  from?: string,
): Promise<boolean> {
  if (!view.can.editValues || !groupBy || ids.length === 0 || !acceptsRows(view, groupBy, groupKey)) return false;
  if (groupBy === "folder") {
    const rows = rowsOf(view, ids).filter((row) => !view.isRowReadOnly(row));
    return rows.length > 0 && moveRowsInto(view, rows, groupKey === EMPTY_GROUP_KEY ? "" : groupKey);
  }
  const edits = patchRows(view, ids, groupBy, groupKey, from);
  if (edits.length === 0) return false;
  view.updateRows();
  await writeRows(view, edits, groupBy);
  return true;
}

/** Says why rows can't go there, if they can't. */
export function acceptsRows(view: SearchView, groupBy: string, groupKey: string): boolean {
  if (canMoveToGroup(view, groupBy, groupKey)) return true;
  const name = isLost(groupBy, groupKey) ? titleOfMissing(groupKey) : groupKey;
  view.showToast(
    isUntagged(groupBy, groupKey) ? "Cannot move to Untagged via drag." : `Cannot assign tasks to ${name} by drag.`,
    TOAST_FAILURE_MS,
  );
  return false;
}

/** Writes what `patchRows` shows. What a drag does to one note or to several can be taken back. */
export async function writeRows(view: SearchView, edits: readonly RowEdit[], groupBy: string): Promise<void> {
  if (edits.length > 1) await writeRowEdits(view, edits, [groupBy]);
  else for (const edit of edits) await writeRow(view, edit);
}

/** Why a note could not be written is told as for any of its cells. */
async function writeRow(view: SearchView, { id, values }: RowEdit): Promise<void> {
  const { editing } = view.parts;
  const title = view.rowOf(id)?.title;
  for (const { key, value, before } of values) {
    const undoes = { written: value, onKeep: () => void showToast({ message: OTHERS_STAY }) };
    await editing.commitCellValue(id, key, value, {
      before,
      onReplace: (old) =>
        void showToast({
          message: title ? `Moved “${title}”` : "Moved 1 file",
          action: { label: "Undo", onClick: () => void editing.commitCellValue(id, key, old, { undoes }) },
        }),
    });
  }
}

/** Shows the group's value in the rows at once, in place of the one that they leave. The answers are to be written. */
export function patchRows(
  view: SearchView,
  ids: readonly string[],
  groupBy: string,
  groupKey: string,
  from?: string,
): RowEdit[] {
  const { editing } = view.parts;
  const value = shownGroupValue(view, groupBy, groupKey);
  if (!editing || value === undefined) return [];
  return ids.flatMap((id) => {
    const row = view.rowOf(id);
    if (!row || view.isRowReadOnly(row)) return [];
    const hasTag = groupBy === "tags" && row.tags.some((tag) => String(tag) === groupKey);
    if (hasTag) return [];
    const held = view.parts.columns.rawValue(row, groupBy);
    const next =
      groupBy === "tags"
        ? [...row.tags, groupKey]
        : (movedAmongOthers(view, row, held, { groupBy, groupKey, value, from }) ??
          onAnotherDay(held, value, view.dateContext.timeZone));
    const before = Array.isArray(held) ? [...held] : undefined;
    editing.patchLocalRow(id, groupBy, next);
    return [{ id, values: [{ key: groupBy, value: next, before }] }];
  });
}

interface GroupMove {
  readonly groupBy: string;
  readonly groupKey: string;
  readonly value: unknown;
  readonly from: string | undefined;
}

/** Of several values only that of the group that the row leaves goes. Null for a property that has one at a time. */
function movedAmongOthers(
  { data }: SearchView,
  row: ViewRow,
  held: unknown,
  { groupBy, groupKey, value, from }: GroupMove,
): unknown {
  const definition = valueNamed(currentPropertyDefinitions(), propertyNameOf(groupBy));
  const { parts } = valueKindOf(definition);
  if (!parts) return null;
  const isReference = propertyKindOf(definition).refersTo === "note";
  const references = isReference ? writtenReferences(held) : [];
  const come = isReference && value !== "" ? referenceValue(data, { id: groupKey }, references) : value;
  const items: readonly unknown[] = isReference ? references : [held].flat();
  if (!Array.isArray(held) && items.length < 2) return come;
  const keyOf = (item: unknown) => parts(item, row.id)[0]?.key;
  const at = items.findIndex((item) => keyOf(item) === from);
  const rest = items.filter((item) => keyOf(item) !== from);
  const isThere = come === "" || rest.some((item) => keyOf(item) === groupKey);
  // The notes of the group may hold its one value as a list, too.
  return isThere ? rest : rest.toSpliced(at < 0 ? rest.length : at, 0, ...[come].flat());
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
