/*
 * Turns a sheet into a frozen layout of rows, item boxes, origins, bounds and a render index, and
 * reuses what it can of an earlier layout. Paragraphs flow first, each starting at the row where
 * the one before it ended. Drawings are then anchored to the resulting origins, and the render
 * index and overall bounds are built from both. A weak map ties each finished layout to the sheet,
 * blocks and maps behind it, so only a layout made here can serve as the earlier one.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkFormatError } from "../../records/ink/errors";
import { SharedMap } from "../../records/ink/shared-map";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { inkTableIds } from "../../records/ink/sheet-versions";
import type { InkFigure, InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkItemLayout, InkLayout, InkParagraphLayout, InkSheetRow } from "../contracts/layout";
import { uniteBounds } from "../geometry/bounds";
import { buildInkRenderIndex, inkIndexBounds } from "../geometry/render-index";
import { tooManyRows } from "./flow";
import { type InkFlowStep, type InkParagraphBlock, layoutInkParagraph, leftOf } from "./paragraph";

/**
 * A block counts rows from its own top, so it can be kept whole while its paragraph moves up or
 * down; only the start row changes.
 */
interface PlacedBlock {
  readonly block: InkParagraphBlock;
  readonly startRow: number;
}

/**
 * The blocks keep the flow state before and after each step, which is what lets a later build
 * resume in the middle of a paragraph.
 */
interface Memory {
  readonly sheet: InkSheet;
  readonly blocks: ReadonlyMap<string, PlacedBlock>;
  readonly items: SharedMap<InkItemLayout>;
  readonly origins: SharedMap<InkPoint>;
}

const memories = new WeakMap<InkLayout, Memory>();

/** Far beyond the longest page, so that no page that can be written is refused. */
const FARTHEST = 4 * INK_LIMITS.coordinate;

/** Lays a sheet out. What stands as it stood in an earlier layout, of this or another sheet, is taken from there. */
export function buildInkLayout(sheet: InkSheet, wrapWidth: number, previous?: InkLayout | null): InkLayout {
  validateInkSheet(sheet);
  // Phrased as a negated range so that NaN, which fails both comparisons, is refused as well.
  if (!(wrapWidth > 0 && wrapWidth <= INK_LIMITS.coordinate)) {
    throw new InkFormatError("invalid-geometry", "Expected a bounded positive wrap width");
  }
  const known = previous ? memories.get(previous) : null;
  if (previous && !known) throw new InkFormatError("invalid-geometry", "Expected an ink layout snapshot");
  // The caller gets the identical object back here, not an equal copy.
  if (previous && known?.sheet === sheet && previous.wrapWidth === wrapWidth) return previous;

  const { page } = sheet;
  // If one of these four values differs, no paragraph is reused, though the earlier render index
  // is still handed on below. Without an earlier layout the first comparison already fails, so
  // `known!` is not reached.
  const isSameFrame =
    previous?.wrapWidth === wrapWidth &&
    known!.sheet.page.marginLeft === page.marginLeft &&
    known!.sheet.page.marginRight === page.marginRight &&
    known!.sheet.page.lineHeight === page.lineHeight;
  const flow = placeParagraphs(sheet, wrapWidth, isSameFrame ? previous : null, known ?? null);

  const order = inkSheetOrder(sheet);
  // Drawings have to wait for the flow, because one anchored to an item or paragraph stands at an
  // offset from that owner's new origin.
  const drawings = order.figures.map((figure) => [figure.id, figureOrigin(figure, flow.origins)] as const);
  const origins = flow.origins.with(new Map(drawings));
  const renderIndex = buildInkRenderIndex(sheet, origins, previous?.renderIndex);
  const { ownerBounds, inkBounds } = inkIndexBounds(renderIndex);

  const height = flow.rowCount * page.lineHeight;
  // Uniting with the ruled area keeps the bounds from shrinking to the writing: three rows of 100
  // at a width of 1000 cover at least 1000 by 300.
  const flowBounds = uniteBounds(flow.bounds, { minX: 0, minY: 0, maxX: wrapWidth, maxY: height });
  const bounds = inkBounds ? uniteBounds(flowBounds, inkBounds) : flowBounds;
  // Negating the minima turns reach to the left and above into positive distances, so one maximum
  // tests all four sides. A NaN among them also ends in the error.
  if (!(Math.max(-bounds.minX, -bounds.minY, bounds.maxX, bounds.maxY) <= FARTHEST)) {
    throw new InkFormatError("invalid-geometry", "Ink lies too far outside the page");
  }
  const { rowCount, paragraphs, rows, items, stats } = flow;
  const result = { wrapWidth, rowCount, height, paragraphs, rows, items, origins, ownerBounds };
  const layout = Object.freeze({ ...result, flowBounds, inkBounds, bounds, renderIndex, stats });
  memories.set(layout, { sheet, blocks: flow.blocks, items, origins });
  return layout;
}

/** Where a drawing stands, given where everything else does. */
export function figureOrigin({ anchor }: InkFigure, origins: ReadonlyMap<string, InkPoint>): InkPoint {
  if (anchor.kind === "sheet") return { x: anchor.x, y: anchor.y };
  const target = origins.get(anchor.target.id);
  if (!target) throw new InkFormatError("invalid-geometry", "Missing layout owner origin");
  return { x: target.x + anchor.dx, y: target.y + anchor.dy };
}

