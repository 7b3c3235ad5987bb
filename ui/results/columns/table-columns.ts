import { pixelsOf } from "../../note/properties/list-options";
import { NEW_VIEW_TITLE_WIDTH } from "../../records/search/constants";
import type { SearchColumn } from "../../records/search/search-config";
import { COLUMN_WIDTH_BOUNDS, DEFAULT_COLUMN_WIDTH } from "../constants";
import type { SearchColumnDef } from "../contract/columns";

const USUAL_WIDTHS: Readonly<Record<string, number>> = {
  icon: 56,
  title: 224,
  status: 128,
  priority: 120,
  due: 144,
  tags: 180,
  path: 260,
};

export interface WidthBounds {
  readonly min: number;
  readonly max: number;
}

/** How narrow and wide a column may get, by the view, the property, or in general. */
export function widthBounds(entry: SearchColumn, column: SearchColumnDef): WidthBounds {
  const definition = column as { readonly minWidth?: unknown; readonly maxWidth?: unknown };
  const min = pixelsOf(entry["minWidth"]) ?? pixelsOf(definition.minWidth) ?? COLUMN_WIDTH_BOUNDS.min;
  const max = pixelsOf(entry["maxWidth"]) ?? pixelsOf(definition.maxWidth) ?? COLUMN_WIDTH_BOUNDS.max;
  return { min: Math.min(min, max), max };
}

/** A column's width in pixels: the view's, the property's, or what suits the field. */
export function widthOf(entry: SearchColumn, column: SearchColumnDef): number {
  const { min, max } = widthBounds(entry, column);
  const own = pixelsOf(entry.width) ?? pixelsOf((column as { readonly width?: unknown }).width);
  return Math.min(max, Math.max(min, own ?? USUAL_WIDTHS[column.key] ?? DEFAULT_COLUMN_WIDTH));
}

/** Whether the title takes the room that is left. Where its width was chosen, or it is pinned, it doesn't. */
export function isGrowing({ pinned, width, maxWidth }: SearchColumn, column: SearchColumnDef): boolean {
  const chosen = [width === NEW_VIEW_TITLE_WIDTH ? null : width, maxWidth];
  return column.key === "title" && pinned !== true && chosen.every((value) => pixelsOf(value) === null);
}

/** A column at another place beside another one. Hidden ones keep theirs. */
export function moveColumn(
  columns: readonly SearchColumn[],
  key: string,
  target: string,
  side: "before" | "after",
): readonly SearchColumn[] {
  const moved = columns.find((column) => column.key === key);
  if (!moved || key === target) return columns;
  const others = columns.filter((column) => column !== moved);
  const at = others.findIndex((column) => column.key === target);
  return at < 0 ? columns : others.toSpliced(side === "before" ? at : at + 1, 0, moved);
}
