import type { InkItem, InkPage, InkParagraph } from "../../records/ink/types";
import type { InkRow, InkRowEdge } from "../contracts/layout";
import { INK_BASELINE, type InkFlowState, type InkItemPosition, initialFlowState, placeInkItem } from "./flow";

/** One placed item, with the flow before and after it. */
export interface InkFlowStep {
  readonly item: InkItem;
  readonly before: InkFlowState;
  readonly position: InkItemPosition;
  readonly after: InkFlowState;
}

/** A paragraph in its rows, which count from its own top. */
export interface InkParagraphBlock {
  readonly paragraph: InkParagraph;
  readonly items: readonly InkItem[];
  readonly steps: readonly InkFlowStep[];
  readonly rows: readonly InkRow[];
  /** From the left of the leftmost item to the right of the rightmost. */
  readonly minX: number;
  readonly maxX: number;
}

export interface InkParagraphResult {
  readonly block: InkParagraphBlock;
  /** The steps that aren't those of the previous block: from one index up to another. */
  readonly changed: readonly [from: number, to: number];
  readonly reusedRows: number;
}

/** Lays a paragraph out, from the first item that changed to where the flow is again as it was. */
export function layoutInkParagraph(
  paragraph: InkParagraph,
  items: readonly InkItem[],
  page: InkPage,
  wrapWidth: number,
  known: InkParagraphBlock | null,
): InkParagraphResult {
  if (known?.paragraph === paragraph && known.items === items) {
    return { block: known, changed: [0, 0], reusedRows: known.rows.length };
  }
  const isSameFrame = known?.paragraph.indent === paragraph.indent && known.paragraph.hang === paragraph.hang;
  const previous = isSameFrame ? known : null;
  const old = previous?.items ?? [];
  const limit = Math.min(old.length, items.length);
  let prefix = 0;
  while (prefix < limit && old[prefix] === items[prefix]) prefix += 1;
  let suffix = 0;
  while (suffix < limit - prefix && old[old.length - 1 - suffix] === items[items.length - 1 - suffix]) suffix += 1;

  const steps = previous ? previous.steps.slice(0, prefix) : [];
  let state = steps.at(-1)?.after ?? initialFlowState(paragraph, page);
  const firstRow = state.row;
  let convergedAt = items.length;
  for (let at = prefix; at < items.length; at++) {
    const oldAt = at + old.length - items.length;
    if (previous && at >= items.length - suffix && isSameState(previous.steps[oldAt]!.before, state)) {
      convergedAt = at;
      for (let rest = oldAt; rest < old.length; rest++) steps.push(previous.steps[rest]!);
      break;
    }
    const placed = placeInkItem(state, items[at]!, paragraph, page, wrapWidth);
    steps.push({ item: items[at]!, before: state, position: placed.position, after: placed.state });
    state = placed.state;
  }
  const { rows, reusedRows } = buildInkParagraphRows(
    paragraph,
    steps,
    page,
    wrapWidth,
    previous && { rows: previous.rows, firstRow, prefix, convergedAt },
  );
  let [minX, maxX] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const step of steps) {
    const left = leftOf(step);
    minX = Math.min(minX, left);
    maxX = Math.max(maxX, left + step.position.width);
  }
  return { block: { paragraph, items, steps, rows, minX, maxX }, changed: [prefix, convergedAt], reusedRows };
}

/** Where an item begins: the origin of a word may lie inside it. */
export function leftOf({ item, position }: Pick<InkFlowStep, "item" | "position">): number {
  return position.x + (item.kind === "word" ? item.box.start : 0);
}

function isSameState(a: InkFlowState, b: InkFlowState): boolean {
  return (
    a.row === b.row &&
    a.inset === b.inset &&
    a.end === b.end &&
    a.occupied === b.occupied &&
    a.previous === b.previous &&
    a.wrapped === b.wrapped
  );
}

interface KnownRows {
  readonly rows: readonly InkRow[];
  /** Rows above it hold only steps that are as they were. */
  readonly firstRow: number;
  /** How many steps are as they were, from the start, and from which one they are again. */
  readonly prefix: number;
  readonly convergedAt: number;
}

type OpenRow = Pick<InkRow, "row" | "left" | "wrapLeft" | "opening"> & { readonly itemIds: string[] };

function buildInkParagraphRows(
  paragraph: InkParagraph,
  steps: readonly InkFlowStep[],
  page: InkPage,
  wrapWidth: number,
  known: KnownRows | null,
): { readonly rows: readonly InkRow[]; readonly reusedRows: number } {
  const { lineHeight, marginLeft, marginRight } = page;
  const edge: InkRowEdge = { kind: "paragraph", id: paragraph.id };
  const rows: InkRow[] = known ? known.rows.slice(0, known.firstRow) : [];
  const reusedRows = rows.length;
  const close = (open: Omit<InkRow, "top" | "baseline" | "width" | "ending">, ending: InkRowEdge) => {
    const top = open.row * lineHeight;
    const baseline = (open.row + INK_BASELINE) * lineHeight;
    rows.push({ ...open, top, baseline, width: wrapWidth - marginRight - open.left, ending });
  };

  let row: OpenRow;
  let start = 0;
  if (known) {
    // The row in which the change begins opens as it did.
    start = known.prefix;
    while (start > 0 && steps[start - 1]!.position.row === known.firstRow) start -= 1;
    const { left, wrapLeft, opening } = known.rows[known.firstRow]!;
    const itemIds = steps.slice(start, known.prefix).filter(({ item }) => item.kind !== "rowBreak");
    row = { row: known.firstRow, left, wrapLeft, opening, itemIds: itemIds.map(({ item }) => item.id) };
    start = known.prefix;
  } else {
    const left = marginLeft + paragraph.indent;
    row = { row: 0, left, wrapLeft: left + (paragraph.hang ?? 0), opening: edge, itemIds: [] };
  }
  for (let at = start; at < steps.length; at++) {
    const { item, before, position, after } = steps[at]!;
    if (position.row > before.row) {
      const ending: InkRowEdge = { kind: item.kind === "rowBreak" ? "break" : "soft", id: item.id };
      close(row, ending);
      if (known && at >= known.convergedAt) {
        const rest = known.rows.slice(rows.length);
        return { rows: rows.concat(rest), reusedRows: reusedRows + rest.length };
      }
      const left = item.kind === "rowBreak" ? position.x : marginLeft + before.inset;
      const wrapLeft = marginLeft + after.inset;
      const blank: InkRowEdge = { kind: "blank", id: item.id };
      for (let empty = before.row + 1; empty < position.row; empty++) {
        close({ row: empty, left, wrapLeft, opening: blank, itemIds: [] }, blank);
      }
      row = { row: position.row, left, wrapLeft, opening: ending, itemIds: [] };
    }
    if (item.kind !== "rowBreak") row.itemIds.push(item.id);
  }
  close(row, edge);
  return { rows, reusedRows };
}
