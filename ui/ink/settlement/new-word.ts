import { type OrderedRecord, orderKeyAfter, orderKeysBetween, spreadOrderKeys } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkItem, InkSheet, InkWord } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import type { InkBounds } from "../contracts/geometry";
import type { InkSheetRow } from "../contracts/layout";
import type { ProvisionalBoundary } from "../contracts/run";
import { buildSettlementContext, type InkSettlementContext } from "./context";
import { type InkIdAllocator, planIndentLowering, planParagraphIndent } from "./indentation";
import { INDENT_TOLERANCE } from "./runs";
import { writerRightEdge } from "./stroke-targets";

/** The narrowest box of a word, for ink that lies over the end of its row. */
const MIN_BOX = 1;

export interface NewWord {
  /** With room for the word. */
  readonly sheet: InkSheet;
  readonly word: InkWord;
  /** Where its box will begin. */
  readonly left: number;
  readonly beforeId: string | null;
  /** Whether the sheet holds the word already. */
  readonly isAdded: boolean;
  /** What must follow once the word is there. */
  readonly after: readonly InkCommand[];
  readonly lineStart: boolean;
  readonly firstInParagraph: boolean;
  readonly pending: ProvisionalBoundary | null;
  /** From the ink before it on its row. */
  readonly gap: number | null;
}

export interface NewWordOptions {
  readonly row: number;
  readonly ink: InkBounds;
  /** What the person leaves between words. */
  readonly usualGap: number;
  readonly allocateId: InkIdAllocator;
}

/** Makes room for a new word where the pen wrote it. Everything else stays in its place, if there is room. */
export function placeNewWord(context: InkSettlementContext, options: NewWordOptions): NewWord {
  return new WordPlacer(context, options).place();
}

class WordPlacer {
  constructor(
    private context: InkSettlementContext,
    private readonly options: NewWordOptions,
  ) {}

  place(): NewWord {
    const row = this.context.layout.rows[this.options.row];
    if (!row) return this.writeBelow();
    return row.itemIds.length > 0 ? this.writeAmong(row) : this.writeOnEmptyRow(row);
  }

  /** Below everything. The rows between are left empty. */
  private writeBelow(): NewWord {
    const { paragraphId } = this.context.layout.rows.at(-1)!;
    const left = this.findRowLeft(paragraphId);
    this.makeIndent(paragraphId, left);
    const blankRowsAfter = this.options.row - this.context.layout.rows.length;
    const [orderKey] = this.allocate(paragraphId, null, 1);
    const allocation = { id: this.options.allocateId("break"), orderKey: orderKey! };
    const indent = this.indentOf(paragraphId, left);
    this.edit([{ kind: "insertBreak", paragraphId, allocation, blankRowsAfter, indent }]);
    return this.startLine(paragraphId, null, left);
  }

  private writeOnEmptyRow({ row, paragraphId, opening }: InkSheetRow): NewWord {
    const left = this.findRowLeft(paragraphId);
    if (opening.kind === "paragraph") return this.writeOnFirstRow(paragraphId, left);
    this.makeIndent(paragraphId, left);
    const items = this.items(paragraphId);
    const beforeId = items[items.findIndex(({ id }) => id === opening.id) + 1]?.id ?? null;
    const indent = this.indentOf(paragraphId, left);
    const setIndent: InkCommand = { kind: "setIndent", target: { kind: "rowBreak", id: opening.id }, indent };
    if (opening.kind !== "blank") {
      this.edit([setIndent]);
      return this.startLine(paragraphId, beforeId, left);
    }
    const [first, second] = this.allocate(paragraphId, beforeId, 2);
    const line = this.startLine(paragraphId, beforeId, left);
    const word = { ...line.word, orderKey: first! };
    const trailingBreak = { id: this.options.allocateId("break"), orderKey: second! };
    this.edit([{ kind: "writeBlankRow", row, words: [word], trailingBreak }, setIndent]);
    return { ...line, sheet: this.context.sheet, word, isAdded: true };
  }

