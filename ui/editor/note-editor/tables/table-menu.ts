import { type MenuEntry, openMenu } from "../../../shell/kit/menu";
import type { PopoverAnchor } from "../../../shell/kit/popover";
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
  /** `removesCell` tells that the cell of this address goes. */
  readonly onChange: (change: (table: TableModel) => TableModel, removesCell: boolean) => void;
}

const ALIGNMENTS: readonly (readonly [string, ColumnAlignment])[] = [
  ["Align Left", "left"],
  ["Align Center", "center"],
  ["Align Right", "right"],
  ["No Alignment", null],
];

/** Offers what can be done with the row and the column of a cell. */
export function showTableContextMenu({ anchor, table, row, column, part, onChange }: TableMenuOptions): void {
  const entry = (label: string, change: (table: TableModel) => TableModel, removesCell = false, disabled = false) => ({
    label,
    disabled,
    danger: removesCell,
    onSelect: () => onChange(change, removesCell),
  });
  const rows: MenuEntry[] = [
    ...(row < 0 ? [] : [entry("Insert Row Above", (now) => withRowInserted(now, row))]),
    entry("Insert Row Below", (now) => withRowInserted(now, row + 1)),
    ...(row < 0 ? [] : [entry("Delete Row", (now) => withoutRow(now, row), true, table.rows.length < 2)]),
  ];
  const columns: MenuEntry[] = [
    entry("Insert Column Left", (now) => withColumnInserted(now, column)),
    entry("Insert Column Right", (now) => withColumnInserted(now, column + 1)),
    entry("Delete Column", (now) => withoutColumn(now, column), true, table.headers.length < 2),
    ...ALIGNMENTS.map(([label, alignment]) => entry(label, (now) => withAlignment(now, column, alignment))),
  ];
  const entries = part === "row" ? rows : part === "column" ? columns : [...rows, "separator" as const, ...columns];
  openMenu({ anchor, label: "Table", entries });
}
