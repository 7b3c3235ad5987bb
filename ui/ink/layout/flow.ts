import { INK_LIMITS } from "../../records/ink/constants";
import { InkFormatError } from "../../records/ink/errors";
import { type InkSheetOrder, inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkItem, InkPage, InkParagraph, InkRowBreak, InkSheet } from "../../records/ink/types";

/** How far a row's baseline lies below its top, of its height. */
export const INK_BASELINE = 0.8;

/** Where the flow of a paragraph stands after an item. Rows count from the top of the paragraph. */
export interface InkFlowState {
  readonly row: number;
  /** From the left margin to where a row starts that wraps. */
  readonly inset: number;
  /** Where the next item may start. */
  readonly end: number;
  /** Whether the row holds a word or a space. */
  readonly occupied: boolean;
  readonly previous: InkItem["kind"] | null;
  /** Whether an item had to wrap since a break last opened a row. */
  readonly wrapped: boolean;
}

export interface InkItemPosition {
  readonly x: number;
  readonly y: number;
  readonly row: number;
  readonly width: number;
}

export function initialFlowState({ indent, hang = 0 }: InkParagraph, { marginLeft }: InkPage): InkFlowState {
  return { row: 0, inset: indent + hang, end: marginLeft + indent, occupied: false, previous: null, wrapped: false };
}

/** The room between the margins for rows that are set in. */
export function inkUsableWidth({ marginLeft, marginRight }: InkPage, wrapWidth: number, inset = 0): number {
  return Math.max(0, wrapWidth - marginLeft - marginRight - inset);
}

// A person starts a new row because the paper ends, and the sheet records that as an inferred break with the width at
// which it was written. The two tests below decide when such a break is no more than that: then the writing flows on,
// as typed text does. Breaks that the person meant always open a row.

/** How much the room for writing may differ, in line heights, before handwriting reflows. */
const REFLOW_TOLERANCE = 0.25;

/** At another width rows end elsewhere, and a row whose words are gone isn't kept open. */
function dissolvesAtWidth(item: InkRowBreak, state: InkFlowState, page: InkPage, wrapWidth: number): boolean {
  if (!item.inferred) return false;
  const written = item.wrap ?? inkUsableWidth(page, wrapWidth);
  return !state.occupied || Math.abs(written - inkUsableWidth(page, wrapWidth)) > REFLOW_TOLERANCE * page.lineHeight;
}

/** Words that were pushed over the end of their row go on before those of the next one. */
function dissolvesInOverflow(item: InkRowBreak, state: InkFlowState): boolean {
  return item.inferred === true && state.wrapped;
}

/** Puts the next item of a paragraph in its place. */
export function placeInkItem(
  state: InkFlowState,
  item: InkItem,
  paragraph: InkParagraph,
  page: InkPage,
  wrapWidth: number,
): { readonly position: InkItemPosition; readonly state: InkFlowState } {
  if (item.kind !== "word" && state.previous === item.kind) {
    throw new InkFormatError("invalid-model", "Adjacent row breaks or spaces are not canonical");
  }
  const placed =
    item.kind === "rowBreak"
      ? placeBreak(state, item, paragraph, page, wrapWidth)
      : placeContent(state, item, page, wrapWidth);
  if (placed.state.row >= INK_LIMITS.rows) throw tooManyRows();
  return placed;
}

function placeBreak(state: InkFlowState, item: InkRowBreak, paragraph: InkParagraph, page: InkPage, wrapWidth: number) {
  const { row, end } = state;
  const indent = paragraph.indent + item.indent;
  const inset = indent + (item.hang ?? 0);
  const reflows = dissolvesAtWidth(item, state, page, wrapWidth);
  if (reflows || dissolvesInOverflow(item, state)) {
    return {
      position: { x: end, y: row * page.lineHeight, row, width: 0 },
      state: { ...state, inset, previous: item.kind, wrapped: reflows && state.wrapped },
    };
  }
  const next = row + 1 + item.blankRowsAfter;
  const left = page.marginLeft + indent;
  return {
    position: { x: left, y: next * page.lineHeight, row: next, width: 0 },
    state: { row: next, inset, end: left, occupied: false, previous: item.kind, wrapped: false },
  };
}

function placeContent(state: InkFlowState, item: Exclude<InkItem, InkRowBreak>, page: InkPage, wrapWidth: number) {
  const width =
    item.kind === "word"
      ? item.box.end - item.box.start
      : Math.min(item.width, inkUsableWidth(page, wrapWidth, state.inset));
  let { row, end, wrapped } = state;
  let gap = state.occupied ? item.gapBefore : 0;
  if (state.occupied && end + gap + width > wrapWidth - page.marginRight) {
    row += 1;
    end = page.marginLeft + state.inset;
    gap = 0;
    wrapped = true;
  }
  const left = end + gap;
  const baseline = (row + INK_BASELINE) * page.lineHeight;
  const position =
    item.kind === "word"
      ? { x: left - item.box.start, y: baseline + item.baselineOffset, row, width }
      : { x: left, y: baseline, row, width };
  return {
    position,
    state: { row, inset: state.inset, end: left + width, occupied: true, previous: item.kind, wrapped },
  };
}

/** Walks the whole flow of a sheet and tells where everything stands. Gives the number of rows. */
export function walkInkFlow(
  sheet: InkSheet,
  wrapWidth: number,
  callbacks: {
    readonly paragraph: (paragraph: InkParagraph, position: { readonly x: number; readonly y: number }) => void;
    readonly item: (item: InkItem, position: InkItemPosition) => void;
  },
  order: Pick<InkSheetOrder, "paragraphs" | "items"> = inkSheetOrder(sheet),
): number {
  const { page } = sheet;
  let start = 0;
  for (const paragraph of order.paragraphs) {
    let state = initialFlowState(paragraph, page);
    const top = start * page.lineHeight;
    callbacks.paragraph(paragraph, { x: state.end, y: top });
    for (const item of order.items(paragraph.id)) {
      const placed = placeInkItem(state, item, paragraph, page, wrapWidth);
      const { x, y, row, width } = placed.position;
      callbacks.item(item, { x, y: y + top, row: row + start, width });
      state = placed.state;
    }
    start += state.row + 1;
    if (start > INK_LIMITS.rows) throw tooManyRows();
  }
  return start;
}

export function tooManyRows(): InkFormatError {
  return new InkFormatError("too-large", "Ink ruled-row limit exceeded");
}