  private writeOnFirstRow(paragraphId: string, left: number): NewWord {
    const { sheet, page } = this.context;
    const items = this.items(paragraphId);
    const beforeId = items[0]?.id ?? null;
    // Rows further down that start further left hold the paragraph where it is. A space takes the rest.
    const breaks = items.map((item) => (item.kind === "rowBreak" ? item.indent : Number.POSITIVE_INFINITY));
    const farthest = sheet.paragraphs[paragraphId]!.indent + Math.min(...breaks);
    const indent = Math.min(left - page.marginLeft, farthest);
    const amount = left - page.marginLeft - indent;
    this.edit(planParagraphIndent(sheet, paragraphId, indent));
    if (amount <= 0) return this.startLine(paragraphId, beforeId, left);
    const [orderKey] = this.allocate(paragraphId, beforeId, 1);
    const allocation = { id: this.options.allocateId("margin"), orderKey: orderKey! };
    this.edit([{ kind: "insertSpace", paragraphId, beforeId, amount, allocation }]);
    const line = this.startLine(paragraphId, beforeId, left);
    return { ...line, word: { ...line.word, gapBefore: 0 } };
  }

  private writeAmong(row: InkSheetRow): NewWord {
    const { sheet, layout } = this.context;
    const { paragraphId } = row;
    const { minX, maxX } = this.options.ink;
    const isBeforeInk = (id: string) => {
      const { bounds } = layout.items.get(id)!;
      return sheet.items[id]!.kind === "space" ? bounds.minX < minX : bounds.minX + bounds.maxX < minX + maxX;
    };
    const before = row.itemIds.findLast(isBeforeInk);
    const next = row.itemIds[before === undefined ? 0 : row.itemIds.indexOf(before) + 1] ?? null;
    if (before === undefined) return this.writeBeforeRow(row, next!);

    const items = this.items(paragraphId);
    const beforeId = next ?? items[items.findIndex(({ id }) => id === before) + 1]?.id ?? null;
    const [orderKey] = this.allocate(paragraphId, beforeId, 1);
    const { maxX: end } = layout.items.get(before)!.bounds;
    const isInSpace = sheet.items[before]!.kind === "space" && minX < end;
    const left = this.clampLeft(isInSpace ? minX : Math.max(minX, end));
    // A space that was written into is divided: the rest of it is the gap before what follows.
    const shorten: InkCommand[] = left < end ? [{ kind: "deleteSpace", itemIds: [before], amount: end - left }] : [];
    const word = this.createWord(paragraphId, orderKey!, left, Math.max(0, left - end));
    const previous = this.context.word(before);
    return {
      ...this.result(word, beforeId, left),
      after: [...shorten, ...this.keepNext(next, left + word.box.end)],
      gap: previous && minX - previous.bounds.maxX,
    };
  }

  /** Before the first word of a row, which stays where it is. */
  private writeBeforeRow({ paragraphId, opening, left: rowLeft }: InkSheetRow, next: string): NewWord {
    const { marginLeft } = this.context.page;
    const { bounds } = this.context.layout.items.get(next)!;
    const left = this.clampLeft(Math.min(rowLeft, Math.max(marginLeft, this.options.ink.minX)));
    if (opening.kind === "paragraph") {
      this.edit(planParagraphIndent(this.context.sheet, paragraphId, left - marginLeft));
    } else {
      this.makeIndent(paragraphId, left);
      const indent = this.indentOf(paragraphId, left);
      if (opening.kind === "soft") {
        const [orderKey] = this.allocate(paragraphId, next, 1);
        const allocation = { id: this.options.allocateId("break"), orderKey: orderKey! };
        this.edit([{ kind: "insertBreak", paragraphId, beforeId: next, allocation, indent, inferred: true }]);
      } else this.edit([{ kind: "setIndent", target: { kind: "rowBreak", id: opening.id }, indent }]);
    }
    const [orderKey] = this.allocate(paragraphId, next, 1);
    const word = this.createWord(paragraphId, orderKey!, left, this.options.usualGap);
    const firstInParagraph = this.items(paragraphId)[0]?.id === next;
    const after = this.keepNext(next, left + word.box.end, bounds.minX);
    return { ...this.result(word, next, left), after, lineStart: true, firstInParagraph };
  }

