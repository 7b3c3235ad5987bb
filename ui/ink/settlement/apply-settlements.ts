/*
 * Applies settlements in order, each to the sheet the one before it left. An edit object queues
 * commands for one word and applies them in batches; rows are measured on the applied sheet, so
 * queued commands must be flushed before a measurement that depends on them. Once all are done,
 * words are aligned to their expected origins if these are given, and drawings are then put back.
 * The reported change spans the whole way from the first sheet to the last.
 */
import { InkCommandError } from "../../records/ink/errors";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkSheet } from "../../records/ink/types";
import { diffInkSheets } from "../changes/changes";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand, InkEditResult } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkSettlement } from "../contracts/run";
import { layoutInkSheet } from "../layout/layout-cache";
import { alignWordsToWriting, itemsAround } from "./align-words";
import { allocateInkItem, type InkIdAllocator, lowerParagraphIndent, planParagraphIndent } from "./indentation";
import { keepDrawings } from "./keep-drawings";

/** The least free room, in line heights, into which a word is taken back that wrapped for its gap alone. */
const MIN_TIGHT_GAP = 0.15;

/** Turns what writing turned out to be into breaks, indents and gaps of the page. */
export function applyInkSettlements(
  sheet: InkSheet,
  settlements: readonly InkSettlement[],
  allocateId: InkIdAllocator,
  options: {
    readonly wrapWidth?: number | undefined;
    readonly expected?: ReadonlyMap<string, InkPoint> | undefined;
  } = {},
): InkEditResult {
  const { wrapWidth = sheet.page.width, expected } = options;
  let present = sheet;
  for (const settlement of settlements) {
    present = new SettlementEdit(present, settlement, allocateId, wrapWidth).run();
  }
  if (expected && settlements.length > 0) {
    present = alignWordsToWriting(present, expected, { wrapWidth, allocateId }).sheet;
  }
  // Comes after the alignment, whose edits can displace drawings too.
  present = keepDrawings(sheet, present, wrapWidth);
  const change = diffInkSheets(sheet, present);
  // Without a difference the caller gets its own sheet object back, not an equal copy.
  return change ? { sheet: present, change } : { sheet, change };
}

/**
 * Serves a single run for one settlement. Its sheet holds what has been applied, its queue what
 * has not.
 */
class SettlementEdit {
  private actions: InkCommand[] = [];
  /**
   * Set once the word's line start has its hang, from the paragraph or from a newly inserted
   * break. Otherwise the run still compares the hang of an existing break before the word.
   */
  private isStartHandled = false;

  constructor(
    private sheet: InkSheet,
    private readonly settlement: InkSettlement,
    private readonly allocateId: InkIdAllocator,
    private readonly wrapWidth: number,
  ) {}

  run(): InkSheet {
    const { settlement } = this;
    const { wordId, hang } = settlement;
    if (inkRecord(this.sheet.items, wordId)?.kind !== "word") {
      throw new InkCommandError("Ink settlement target changed");
    }
    this.settleParagraph();
    if (settlement.kind !== "none") this.settleBoundary(settlement);
    if (!this.isStartHandled && (hang !== undefined || settlement.kind !== "none")) {
      // What seemed to be the mark of a list may have become a word.
      const { items, at } = itemsAround(this.sheet, wordId);
      const before = items[at - 1];
      if (before?.kind === "rowBreak" && (before.hang ?? 0) !== (hang ?? 0)) {
        this.actions.push({ kind: "setHang", target: { kind: "rowBreak", id: before.id }, hang: hang ?? 0 });
      }
    }
    // Taken after the boundary step, so it includes any indent already lowered there. Going back
    // to it undoes just the last batch.
    const before = this.sheet;
    const { actions } = this;
    this.flush();
    if (settlement.kind === "soft" && this.rowOf(wordId) < settlement.row) {
      // The flow would take the word up. It was written here.
      this.sheet = before;
      // The same batch is replayed with a firm break in place of the inferred one, and without
      // marking an existing break as inferred.
      this.actions = actions
        .filter(({ kind }) => kind !== "inferBreak")
        .map((action) => (action.kind === "insertBreak" ? { ...action, inferred: false } : action));
      this.flush();
    }
    return this.shrinkWrappedGap();
  }

  private settleParagraph(): void {
    const { wordId, hang = 0 } = this.settlement;
    const { paragraphId, items, at } = itemsAround(this.sheet, wordId);
    const earlier = items.slice(0, at);
    // Breaks without an indent of their own may precede the first word. They are pinned below, so
    // that the word's row follows the new paragraph indent instead of being held where it was.
    const isFirst = earlier.every((item) => item.kind === "rowBreak" && item.indent === 0);
    if (this.settlement.kind === "none" && this.settlement.paragraphIndent !== undefined && isFirst) {
      const pinned = earlier.map(({ id }) => id);
      this.actions.push(...planParagraphIndent(this.sheet, paragraphId, this.settlement.paragraphIndent, { pinned }));
    }
    // Further on in the paragraph, the hang belongs to the break before the word, not to the
    // paragraph.
    if (at > 0) return;
    if (hang !== (this.sheet.paragraphs[paragraphId]!.hang ?? 0)) {
      this.actions.push({ kind: "setHang", target: { kind: "paragraph", id: paragraphId }, hang });
    }
    this.isStartHandled = true;
  }

