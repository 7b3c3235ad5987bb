import { orderKeysBetween, spreadOrderKeys } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkRowBreak, InkSheet } from "../../records/ink/types";
import type { InkCommand, InkCommandFields } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout, InkSheetRow } from "../contracts/layout";
import { middleOf } from "../selection/hit-tests";
import { type InkEditPlan, type InkPlanIds, planned, rejected } from "./plan";
import { rowAt } from "./rows";

/** Where dropped words go, and the breaks that give them a row of their own on empty lines. */
interface Drop {
  readonly paragraphId: string;
  readonly beforeId?: string;
  /** How many empty rows stand above a new row below the last one. */
  readonly newRow?: number;
  /** Of whose empty rows the words take one, after so many. */
  readonly gap?: { readonly rowBreak: InkRowBreak; readonly above: number };
}

/** Moves words to another place in the text. What stood around them closes up, and what follows makes room. */
export function planMoveWords(
  sheet: InkSheet,
  layout: InkLayout,
  wordIds: readonly string[],
  to: InkPoint,
  { allocate }: InkPlanIds,
): InkEditPlan {
  const moved = new Set(wordIds);
  if (moved.size === 0) return rejected("Select whole words to move them");
  const drop = dropAt(sheet, layout, moved, to);
  const { paragraphId, beforeId, newRow, gap } = drop;
  const breaks = (newRow === undefined ? 0 : 1) + (gap ? 1 : 0);
  const { keys, rekeys } = allocateKeys(sheet, drop, moved, moved.size + breaks);
  const wordKeys = newRow === undefined ? keys : keys.slice(1);
  const fields: InkCommandFields["moveWords"] = {
    wordIds: [...moved],
    paragraphId,
    orderKeys: Object.fromEntries([...moved].map((id, index) => [id, wordKeys[index]!])),
    ...(beforeId === undefined ? {} : { beforeId }),
    ...(newRow === undefined ? {} : { rowBreak: { id: allocate(), orderKey: keys[0]! }, blankRows: newRow }),
    ...(gap && {
      gap: {
        breakId: gap.rowBreak.id,
        blankRowsAfter: gap.above,
        trailing: {
          id: allocate(),
          orderKey: keys.at(-1)!,
          blankRowsAfter: gap.rowBreak.blankRowsAfter - gap.above - 1,
        },
      },
    }),
  };
  return planned([...rekeys, { kind: "moveWords", ...fields }]);
}

/** Keys for so many records at the drop. Where there is no room between its neighbours, the paragraph gets new keys first. */
function allocateKeys(
  sheet: InkSheet,
  { paragraphId, beforeId }: Drop,
  moved: ReadonlySet<string>,
  count: number,
): { readonly keys: readonly string[]; readonly rekeys: readonly InkCommand[] } {
  const siblings = inkSheetOrder(sheet).items(paragraphId);
  const placeIn = (items: typeof siblings) =>
    beforeId === undefined ? items.length : items.findIndex(({ id }) => id === beforeId);
  const staying = siblings.filter(({ id }) => !moved.has(id));
  const at = placeIn(staying);
  const keys = orderKeysBetween(staying[at - 1]?.orderKey, staying[at]?.orderKey, count);
  if (keys) return { keys, rekeys: [] };
  const place = placeIn(siblings);
  const spread = spreadOrderKeys(siblings.length + count);
  const rekeyed = siblings.map(({ id }, index) => ({ id, orderKey: spread[index < place ? index : index + count]! }));
  return {
    keys: spread.slice(place, place + count),
    rekeys: [{ kind: "rekey", scope: { kind: "items", paragraphId }, keys: rekeyed }],
  };
}

function dropAt(sheet: InkSheet, layout: InkLayout, moved: ReadonlySet<string>, to: InkPoint): Drop {
  const row = rowAt(sheet, layout, Math.max(0, to.y));
  const order = inkSheetOrder(sheet);
  if (!row) {
    const below = Math.floor(to.y / sheet.page.lineHeight) - layout.rowCount;
    return { paragraphId: order.paragraphs.at(-1)!.id, newRow: below };
  }
  const { paragraphId, ending } = row;
  const items = order.items(paragraphId).filter(({ id }) => !moved.has(id));
  const rowBreak = sheet.items[row.opening.id];
  if (row.opening.kind === "blank" && rowBreak?.kind === "rowBreak") {
    const above = row.row - firstBlankRow(layout, row);
    const next = items[items.indexOf(rowBreak) + 1];
    return { paragraphId, gap: { rowBreak, above }, ...(next && { beforeId: next.id }) };
  }
  const next = row.itemIds.find((id) => !moved.has(id) && middleOf(layout.items.get(id)!.bounds).x > to.x);
  // After the last word of a row comes what ended it, or what follows that if it moves along.
  const edge = ending.kind === "paragraph" ? undefined : ending.id;
  const beforeId = next ?? (edge !== undefined && moved.has(edge) ? followerOf(sheet, edge, moved) : edge);
  return beforeId === undefined ? { paragraphId } : { paragraphId, beforeId };
}

function firstBlankRow(layout: InkLayout, { row, opening }: InkSheetRow): number {
  let first = row;
  while (layout.rows[first - 1]?.opening.kind === "blank" && layout.rows[first - 1]!.opening.id === opening.id) first--;
  return first;
}

function followerOf(sheet: InkSheet, itemId: string, moved: ReadonlySet<string>): string | undefined {
  const items = inkSheetOrder(sheet).items(sheet.items[itemId]!.paragraphId);
  return items.slice(items.findIndex(({ id }) => id === itemId)).find(({ id }) => !moved.has(id))?.id;
}
