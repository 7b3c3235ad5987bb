import { isInkIdentity } from "../../records/ink/check-record";
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import type { OrderedRecord } from "../../records/ink/order-keys";
import { type InkSheetOrder, inkSheetOrder, replaceInkSiblings } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import {
  INK_TABLES,
  type InkFigure,
  type InkItem,
  type InkParagraph,
  type InkPlacement,
  type InkRowBreak,
  type InkSheet,
  type InkSpace,
  type InkWord,
} from "../../records/ink/types";
import { createInkWorkingCopy, type InkWorkingCopy } from "../changes/working-copy";
import type { InkAllocation, InkCommandFields, InkCommandKind, InkCommandOf } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { inkUsableWidth } from "../layout/flow";
import { layoutInkSheet } from "../layout/layout-cache";

/** What a command of each kind does to the working copy. */
export type InkCommandHandlers<Kind extends InkCommandKind = InkCommandKind> = {
  readonly [Name in Kind]: (context: InkCommandContext, command: InkCommandOf<Name>) => void;
};

/** A new item of some kind. It gets its paragraph when it is inserted. */
export type NewInkItem =
  Omit<InkWord, "paragraphId"> | Omit<InkSpace, "paragraphId"> | Omit<InkRowBreak, "paragraphId">;

/** What one command works in. It lives no longer than the command. */
export class InkCommandContext {
  readonly draft: InkWorkingCopy;
  /** Paragraphs whose items the command touched. */
  readonly affected = new Set<string>();
  /** Where strokes stood on the page that get a new owner: they stay there. */
  readonly reframes = new Map<string, InkPoint>();
  /** Where drawings stand that the command made or moved. */
  readonly figureOrigins = new Map<string, InkPoint>();
  readonly wrapWidth: number;

  constructor(
    readonly sheet: InkSheet,
    wrapWidth: number | undefined,
  ) {
    this.wrapWidth = wrapWidth ?? sheet.page.width;
    if (!(this.wrapWidth > 0 && this.wrapWidth < Number.POSITIVE_INFINITY)) {
      throw new InkCommandError("Invalid wrap width");
    }
    this.draft = createInkWorkingCopy(sheet);
    this.order = createDraftOrder(sheet, this.draft);
  }

  /** Where everything stood before the command. */
  get beforeLayout(): InkLayout {
    return layoutInkSheet(this.sheet, this.wrapWidth);
  }

  originOf(id: string): InkPoint | null {
    return this.figureOrigins.get(id) ?? this.beforeLayout.origins.get(id) ?? null;
  }

  /** The records of the working copy in their order. */
  readonly order: Pick<InkSheetOrder, "paragraphs" | "figures" | "items" | "placements">;

  getItem(id: string): InkItem {
    const item = inkRecord(this.draft.sheet.items, id);
    if (!item) throw new InkCommandError("Ink item no longer exists");
    this.affected.add(item.paragraphId);
    return item;
  }

  getWord(id: string): InkWord {
    const item = this.getItem(id);
    if (item.kind !== "word") throw new InkCommandError("Expected a handwritten word");
    return item;
  }

  getBreak(id: string): InkRowBreak {
    const item = this.getItem(id);
    if (item.kind !== "rowBreak") throw new InkCommandError("Expected a row break");
    return item;
  }

  getParagraph(id: string): InkParagraph {
    const paragraph = inkRecord(this.draft.sheet.paragraphs, id);
    if (!paragraph) throw new InkCommandError("Ink paragraph no longer exists");
    this.affected.add(id);
    return paragraph;
  }

  /** Refuses an id that something in the sheet has. */
  fresh(id: string): void {
    const { sheet } = this.draft;
    if (!isInkIdentity(id) || id === sheet.id || INK_TABLES.some((table) => inkRecord<object>(sheet[table], id))) {
      throw new InkCommandError("A fresh preallocated identity is required");
    }
  }

  /** Puts a new item before another of the paragraph, or at its end. Its order key must lie in that gap. */
  insert(paragraphId: string, beforeId: string | null | undefined, record: NewInkItem): InkItem {
    this.getParagraph(paragraphId);
    this.fresh(record.id);
    const siblings = this.order.items(paragraphId);
    const position = beforeId ? siblings.findIndex(({ id }) => id === beforeId) : siblings.length;
    if (position < 0) throw new InkCommandError("Insertion neighbor is outside the paragraph");
    if (!fitsBetween(record, siblings[position - 1], siblings[position])) {
      throw new InkCommandError("Preallocated order key is outside the requested gap", "rekey-required");
    }
    const item = { ...record, paragraphId } as InkItem;
    this.draft.put("items", item.id, item);
    return item;
  }

