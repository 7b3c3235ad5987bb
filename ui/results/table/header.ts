/*
 * Builds the head row of the table: a corner above the row controls where there are any, a cell
 * for each shown column, and a last cell that holds the add button while the view is edited. A
 * press on a name opens the column's menu, or sorts at once where the view has no menus. The sort
 * arrow is read from the active view during building, so a changed order shows when the head is
 * built again.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { makeColumnMovable, startColumnResize } from "./column-gestures";
import { CONTROL_WIDTH, pinAt, type TableFrame } from "./table-frame";

/** The names of the columns. Each opens the column's menu, and is dragged to move or widen it. */
export function buildHeader(view: SearchView, table: TableFrame): HTMLTableSectionElement {
  const cells = table.shownColumns.map((column) => buildHeaderCell(view, table, column));
  const corner =
    table.showsControls &&
    buildElement(
      "th",
      { class: "quimbel-search-row-chrome-cell" },
      buildElement("span", { class: "visually-hidden", text: "Row" }),
    );
  // The corner stays put with the pinned columns, which start right after it.
  if (corner && table.shownColumns.some(({ pinned }) => pinned)) pinAt(corner, 0);
  return buildElement(
    "thead",
    null,
    buildElement(
      "tr",
      null,
      corner,
      cells,
      buildElement("th", { class: "quimbel-search-header-rest" }, view.isEditing && buildAddButton(view)),
    ),
  );
}

function buildHeaderCell(view: SearchView, table: TableFrame, column: TableColumn): HTMLTableCellElement {
  const { key, label, labelOverride, spokenLabel, align, pinned, pinnedLeft = 0 } = column;
  // A sort level may name the column by its key or by `custom:` and its data key; either one
  // brings the arrow and `aria-sort`.
  const sort = view.active.sort.find((level) => level.key === key || level.key === `custom:${column.dataKey}`);
  const name = labelOverride ?? label;
  const button = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-header-label",
      "aria-haspopup": view.parts.menus && "menu",
      "aria-label": labelOverride ?? spokenLabel,
      onClick: (event) => {
        if (view.parts.menus) view.parts.menus.openTableColumnMenu(event, column);
        else sortBy(view, column);
      },
    },
    buildElement("span", { text: name }),
    sort && createIcon(sort.dir === "desc" ? "arrow-down" : "arrow-up", 12),
  );
  const cell = buildElement(
    "th",
    {
      scope: "col",
      "data-col-key": key,
      "aria-sort": sort && (sort.dir === "desc" ? "descending" : "ascending"),
    },
    button,
  );
  if (align !== "left") cell.style.textAlign = align;
  // The offset leaves room for the control column, or starts at 0 without one.
  if (pinned) pinAt(cell, table.showsControls ? CONTROL_WIDTH : 0, pinnedLeft);
  // Outside editing a column can be neither widened nor moved.
  if (!view.isEditing) return cell;
  const handle = buildElement("span", {
    class: "quimbel-search-col-resize-handle",
    onPointerdown: (event) => startColumnResize(view, table, event, cell, column, handle),
    // Keeps a click on the handle from listeners further up.
    onClick: (event) => event.stopPropagation(),
  });
  cell.append(handle);
  makeColumnMovable(view, table, cell, handle, key);
  return cell;
}

/** Without a menu, a press turns the order round. */
function sortBy(view: SearchView, { key }: TableColumn): void {
  const [first] = view.active.sort;
  // Ascending by this column becomes descending; descending, another column first or no sort at
  // all gives ascending.
  const dir = first?.key === key && first.dir === "asc" ? "desc" : "asc";
  // The new list has one level, so further sort levels are dropped.
  view.editActiveView((definition) => ({ ...definition, sort: [{ key, dir }] }));
}

function buildAddButton(view: SearchView): HTMLElement | false {
  const { menus } = view.parts;
  return (
    menus !== undefined &&
    buildElement(
      "button",
      {
        type: "button",
        class: "quimbel-search-header-add",
        "aria-label": "Fields / columns",
        "data-tooltip": "Fields / columns",
        onClick: (event) => menus.openFieldsPicker(event),
      },
      createIcon("add", 14),
    )
  );
}
