import type { InkLayout } from "../contracts/layout";
import { findInkAncestor } from "../records/sheet-versions";
import type { InkSheet } from "../records/types";
import { validateInkSheet } from "../records/validate";
import { buildInkLayout } from "./layout-sheet";

/** How many sheets and how many widths of each are remembered. */
const MAX_SHEETS = 16;
const MAX_WIDTHS = 4;

/** The layouts of the sheets that were used last, by width; the sheet used last stands at the end. */
const cache = new Map<InkSheet, Map<number, InkLayout>>();

/** Where everything of a sheet stands. Every edit makes a new sheet, which is laid out from the one before it. */
export function layoutInkSheet(sheet: InkSheet, wrapWidth: number = validateInkSheet(sheet).page.width): InkLayout {
  const widths = cache.get(sheet) ?? new Map<number, InkLayout>();
  let layout = widths.get(wrapWidth);
  if (!layout) {
    const ancestor = findInkAncestor(sheet, (from) => cache.get(from)?.has(wrapWidth) ?? false);
    layout = buildInkLayout(sheet, wrapWidth, ancestor && cache.get(ancestor.from)?.get(wrapWidth));
    widths.set(wrapWidth, layout);
    if (widths.size > MAX_WIDTHS) widths.delete(widths.keys().next().value!);
  }
  cache.delete(sheet);
  cache.set(sheet, widths);
  if (cache.size > MAX_SHEETS) cache.delete(cache.keys().next().value!);
  return layout;
}

const minimumWidths = new WeakMap<InkSheet, number>();

/** The narrowest width at which the row that is set in most still has room. */
export function inkMinimumWrapWidth(sheet: InkSheet): number {
  const known = minimumWidths.get(sheet);
  if (known !== undefined) return known;
  const { page, paragraphs, items } = validateInkSheet(sheet);
  let inset = 0;
  for (const { indent, hang = 0 } of Object.values(paragraphs)) inset = Math.max(inset, indent + hang);
  for (const item of Object.values(items)) {
    if (item.kind !== "rowBreak") continue;
    inset = Math.max(inset, paragraphs[item.paragraphId]!.indent + item.indent + (item.hang ?? 0));
  }
  const width = page.marginLeft + page.marginRight + inset + 4 * page.lineHeight;
  minimumWidths.set(sheet, width);
  return width;
}