  /** The first word of an empty row that starts there already. */
  private startLine(paragraphId: string, beforeId: string | null, left: number): NewWord {
    const { layout } = this.context;
    const { row, ink, usualGap } = this.options;
    const items = this.items(paragraphId);
    const end = beforeId ? items.findIndex(({ id }) => id === beforeId) : items.length;
    const previous = items.slice(0, end).findLast(({ kind }) => kind === "word");
    const placed = previous && layout.items.get(previous.id);
    const previousInk = previous && this.context.word(previous.id);
    // On a wider page the word follows another on one row. Both may reach out of their boxes at the ends of rows.
    const overhang = placed && previousInk ? Math.max(0, previousInk.bounds.maxX - placed.bounds.maxX) : 0;
    const gap = placed ? usualGapOn(this.context, placed.row, usualGap) : usualGap;
    const gapBefore = Math.max(0, gap - (ink.minX - left)) + overhang;
    const [orderKey] = this.allocate(paragraphId, beforeId, 1);
    const word = this.createWord(paragraphId, orderKey!, left, gapBefore);
    const pending = previous ? boundaryAfter(this.context, previous.id, row) : null;
    return { ...this.result(word, beforeId, left), lineStart: true, firstInParagraph: previous === undefined, pending };
  }

  private result(word: InkWord, beforeId: string | null, left: number): NewWord {
    const { sheet } = this.context;
    const boundary = { lineStart: false, firstInParagraph: false, pending: null, gap: null };
    return { sheet, word, left, beforeId, isAdded: false, after: [], ...boundary };
  }

  /** Where a new line starts: as the rows around it do, unless it was clearly begun elsewhere. */
  private findRowLeft(paragraphId: string): number {
    const { sheet, layout, page } = this.context;
    const { row, ink } = this.options;
    const lefts = [page.marginLeft, page.marginLeft + sheet.paragraphs[paragraphId]!.indent];
    const above = layout.rows.slice(0, row).findLast(({ itemIds }) => itemIds.length > 0);
    if (above?.paragraphId === paragraphId) lefts.push(above.left, above.wrapLeft);
    const distance = (left: number) => Math.abs(left - ink.minX);
    const nearest = lefts.reduce((best, left) => (distance(left) < distance(best) ? left : best));
    const isUsual = distance(nearest) <= INDENT_TOLERANCE * page.lineHeight || ink.minX < page.marginLeft;
    return this.clampLeft(isUsual ? nearest : ink.minX);
  }

  private clampLeft(left: number): number {
    return Math.min(left, this.context.wrapWidth - this.context.page.marginRight - MIN_BOX);
  }

  /** Sets a paragraph less far in when one of its rows is to start further left. */
  private makeIndent(paragraphId: string, left: number): void {
    const { sheet, page } = this.context;
    const indent = Math.max(0, left - page.marginLeft);
    if (indent >= sheet.paragraphs[paragraphId]!.indent) return;
    this.edit(planIndentLowering(sheet, paragraphId, indent, this.options.allocateId));
  }

  private indentOf(paragraphId: string, left: number): number {
    const { sheet, page } = this.context;
    return Math.max(0, left - page.marginLeft - sheet.paragraphs[paragraphId]!.indent);
  }

  private createWord(paragraphId: string, orderKey: string, left: number, gapBefore: number): InkWord {
    const { wrapWidth, page } = this.context;
    const right = Math.min(this.options.ink.maxX, wrapWidth - page.marginRight);
    const box = { start: 0, end: Math.max(MIN_BOX, right - left) };
    const id = this.options.allocateId("word");
    return { id, kind: "word", paragraphId, orderKey, gapBefore, box, baselineOffset: 0 };
  }

  /** Leaves the next item of a row where it is, or pushes it on when the new word needs the room. */
  private keepNext(next: string | null, end: number, nextLeft?: number): readonly InkCommand[] {
    if (next === null) return [];
    const room = (nextLeft ?? this.context.layout.items.get(next)!.bounds.minX) - end;
    return planNextGap(this.context.sheet.items[next]!, room, this.options.usualGap);
  }

