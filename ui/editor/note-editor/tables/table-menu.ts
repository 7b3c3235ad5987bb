/*
 * Builds the menu for one cell of a table and opens it at an anchor. Choosing an entry changes
 * nothing by itself: it hands onChange a function from table to table, with the cell to go on in.
 * The table in the options serves just to decide what is disabled.
 */
import { type MenuEntry, openMenu } from "../../../kit/menu";
import type { PopoverAnchor } from "../../../kit/popover";
import {
  type ColumnAlignment,
  type TableModel,
  withAlignment,
  withColumnInserted,
  withoutColumn,
  withoutRow,
  withRowInserted,
} from "./table-model";

/** A cell's place. Row -1 is the header. */
export interface CellAddress {
  readonly row: number;
  readonly column: number;
}

export interface TableMenuOptions extends CellAddress {
  readonly anchor: PopoverAnchor;
  readonly table: TableModel;
  /** A handle offers only what concerns its row or its column. */
  readonly part?: "row" | "column";
  readonly onChange: (change: TableChange) => void;
}

export interface TableChange {
  readonly apply: (table: TableModel) => TableModel;
  /** The cell whose menu it was goes. */
  readonly removesCell: boolean;
  /** Where one writes next: in what was added. */
  readonly next: CellAddress;
}

const ALIGNMENTS: readonly (readonly [string, ColumnAlignment])[] = [
  ["Align Left", "left"],
  ["Align Center", "center"],
  ["Align Right", "right"],
  ["No Alignment", null],
];

/** Offers what can be done with the row and the column of a cell. */
export function showTableContextMenu({ anchor, table, row, column, part, onChange }: TableMenuOptions): void {
  // Without a next of its own, an entry goes on at the same address. After Insert Row Above at row
  // 2, the empty row is row 2, so that address is already the new cell.
  const entry = (label: string, apply: TableChange["apply"], next: CellAddress = { row, column }) => ({
    label,
    onSelect: () => onChange({ apply, removesCell: false, next }),
  });
  // The address stays that of the removed cell, so it can lie past the end: after the last of
  // three rows goes, next is row 2 while rows 0 and 1 are left.
  const removal = (label: string, apply: TableChange["apply"], disabled: boolean) => ({
    label,
    disabled,
    danger: true,
    onSelect: () => onChange({ apply, removesCell: true, next: { row, column } }),
  });
  // The header, row -1, can't be deleted and takes no row above it; Insert Row Below then inserts
  // at 0.
  const rows: MenuEntry[] = [
    ...(row < 0 ? [] : [entry("Insert Row Above", (now) => withRowInserted(now, row))]),
    entry("Insert Row Below", (now) => withRowInserted(now, row + 1), { row: row + 1, column }),
    ...(row < 0 ? [] : [removal("Delete Row", (now) => withoutRow(now, row), table.rows.length < 2)]),
  ];
  const columns: MenuEntry[] = [
    entry("Insert Column Left", (now) => withColumnInserted(now, column)),
    entry("Insert Column Right", (now) => withColumnInserted(now, column + 1), { row, column: column + 1 }),
    removal("Delete Column", (now) => withoutColumn(now, column), table.headers.length < 2),
    ...ALIGNMENTS.map(([label, alignment]) => entry(label, (now) => withAlignment(now, column, alignment))),
  ];
  const entries = part === "row" ? rows : part === "column" ? columns : [...rows, "separator" as const, ...columns];
  openMenu({ anchor, label: "Table", entries });
}
