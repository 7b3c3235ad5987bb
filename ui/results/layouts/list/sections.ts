/*
 * Splits rows into the sections that a list draws. `listSections` takes out the rows kept at the
 * top, if the view asks for it, and hands the others to `plainSections`, which groups them or
 * leaves them as one section without key and label.
 */
import type { SearchViewDefinition } from "../../../records/search/search-config";
import type { ViewRow } from "../../contract/columns";
import type { ListLayoutContext } from "../../contract/layouts";
import { groupKeyOf } from "../board/groups";
import { AT_TOP_KEY, REST_KEY } from "../constants";

export interface ListSection {
  /** Absent for the one section of a list without groups. */
  readonly key?: string;
  /** Without it, the section has no header. */
  readonly label?: string;
  readonly rows: readonly ViewRow[];
}

/** The sections of a list: what is kept at the top, then the view's groups. */
export function listSections(
  rows: readonly ViewRow[],
  definition: SearchViewDefinition,
  context: Pick<ListLayoutContext, "groupRows" | "isAtTop">,
): ListSection[] {
  const { isAtTop } = context;
  const keepsAtTop = definition.options?.["keepAtTop"] === true && isAtTop !== undefined;
  const top = keepsAtTop ? rows.filter(isAtTop) : [];
  if (top.length === 0) return plainSections(rows, definition, context);
  // A row kept at the top is taken out of the others, so it does not show again in its group.
  const kept = new Set(top.map(({ id }) => id));
  const others = plainSections(
    rows.filter(({ id }) => !kept.has(id)),
    definition,
    context,
  ).filter((section) => section.rows.length > 0);
  return [
    { key: AT_TOP_KEY, label: "At top", rows: top },
    ...others.map((section) =>
      section.label === undefined ? { ...section, key: REST_KEY, label: "Others" } : section,
    ),
  ];
}

function plainSections(
  rows: readonly ViewRow[],
  definition: SearchViewDefinition,
  context: Pick<ListLayoutContext, "groupRows">,
): ListSection[] {
  if (!groupKeyOf(definition)) return [{ rows }];
  // `groupRows` belongs to the host, so members that were not among the rows passed in are
  // dropped, and then groups left empty.
  const wanted = new Set(rows.map(({ id }) => id));
  return context
    .groupRows(rows)
    .map(({ key, label, rows: members }) => ({
      key,
      label: label || key || "Group",
      rows: members.filter(({ id }) => wanted.has(id)),
    }))
    .filter((group) => group.rows.length > 0);
}
