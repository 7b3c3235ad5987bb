import { allocateSiblingKey } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkAllocation, InkCommand } from "../contracts/command";

/** Gives each new record an id. The label tells records of one stroke apart. */
export type InkIdAllocator = (label?: string) => string;

/** Reserves an id and a key for an item before another one, with the command that makes room if there is none. */
export function allocateInkItem(
  sheet: InkSheet,
  paragraphId: string,
  beforeId: string | null,
  id: string,
): { readonly allocation: InkAllocation; readonly actions: readonly InkCommand[] } {
  const { orderKey, rekeys } = allocateSiblingKey(inkSheetOrder(sheet).items(paragraphId), beforeId);
  const rekey: InkCommand = { kind: "rekey", scope: { kind: "items", paragraphId }, keys: rekeys };
  return { allocation: { id, orderKey }, actions: rekeys.length > 0 ? [rekey] : [] };
}

/**
 * Sets a paragraph's indent and leaves its other rows where they are on the page, but for those of the pinned breaks.
 * With a first item and a place for a space before it, the first row stays as well.
 */
export function planParagraphIndent(
  sheet: InkSheet,
  paragraphId: string,
  indent: number,
  options: {
    readonly pinned?: readonly string[];
    readonly firstRow?: { readonly itemId: string; readonly allocation: InkAllocation };
  } = {},
): readonly InkCommand[] {
  const { pinned = [], firstRow } = options;
  const decrease = sheet.paragraphs[paragraphId]!.indent - indent;
  if (decrease === 0) return [];
  const rows = inkSheetOrder(sheet)
    .items(paragraphId)
    .flatMap((item) => {
      if (item.kind !== "rowBreak" || pinned.includes(item.id)) return [];
      const kept = Math.max(0, item.indent + decrease);
      return kept === item.indent ? [] : [{ id: item.id, indent: kept }];
    });
  const actions: InkCommand[] = [{ kind: "setIndent", target: { kind: "paragraph", id: paragraphId }, indent, rows }];
  if (firstRow && decrease > 0) {
    const { itemId: beforeId, allocation } = firstRow;
    actions.push({ kind: "insertSpace", paragraphId, beforeId, amount: decrease, allocation });
  }
  return actions;
}

/** Sets a paragraph less far in, so that one of its rows can start further left than the first. */
export function planIndentLowering(
  sheet: InkSheet,
  paragraphId: string,
  indent: number,
  allocateId: InkIdAllocator,
  pinned: readonly string[] = [],
): readonly InkCommand[] {
  const first = inkSheetOrder(sheet).items(paragraphId)[0];
  if (!first || first.kind === "rowBreak" || sheet.paragraphs[paragraphId]!.indent <= indent) {
    return planParagraphIndent(sheet, paragraphId, indent, { pinned });
  }
  const { allocation, actions } = allocateInkItem(sheet, paragraphId, first.id, allocateId("margin"));
  const firstRow = { itemId: first.id, allocation };
  return [...actions, ...planParagraphIndent(sheet, paragraphId, indent, { pinned, firstRow })];
}

export function lowerParagraphIndent(
  sheet: InkSheet,
  paragraphId: string,
  indent: number,
  allocateId: InkIdAllocator,
  wrapWidth: number,
): InkSheet {
  const actions = planIndentLowering(sheet, paragraphId, indent, allocateId);
  return applyInkCommands(sheet, { expected: sheet, actions, wrapWidth }).sheet;
}
