import { calendarDayNumber, dayKeyOf } from "../../records/day-keys";
import type { SearchViewDefinition } from "../../records/search-config";
import type { ViewRow } from "../../view/contract/columns";
import { groupKeyOf } from "../board/groups";

/** The date that an item shows: when the note was made, where that is what the list is about, else its last change. */
export function rowDate(
  row: ViewRow,
  definition: Pick<SearchViewDefinition, "group" | "options" | "sort">,
): string | null {
  const groupBy = groupKeyOf(definition as SearchViewDefinition);
  const isByCreated = groupBy === "created" || (groupBy !== "updated" && definition.sort[0]?.key === "created");
  if (isByCreated) return row.created || null;
  if (row.updated) return row.updated;
  const { fileModified } = row;
  const isTime = typeof fileModified === "number" && Number.isFinite(fileModified) && fileModified > 0;
  return isTime ? dayKeyOf(calendarDayNumber(new Date(fileModified))) : null;
}
