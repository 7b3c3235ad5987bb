/*
 * Builds the footer row with one cell per column, so that the totals stand under their columns.
 * The numbers come ready-made from the result's totals by column key; nothing is added up here.
 * The pin function of the caller is applied to the cells, which keeps pinned columns in line with
 * the rest of the table.
 */
import { buildElement } from "../../kit/build-element";
import { CALCULATION_LABELS, formatFooterValue } from "../columns/presentation";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { pinAt } from "./table-frame";

/** The totals of all matching rows, under their columns. Null when no column asks for one. */
export function buildFooter(
  view: SearchView,
  columns: readonly TableColumn[],
  hasControls: boolean,
  pin: (cell: HTMLElement, column: TableColumn) => void,
): HTMLTableSectionElement | null {
  if (!columns.some(({ entry }) => entry.footer)) return null;
  const cells = columns.map((column) => {
    const cell = buildElement("td", { "data-col-key": column.key });
    if (column.align !== "left") cell.style.textAlign = column.align;
    pin(cell, column);
    const { footer } = column.entry;
    // A column without a calculation still gets its empty cell, or the later totals would slip to
    // the left.
    if (typeof footer !== "string" || footer === "") return cell;
    // A calculation without a known label is shown under its own name.
    const label = CALCULATION_LABELS[footer as keyof typeof CALCULATION_LABELS] ?? footer;
    cell.title = `${label} of all matching rows`;
    cell.append(
      buildElement("span", { class: "quimbel-search-footer-label", text: label }),
      " ",
      buildElement("span", {
        class: "quimbel-search-footer-value",
        text: formatFooterValue(view.result?.totals?.[column.key], column),
      }),
    );
    return cell;
  });
  const corner = hasControls && buildElement("td");
  // The corner over the controls has no column to be pinned by. It is fixed at 0 as soon as some
  // column is pinned.
  if (corner && columns.some(({ pinned }) => pinned)) pinAt(corner, 0);
  // An empty cell closes the row after the last column.
  return buildElement(
    "tfoot",
    { class: "quimbel-search-table-footer" },
    buildElement("tr", null, corner, cells, buildElement("td")),
  );
}
