import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkItem, InkSheet } from "../../records/ink/types";
import type { InkLayout, InkSheetRow } from "../contracts/layout";

/** The ruled row at a height of the page. There is none above the first and below the last. */
export function rowAt(sheet: InkSheet, layout: InkLayout, y: number): InkSheetRow | null {
  return layout.rows[Math.floor(y / sheet.page.lineHeight)] ?? null;
}

/** The nearest item before this one in its paragraph that is not a space. */
export function previousInked(sheet: InkSheet, item: InkItem): Exclude<InkItem, { kind: "space" }> | null {
  const items = inkSheetOrder(sheet).items(item.paragraphId);
  for (let at = items.indexOf(item) - 1; at >= 0; at--) {
    const before = items[at]!;
    if (before.kind !== "space") return before;
  }
  return null;
}

/**
 * How an item begins its row: as the first of the sheet, of a paragraph, of a row that the person began, of one that
 * continues the line above, or because it didn't fit any more. "none": it doesn't.
 */
export type RowStartKind = "none" | "sheet" | "paragraph" | "row" | "continuation" | "wrapped";

export function rowStartKind(sheet: InkSheet, layout: InkLayout, itemId: string): RowStartKind {
  const item = sheet.items[itemId];
  if (!item) return "none";
  const previous = previousInked(sheet, item);
  if (!previous) return inkSheetOrder(sheet).paragraphs[0]?.id === item.paragraphId ? "sheet" : "paragraph";
  if (previous.kind === "rowBreak") return previous.inferred ? "continuation" : "row";
  const row = layout.rows[layout.items.get(itemId)?.row ?? -1];
  const first = row?.itemIds.find((id) => sheet.items[id]?.kind !== "space");
  return first === itemId ? "wrapped" : "none";
}
