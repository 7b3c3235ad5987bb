import { type InkSheetOrder, inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkPage, InkPlacement, InkSheet, InkWord } from "../../records/ink/types";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { moveBounds, uniteBounds } from "../geometry/bounds";
import { resolveInkBrush } from "../geometry/brushes";
import { inkSampleBounds } from "../geometry/stroke-geometry";
import { layoutInkSheet } from "../layout/layout-cache";

/** A word as it stands on the page. */
export interface InkSettlementWord {
  readonly id: string;
  readonly paragraphId: string;
  readonly row: number;
  readonly origin: InkPoint;
  /** Of its samples. */
  readonly bounds: InkBounds;
  readonly box: InkWord["box"];
  readonly locked: boolean;
  /** False when a later version wrote a part of it. */
  readonly editable: boolean;
}

/** The page as the writing under way finds it. */
export interface InkSettlementContext {
  readonly sheet: InkSheet;
  readonly sheetId: string;
  readonly page: InkPage;
  readonly wrapWidth: number;
  readonly layout: InkLayout;
  /** Every word that has ink, in order. */
  readonly words: readonly InkSettlementWord[];
  readonly inferredBreaks: readonly string[];
  readonly paragraphs: readonly { readonly id: string; readonly left: number }[];
  /** One word, or null without ink of that name. */
  word(id: string): InkSettlementWord | null;
}

export function buildSettlementContext(sheet: InkSheet, wrapWidth: number = sheet.page.width): InkSettlementContext {
  return new SettlementContext(sheet, wrapWidth, layoutInkSheet(sheet, wrapWidth));
}

class SettlementContext implements InkSettlementContext {
  readonly sheetId: string;
  readonly page: InkPage;
  private readonly order: InkSheetOrder;
  private knownWords: readonly InkSettlementWord[] | null = null;

  constructor(
    readonly sheet: InkSheet,
    readonly wrapWidth: number,
    readonly layout: InkLayout,
  ) {
    this.sheetId = sheet.id;
    this.page = sheet.page;
    this.order = inkSheetOrder(sheet);
  }

  get words(): readonly InkSettlementWord[] {
    this.knownWords ??= this.order.paragraphs.flatMap(({ id }) =>
      this.order.items(id).flatMap((item) => this.word(item.id) ?? []),
    );
    return this.knownWords;
  }

  get inferredBreaks(): readonly string[] {
    return this.order.allItems.flatMap((item) => (item.kind === "rowBreak" && item.inferred ? [item.id] : []));
  }

  get paragraphs() {
    return this.order.paragraphs.map(({ id, indent }) => ({ id, left: this.page.marginLeft + indent }));
  }

  word(id: string): InkSettlementWord | null {
    const item = inkRecord(this.sheet.items, id);
    const placements = this.order.placements(id);
    if (item?.kind !== "word" || placements.length === 0) return null;
    const { row, origin } = this.layout.items.get(id)!;
    const ink = inkOf(this.sheet, placements);
    return {
      id,
      paragraphId: item.paragraphId,
      row,
      origin,
      bounds: moveBounds(ink.bounds, origin),
      box: item.box,
      locked: item.grouping === "locked",
      editable: ink.editable,
    };
  }
}

interface OwnerInk {
  readonly bounds: InkBounds;
  readonly editable: boolean;
}
/** Of words, seen from their origins. Lists of placements stay the same until one of them changes. */
const knownInk = new WeakMap<readonly InkPlacement[], OwnerInk>();

function inkOf({ strokes, styles }: InkSheet, placements: readonly InkPlacement[]): OwnerInk {
  let ink = knownInk.get(placements);
  if (!ink) {
    let bounds: InkBounds | null = null;
    // A highlight may reach beyond its word. What is written beside it is another one all the same.
    const written = placements.filter(({ tool }) => tool === "pen");
    for (const { id, translation } of written.length > 0 ? written : placements) {
      bounds = uniteBounds(bounds, moveBounds(inkSampleBounds(strokes[id]!), translation));
    }
    const editable = placements.every(({ styleId }) => resolveInkBrush(styles[styleId]!.brush).editable);
    ink = { bounds: bounds!, editable };
    knownInk.set(placements, ink);
  }
  return ink;
}
