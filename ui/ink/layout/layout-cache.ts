import { inkSheetOrder } from "../../records/ink/sheet-order";
import { findInkAncestor } from "../../records/ink/sheet-versions";
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkLayout } from "../contracts/layout";
import { buildInkLayout } from "./layout-sheet";

/** How many widths of a sheet are remembered. */
const MAX_WIDTHS = 4;

/** The layouts of sheets by width. They last as long as their sheets. */
const cache = new WeakMap<InkSheet, Map<number, InkLayout>>();

/**
 * Where everything of a sheet stands. Every edit makes a new sheet, which is laid out from the one before it. `similar`
 * helps where no earlier one is known at this width.
 */
export function layoutInkSheet(
  sheet: InkSheet,
  wrapWidth: number = validateInkSheet(sheet).page.width,
  similar: InkLayout | null = null,
): InkLayout {
  const widths = cache.get(sheet) ?? new Map<number, InkLayout>();
  let layout = widths.get(wrapWidth);
  if (!layout) {
    const ancestor = findInkAncestor(sheet, (from) => cache.get(from)?.has(wrapWidth) ?? false);
    layout = buildInkLayout(sheet, wrapWidth, (ancestor && cache.get(ancestor.from)?.get(wrapWidth)) ?? similar);
    widths.set(wrapWidth, layout);
    if (widths.size > MAX_WIDTHS) widths.delete(widths.keys().next().value!);
    cache.set(sheet, widths);
  }
  return layout;
}

const minimumWidths = new WeakMap<InkSheet, number>();

/** The narrowest width at which the row that is set in most still has room. */
export function inkMinimumWrapWidth(sheet: InkSheet): number {
  const known = minimumWidths.get(sheet);
  if (known !== undefined) return known;
  const { page, paragraphs } = validateInkSheet(sheet);
  const order = inkSheetOrder(sheet);
  let inset = 0;
  for (const { indent, hang = 0 } of order.paragraphs) inset = Math.max(inset, indent + hang);
  for (const item of order.allItems) {
    if (item.kind !== "rowBreak") continue;
    inset = Math.max(inset, paragraphs[item.paragraphId]!.indent + item.indent + (item.hang ?? 0));
  }
  const width = page.marginLeft + page.marginRight + inset + 4 * page.lineHeight;
  minimumWidths.set(sheet, width);
  return width;
}