  put(item: InkItem): void {
    this.affected.add(item.paragraphId);
    this.draft.put("items", item.id, item);
  }

  remove(item: InkItem): void {
    this.affected.add(item.paragraphId);
    this.draft.put("items", item.id, null);
  }

  insertRowBreak(
    paragraphId: string,
    beforeId: string | null | undefined,
    allocation: InkAllocation | undefined,
    options: Omit<InkCommandFields["insertBreak"], "paragraphId" | "beforeId" | "allocation"> = {},
  ): void {
    const { blankRowsAfter = 0, indent = 0, inferred = false, hang = 0 } = options;
    if (!allocation) throw new InkCommandError("A preallocated row-break identity and order key are required");
    checkLength(hang);
    this.insert(paragraphId, beforeId, {
      id: allocation.id,
      orderKey: allocation.orderKey,
      kind: "rowBreak",
      blankRowsAfter,
      indent,
      ...(inferred && this.inferenceMarks()),
      ...(hang !== 0 && { hang }),
    });
  }

  /** What tells a break that only followed from the width of the page. */
  inferenceMarks(): Pick<InkRowBreak, "inferred" | "wrap"> {
    return { inferred: true, wrap: inkUsableWidth(this.draft.sheet.page, this.wrapWidth) };
  }

  /** Keeps a row where it starts, whatever happens above it, if its first item only wrapped. */
  pinRowStart(itemId: string, allocation: InkAllocation | undefined): void {
    const placed = this.beforeLayout.items.get(itemId);
    const row = placed && this.beforeLayout.rows[placed.row];
    if (row?.opening.kind !== "soft" || row.itemIds[0] !== itemId) return;
    const indent = this.indentOf(row.left, placed!.paragraphId);
    this.insertRowBreak(placed!.paragraphId, itemId, allocation, { indent, inferred: true });
  }

  /** The indent of a break whose row starts at a place on the page. */
  indentOf(left: number, paragraphId: string): number {
    return Math.max(0, left - this.sheet.page.marginLeft - this.getParagraph(paragraphId).indent);
  }

  /** Remembers where a stroke stands on the page before it gets another owner. */
  remember(placement: InkPlacement): void {
    const origin = this.originOf(placement.owner.id);
    if (!origin) throw new InkCommandError("Regrouping has no valid target frame");
    const { x, y } = placement.translation;
    this.reframes.set(placement.id, { x: origin.x + x, y: origin.y + y });
  }

  /** Gives a stroke to another word or drawing. The person decided that. */
  assign(placement: InkPlacement, owner: InkPlacement["owner"]): void {
    this.draft.put("placements", placement.id, { ...placement, owner, classification: "manual" });
  }
}

function createDraftOrder(sheet: InkSheet, draft: InkWorkingCopy): InkCommandContext["order"] {
  const siblings = <Item extends OrderedRecord>(
    table: "paragraphs" | "items" | "figures" | "placements",
    before: readonly Item[],
    isMember: (record: Item) => boolean,
  ): readonly Item[] => {
    const touched = draft.touched.get(table);
    if (!touched) return before;
    const [old, now] = [sheet, draft.sheet].map((version) => {
      const records = version[table] as unknown as Readonly<Record<string, Item>>;
      return Array.from(touched, (id) => records[id]).filter((record) => record !== undefined && isMember(record));
    });
    return replaceInkSiblings(before, old as Item[], now as Item[]);
  };
  const order = inkSheetOrder(sheet);
  return {
    get paragraphs() {
      return siblings<InkParagraph>("paragraphs", order.paragraphs, () => true);
    },
    get figures() {
      return siblings<InkFigure>("figures", order.figures, () => true);
    },
    items: (id) => siblings<InkItem>("items", order.items(id), (item) => item.paragraphId === id),
    placements: (id) => siblings<InkPlacement>("placements", order.placements(id), ({ owner }) => owner.id === id),
  };
}

/** Whether a record stands strictly between two others. */
export function fitsBetween(
  record: OrderedRecord,
  before: OrderedRecord | undefined,
  after: OrderedRecord | undefined,
): boolean {
  const { orderKey } = record;
  if (typeof orderKey !== "string") return false;
  return (!before || before.orderKey < orderKey) && (!after || orderKey < after.orderKey);
}

export function checkLength(value: number): void {
  if (!(value >= 0 && value <= INK_LIMITS.coordinate)) throw new InkCommandError("Expected a length of zero or more");
}

/** Refuses a list that is missing or too long. */
export function checkList<Item>(list: readonly Item[] | undefined, limit: number): readonly Item[] {
  if (!Array.isArray(list) || list.length > limit) throw new InkCommandError("Too many records for one ink command");
  return list;
}
