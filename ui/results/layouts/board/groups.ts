import type { SearchViewDefinition } from "../../../records/search/search-config";
import type { ViewGroup, ViewRow } from "../../contract/columns";
import type { CardLayoutContext } from "../../contract/layouts";

/** What groups the rows of a view. Boards of old keep it among their options. */
export function groupKeyOf({ group, options }: SearchViewDefinition): string | null {
  const key = group?.["key"] || options?.["groupBy"];
  return typeof key === "string" && key !== "" ? key : null;
}

export interface BoardGroups {
  readonly groupBy: string | null;
  readonly visible: readonly ViewGroup[];
  readonly hidden: readonly ViewGroup[];
}

/** The columns of a board, and those that people have hidden, in the order of the groups. */
export function boardGroups(
  rows: readonly ViewRow[],
  definition: SearchViewDefinition,
  context: Pick<CardLayoutContext, "groupRows" | "hiddenGroupKeys">,
): BoardGroups {
  const groupBy = groupKeyOf(definition);
  if (!groupBy) return { groupBy, visible: [{ key: "", label: "", rows }], hidden: [] };
  const groups = context.groupRows(rows);
  const isHidden = ({ key }: ViewGroup) => context.hiddenGroupKeys.has(key);
  return { groupBy, visible: groups.filter((group) => !isHidden(group)), hidden: groups.filter(isHidden) };
}

/** Whether cards can be dragged to any group: not by a note's type or creation, nor where all is read-only. */
export function canDragCards(
  groupBy: string | null,
  groups: readonly ViewGroup[],
  context: Pick<CardLayoutContext, "canMoveToGroup" | "readOnly" | "selectionMode">,
): groupBy is string {
  if (!groupBy || context.readOnly || context.selectionMode) return false;
  return groups.some(({ key }) => context.canMoveToGroup(groupBy, key));
}
