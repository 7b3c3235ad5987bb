import type { SearchViewDefinition } from "../../../records/search/search-config";
import type { ViewRow } from "../../contract/columns";
import { groupKeyOf } from "../board/groups";

/** The date that an item shows: when the note was made, where that is what the list is about, else its last change. */
export function rowDate(
  row: ViewRow,
  definition: Pick<SearchViewDefinition, "group" | "options" | "sort">,
): string | null {
  const groupBy = groupKeyOf(definition as SearchViewDefinition);
  const isByCreated = groupBy === "created" || (groupBy !== "updated" && definition.sort[0]?.key === "created");
  return (isByCreated ? row.created : row.updated) || null;
}