  private items(paragraphId: string): readonly InkItem[] {
    return inkSheetOrder(this.context.sheet).items(paragraphId);
  }

  /** Keys for new items. When there is no room for them, the paragraph's items get new ones. */
  private allocate(paragraphId: string, beforeId: string | null, count: number): readonly string[] {
    const items = this.items(paragraphId);
    const keys = keysBefore(items, beforeId, count);
    if (keys) return keys;
    const spread = spreadOrderKeys(items.length);
    const rekeys = items.map(({ id }, at) => ({ id, orderKey: spread[at]! }));
    this.edit([{ kind: "rekey", scope: { kind: "items", paragraphId }, keys: rekeys }]);
    return keysBefore(this.items(paragraphId), beforeId, count)!;
  }

  private edit(actions: readonly InkCommand[]): void {
    const { sheet, wrapWidth } = this.context;
    if (actions.length === 0) return;
    const result = applyInkCommands(sheet, { expected: sheet, actions, wrapWidth });
    this.context = buildSettlementContext(result.sheet, wrapWidth);
  }
}

/** Rows that all end earlier are lines of a list. They didn't end for want of room. */
const MIN_TEXT_WIDTH = 0.6;

/** How a word on a row stands to the one before it, or null when both are on one row. */
export function boundaryAfter(
  { layout, page, wrapWidth, words }: InkSettlementContext,
  previousWordId: string,
  row: number,
): ProvisionalBoundary | null {
  const previous = layout.items.get(previousWordId);
  if (!previous || previous.row >= row) return null;
  const { wrapLeft } = layout.rows[previous.row]!;
  const pageRight = wrapWidth - page.marginRight;
  const usualRight = writerRightEdge(words, previous.row, pageRight);
  const isText = usualRight - page.marginLeft >= MIN_TEXT_WIDTH * (pageRight - page.marginLeft);
  return {
    previousWordId,
    previousRow: previous.row,
    previousEnd: previous.bounds.maxX,
    pageRight,
    writerRight: isText ? usualRight : pageRight,
    wrapLeft,
    strictLeft: wrapLeft > page.marginLeft + INDENT_TOLERANCE * page.lineHeight,
  };
}

/** The gap that stands between most words of a row. */
function usualGapOn({ layout, sheet }: InkSettlementContext, row: number, fallback: number): number {
  const gaps = layout.rows[row]!.itemIds.slice(1).flatMap((id) => {
    const item = sheet.items[id]!;
    return item.kind === "word" ? [item.gapBefore] : [];
  });
  return gaps.length === 0 ? fallback : gaps.sort((a, b) => a - b)[gaps.length >> 1]!;
}

/** What keeps an item in its place after the one before it grew: its gap takes the difference, then its width. */
export function planNextGap(item: InkItem, room: number, usualGap: number): readonly InkCommand[] {
  if (item.kind === "rowBreak") return [];
  const least = item.kind === "word" ? Math.min(usualGap, item.gapBefore || usualGap) : 0;
  const gapBefore = Math.max(least, room);
  const actions: InkCommand[] = gapBefore === item.gapBefore ? [] : [{ kind: "setGap", id: item.id, gapBefore }];
  if (item.kind === "space" && room < 0) actions.push({ kind: "deleteSpace", itemIds: [item.id], amount: -room });
  return actions;
}

/** Keys for several new records before a sibling or after all of them, or null when there is no room. */
export function keysBefore(
  siblings: readonly OrderedRecord[],
  beforeId: string | null,
  count: number,
): readonly string[] | null {
  const at = siblings.findIndex(({ id }) => id === beforeId);
  if (at >= 0) return orderKeysBetween(siblings[at - 1]?.orderKey, siblings[at]!.orderKey, count);
  const keys: string[] = [];
  for (let last = siblings.at(-1)?.orderKey; keys.length < count; ) {
    const next = orderKeyAfter(last);
    if (next === null) return null;
    keys.push(next);
    last = next;
  }
  return keys;
}
