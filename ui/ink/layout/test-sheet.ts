import { createEmptyInkSheet } from "../../records/ink/ink-document";
import { spreadOrderKeys } from "../../records/ink/order-keys";
import { encodeInkPoints } from "../../records/ink/points";
import type {
  InkFigure,
  InkItem,
  InkPage,
  InkParagraph,
  InkPlacement,
  InkSheet,
  InkStroke,
} from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkLayout } from "../contracts/layout";

/** An item of a test sheet: the width of a word with the gap before it, "break", or the fields of any other item. */
export type TestItem = number | readonly [width: number, gap: number] | Partial<InkItem>;

/** The default page with the given paragraphs. Items are "a0", "a1" … in paragraph "a", and each word has one stroke. */
export function testSheet(
  paragraphs: Readonly<Record<string, readonly TestItem[] | (Partial<InkParagraph> & { items: readonly TestItem[] })>>,
  options: { readonly page?: Partial<InkPage>; readonly figures?: readonly InkFigure[] } = {},
): InkSheet {
  const empty = createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "pen" });
  const items: Record<string, InkItem> = {};
  const strokes: Record<string, InkStroke> = {};
  const placements: Record<string, InkPlacement> = {};
  const ids = Object.keys(paragraphs);
  const keys = spreadOrderKeys(ids.length);
  const records = ids.map((id, at) => {
    const given = paragraphs[id]!;
    const { items: list, ...fields } = "items" in given ? given : { items: given };
    const itemKeys = spreadOrderKeys(list.length);
    list.forEach((item, index) => {
      const place = { id: `${id}${index}`, paragraphId: id, orderKey: itemKeys[index]! };
      if (typeof item === "object" && "kind" in item && item.kind !== "word") {
        items[place.id] = { ...place, gapBefore: 0, ...item } as InkItem;
        if (item.kind === "rowBreak") {
          const { gapBefore: _, ...rest } = { gapBefore: 0, blankRowsAfter: 0, indent: 0, ...items[place.id] };
          items[place.id] = rest as InkItem;
        }
        return;
      }
      const [width, gapBefore] = typeof item === "number" ? [item, 20] : Array.isArray(item) ? item : [100, 20];
      const fields = typeof item === "object" && !Array.isArray(item) ? item : {};
      const word = { kind: "word", gapBefore, box: { start: 0, end: width }, baselineOffset: 0 } as const;
      items[place.id] = { ...place, ...word, ...fields } as InkItem;
      const stroke = testStroke(`s-${place.id}`, width);
      strokes[stroke.id] = stroke;
      placements[stroke.id] = testPlacement(stroke.id, place.id);
    });
    return { id, orderKey: keys[at]!, indent: 0, ...fields };
  });
  return validateInkSheet({
    ...empty,
    page: { ...empty.page, ...options.page },
    paragraphs: Object.fromEntries(records.map((record) => [record.id, record])),
    items,
    figures: Object.fromEntries((options.figures ?? []).map((figure) => [figure.id, figure])),
    strokes,
    placements,
  });
}

/** A stroke from left to right. */
export function testStroke(id: string, width: number, gestureId = `g-${id}`): InkStroke {
  const samples = [0, width].map((x, at) => ({ x, y: 0, pressure: 0.5, timeMs: at * 10 }));
  const { channels, points } = encodeInkPoints(samples);
  return { id, channels, points, capture: { sessionId: "session", gestureId } };
}

export function testPlacement(id: string, wordId: string, fields: Partial<InkPlacement> = {}): InkPlacement {
  return {
    id,
    orderKey: "V",
    owner: { kind: "word", id: wordId },
    styleId: "pen",
    tool: "pen",
    translation: { x: 0, y: -20 },
    ...fields,
  };
}

/** A layout with plain maps and masks numbered in their order, to be compared with another. */
export function plainLayout<Layout extends Pick<InkLayout, "items" | "origins" | "ownerBounds" | "renderIndex">>(
  layout: Layout,
) {
  const { items, origins, ownerBounds, renderIndex } = layout;
  const masks = new Map<number, number>();
  const entries = renderIndex.entries.map((entry) => {
    if (!masks.has(entry.maskGroup)) masks.set(entry.maskGroup, masks.size);
    return { ...entry, maskGroup: masks.get(entry.maskGroup) };
  });
  const maps = { items: new Map(items), origins: new Map(origins), ownerBounds: new Map(ownerBounds) };
  return { ...layout, ...maps, renderIndex: { entries } };
}

/** The same page as if it had been read anew: nothing is known of it, and it shares no record with the other. */
export function copySheet(sheet: InkSheet): InkSheet {
  return JSON.parse(JSON.stringify(sheet));
}