  private settleBoundary(settlement: Extract<InkSettlement, { readonly kind: "soft" | "hard" }>): void {
    const { wordId, row, previousWordId, paragraphLeft } = settlement;
    const { marginLeft } = this.sheet.page;
    const { paragraphId } = this.sheet.items[wordId]!;
    if (paragraphLeft !== undefined) {
      // Converts an indent measured from the paragraph's left edge into one from the margin. With
      // a left edge of 60, a margin of 40 and an indent of -5 this gives 15; a paragraph indent of
      // 20 is then lowered to 15, and the new break gets 0.
      const indent = settlement.indent + paragraphLeft - marginLeft;
      if (indent < this.sheet.paragraphs[paragraphId]!.indent) {
        // The lowering is planned and applied on the sheet directly, so queued commands have to go
        // in first.
        this.flush();
        const lowered = Math.max(0, indent);
        this.sheet = lowerParagraphIndent(this.sheet, paragraphId, lowered, this.allocateId, this.wrapWidth);
      }
    }
    let { items, at } = itemsAround(this.sheet, wordId);
    const previousAt = items.findIndex(({ id }) => id === previousWordId);
    if (previousAt < 0 || previousAt > at) throw new InkCommandError("Ink boundary predecessor changed");
    let { blankRowsAfter } = settlement;
    if (items.slice(previousAt, at).some(({ kind }) => kind === "rowBreak")) {
      this.flush();
      ({ items, at } = itemsAround(this.sheet, wordId));
      let before = items[at - 1]!;
      // The existing breaks already bring the word down far enough, so none is added.
      if (this.rowOf(wordId) >= row) {
        const isPlain = before.kind === "rowBreak" && before.blankRowsAfter === 0 && !before.inferred;
        if (settlement.kind === "soft" && isPlain) {
          this.actions.push({ kind: "inferBreak", id: before.id, inferred: true });
        }
        return;
      }
      // The word still stands too high. The nearest break is replaced by one with enough blank
      // rows: for written row 6 and a preceding item on row 3, that is 2.
      if (before.kind === "rowBreak" && at >= 2) {
        this.actions.push({ kind: "removeBreak", id: before.id });
        before = items[at - 2]!;
      }
      blankRowsAfter = before.kind === "rowBreak" ? -1 : row - this.rowOf(before.id) - 1;
      if (blankRowsAfter < 0) {
        // With another break in front, or no rows left to fill, the queued removal is dropped as
        // well and the old break survives.
        this.actions = [];
        return;
      }
    }
    const { allocation, actions } = allocateInkItem(this.sheet, paragraphId, wordId, this.allocateId());
    const indent =
      paragraphLeft === undefined
        ? settlement.indent
        : settlement.indent + paragraphLeft - marginLeft - this.sheet.paragraphs[paragraphId]!.indent;
    // Rekeying comes first, because the new break's key was chosen among the new keys.
    this.actions.push(...actions, {
      kind: "insertBreak",
      paragraphId,
      beforeId: wordId,
      allocation,
      blankRowsAfter,
      indent: Math.max(0, indent),
      inferred: settlement.kind === "soft",
      ...(settlement.hang && { hang: settlement.hang }),
    });
    this.isStartHandled = true;
  }

  /** Takes a word back up that only wrapped because the gap before it was a little too wide. */
  private shrinkWrappedGap(): InkSheet {
    const { sheet, wrapWidth } = this;
    const { wordId, row: writtenRow } = this.settlement;
    const layout = layoutInkSheet(sheet, wrapWidth);
    const row = layout.rows[layout.items.get(wordId)!.row]!;
    const last = layout.rows[writtenRow]?.itemIds.at(-1);
    const word = sheet.items[wordId]!;
    const hasWrapped = row.row === writtenRow + 1 && row.opening.kind === "soft" && row.itemIds[0] === wordId;
    if (!hasWrapped || !last || word.kind !== "word") return sheet;
    const { marginRight, lineHeight } = sheet.page;
    // The room left on the written row once the word's box is in. With a right limit of 760, a
    // last item ending at 700 and a box 50 wide, the gap is 10. At a line height of 40 it must be
    // at least 6, and it must be narrower than the present gap, or the gap wasn't what made the
    // word wrap.
    const gapBefore = wrapWidth - marginRight - layout.items.get(last)!.bounds.maxX - (word.box.end - word.box.start);
    if (gapBefore < MIN_TIGHT_GAP * lineHeight || gapBefore >= word.gapBefore) return sheet;
    this.actions.push({ kind: "setGap", id: wordId, gapBefore });
    this.flush();
    return this.sheet;
  }

  /**
   * Sees applied commands only; anything still queued has no effect on the row.
   */
  private rowOf(itemId: string): number {
    return layoutInkSheet(this.sheet, this.wrapWidth).items.get(itemId)!.row;
  }

  private flush(): void {
    const { sheet, actions, wrapWidth } = this;
    // Starts a new array instead of emptying the old one, which the run still holds for its
    // replay.
    this.actions = [];
    if (actions.length > 0) this.sheet = applyInkCommands(sheet, { expected: sheet, actions, wrapWidth }).sheet;
  }
}