/** Places all paragraphs. With a previous layout of the same frame only what differs from it is computed. */
function placeParagraphs(sheet: InkSheet, wrapWidth: number, previous: InkLayout | null, known: Memory | null) {
  const { page } = sheet;
  const order = inkSheetOrder(sheet);
  const blocks = new Map<string, PlacedBlock>();
  const paragraphs: InkParagraphLayout[] = [];
  const changes: { readonly id: string; readonly startRow: number; readonly steps: readonly InkFlowStep[] }[] = [];
  const gone: string[] = [];
  const rows: InkSheetRow[] = [];
  let startRow = 0;
  let [recomputedItems, reusedParagraphs, reusedRows] = [0, 0, 0];
  let bounds: InkBounds | null = null;
  order.paragraphs.forEach((paragraph, at) => {
    const { id } = paragraph;
    const old = previous ? (known!.blocks.get(id) ?? null) : null;
    const result = layoutInkParagraph(paragraph, order.items(id), page, wrapWidth, old?.block ?? null);
    const { block, changed } = result;
    // Rows are absolute on the sheet, so one extra row in an earlier paragraph makes this false
    // for those below, even where their blocks are reused.
    const isSameStart = old?.startRow === startRow;
    const isSame = block === old?.block;
    blocks.set(id, isSame && isSameStart ? old! : { block, startRow });
    recomputedItems += changed[1] - changed[0];
    reusedRows += result.reusedRows;
    if (isSame) reusedParagraphs += 1;

    // A block that gave its frame up shares no step with the old one.
    const [from, to] = isSameStart ? changed : [0, block.steps.length];
    // Steps after `to` are shared, so the old range ends equally far from its end. If the third of
    // five items goes and the flow converges at once, `changed` is [2, 2], `oldTo` is 5 - (4 - 2)
    // = 3, and just old step 2 is listed as gone.
    if (old && !isSame) {
      const oldSteps = old.block.steps;
      const oldTo = oldSteps.length - (block.steps.length - to);
      for (let step = from; step < oldTo; step++) gone.push(oldSteps[step]!.item.id);
    }
    if (!isSame || !isSameStart) changes.push({ id, startRow, steps: block.steps.slice(from, to) });

    const isSamePlace = isSameStart && previous!.paragraphs[at]?.id === id;
    paragraphs.push(
      isSame && isSamePlace
        ? previous!.paragraphs[at]!
        : { id, startRow, rowCount: block.rows.length, rows: block.rows },
    );
    const top = startRow * page.lineHeight;
    // Block rows become sheet rows by adding the start: at start row 4 with a line height of 100,
    // row 1 becomes row 5 with its top at 500. A row object that is unchanged at an unchanged
    // start keeps its earlier sheet row, and so its identity.
    block.rows.forEach((row, index) => {
      rows.push(
        isSameStart && old!.block.rows[index] === row
          ? previous!.rows[startRow + index]!
          : { ...row, row: row.row + startRow, top: row.top + top, baseline: row.baseline + top, paragraphId: id },
      );
    });
    const height = block.rows.length * page.lineHeight;
    // An empty paragraph still takes up a row, but its minX and maxX are infinite and must not
    // reach the bounds.
    if (block.steps.length > 0) {
      bounds = uniteBounds(bounds, { minX: block.minX, maxX: block.maxX, minY: top, maxY: top + height });
    }
    startRow += block.rows.length;
    if (startRow > INK_LIMITS.rows) throw tooManyRows();
  });

  // Collects the differences from the earlier maps; an undefined value marks an id as gone.
  const items = new Map<string, InkItemLayout | undefined>();
  const origins = new Map<string, InkPoint | undefined>();
  if (previous) {
    for (const [id, { block }] of known!.blocks) {
      if (blocks.has(id)) continue;
      gone.push(id);
      for (const { item } of block.steps) gone.push(item.id);
    }
    // These ids are dropped wholesale; `buildInkLayout` adds the origins of the present drawings
    // afterwards.
    if (known!.sheet.figures !== sheet.figures) gone.push(...inkTableIds(known!.sheet.figures));
    for (const id of gone) {
      items.set(id, undefined);
      origins.set(id, undefined);
    }
  }
  // Must run after the removals: an item that moved to another paragraph, or was merely placed
  // again, is listed as gone too, and its new position has to win.
  for (const { id, startRow: first, steps } of changes) {
    const top = first * page.lineHeight;
    origins.set(id, { x: page.marginLeft + sheet.paragraphs[id]!.indent, y: top });
    for (const step of steps) {
      const placed = placeItem(step, id, first, page.lineHeight);
      items.set(step.item.id, placed);
      origins.set(step.item.id, placed.origin);
    }
  }
  // Null when the frame changed, so the maps then start empty and no position from the old frame
  // survives.
  const before = previous ? memories.get(previous)! : null;
  const stats = { recomputedItems, reusedParagraphs, reusedRows };
  return {
    blocks,
    paragraphs,
    rows,
    items: (before?.items ?? SharedMap.of<InkItemLayout>(new Map())).with(items),
    origins: (before?.origins ?? SharedMap.of<InkPoint>(new Map())).with(origins),
    rowCount: startRow,
    bounds,
    stats,
  };
}

/**
 * Shifts a step from paragraph rows to sheet rows. The bounds span the full height of the row,
 * whatever the height of the ink, and begin at the item's left edge, which for a word can differ
 * from its origin.
 */
function placeItem(step: InkFlowStep, paragraphId: string, startRow: number, lineHeight: number): InkItemLayout {
  const { x, y, width } = step.position;
  const row = step.position.row + startRow;
  const minX = leftOf(step);
  return {
    id: step.item.id,
    paragraphId,
    row,
    origin: { x, y: y + startRow * lineHeight },
    width,
    bounds: { minX, minY: row * lineHeight, maxX: minX + width, maxY: (row + 1) * lineHeight },
  };
}
