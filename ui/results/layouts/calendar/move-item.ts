import { messageOf } from "../../../../shared/error-message";
import { type CalendarRow, moveCalendarRowToDate } from "../../../calendar/views/calendar-rows";
import { OTHERS_STAY, valueTakenBack } from "../../../editor/pane/note-property-write";
import { showToast } from "../../../kit/toast";
import { valueNamed } from "../../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { CalendarOptions } from "../../../records/search/view-options";
import type { SearchView } from "../../contract/view";
import { propertyNameOf } from "../../group-values";

const SOURCE = "search-node-calendar";

/** Whether the days of a row may be changed here. */
export function canMoveItem(view: SearchView, item: CalendarRow, { startField, endField }: CalendarOptions): boolean {
  const row = view.rowOf(item.noteId);
  if (!row || !startField || !view.can.editValues) return false;
  const isWritable = (key: string) => view.parts.editing.isCellEditable(row, view.parts.columns.resolve(key));
  return isWritable(startField) && (!endField || item.end === "" || isWritable(endField));
}

/** Moves an entry by as many days as lie between the day it was taken from and the target. */
export async function moveItem(
  view: SearchView,
  item: CalendarRow,
  targetDate: string,
  sourceDate: string,
  options: CalendarOptions,
): Promise<void> {
  const { startField, endField } = options;
  if (sourceDate === targetDate || !startField || !canMoveItem(view, item, options)) return;
  const { timeZone } = view.dateContext;
  const moveTo = (end: string) => moveCalendarRowToDate({ ...item, end }, targetDate, { timeZone, sourceDate });
  const moved = moveTo(item.end);
  const row = view.rowOf(item.noteId);
  if (!moved || !row) return;
  const changes = [[startField, moved.start] as const];
  if (endField && item.end !== "" && moved.end !== "") changes.push([endField, moved.end]);
  for (const [key, value] of changes) view.parts.editing.patchLocalRow(row.id, key, value);
  view.updateRows();
  try {
    const fields = Object.fromEntries(changes.map(([key, value]) => [propertyNameOf(key), value]));
    // An event has an end also where the calendar shows none, and would last for days without it, or end too early.
    const withOwnEnd = ({ end }: NoteFrontmatter) => {
      const own = !endField && startField === "start" && typeof end === "string" ? moveTo(end.trim())?.end : "";
      return own ? { ...fields, end: own } : fields;
    };
    let written: NoteFrontmatter = {};
    const move = (held: NoteFrontmatter) => {
      written = withOwnEnd(held);
      return written;
    };
    const old = await view.data.setValues(row.id, move, { source: SOURCE, origin: view.originToken });
    showToast({
      message: `Moved “${row.title}”`,
      action: { label: "Undo", onClick: () => void takeBack(view, row.id, old, written) },
    });
  } catch (error) {
    showToast({ message: `Move failed: ${messageOf(error)}` });
  }
  for (const [key] of changes) view.parts.editing.forgetLocalValue(row.id, key);
  view.refresh();
}

/** Puts an entry back where it was, unless somebody has given it another time since: its start and end go together. */
async function takeBack(view: SearchView, id: string, old: NoteFrontmatter, written: NoteFrontmatter): Promise<void> {
  let isKept = false;
  const revise = (held: NoteFrontmatter) => {
    const back = Object.keys(written).map(
      (name) => [name, valueTakenBack(valueNamed(held, name), written[name], valueNamed(old, name))] as const,
    );
    isKept = back.some(([name, value]) => value !== valueNamed(old, name));
    return isKept ? {} : Object.fromEntries(back);
  };
  try {
    await view.data.setValues(id, revise, { source: SOURCE, origin: view.originToken });
    if (isKept) showToast({ message: OTHERS_STAY });
  } catch (error) {
    showToast({ message: `Undo failed: ${messageOf(error)}` });
  }
  view.refresh();
}
