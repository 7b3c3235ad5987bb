/*
 * Tidies the draft sheet once a command has changed it, in three steps that share one command
 * context. The first merges neighbouring spaces and row breaks, the second gives drawings a new
 * anchor when their target has gone, and the third recomputes stroke translations from remembered
 * page positions. The last two walk the draft flow to learn where things now stand, so they need
 * items that no longer change. Reframing also reads figure anchors, so it relies on drawings being
 * tied to targets that still exist.
 */
import { InkCommandError } from "../../records/ink/errors";
import { compareInkSiblings } from "../../records/ink/order-keys";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkAnchor, InkFigure, InkItem } from "../../records/ink/types";
import type { InkPoint } from "../contracts/geometry";
import { walkInkFlow } from "../layout/flow";
import { figureOrigin } from "../layout/layout-sheet";
import type { InkCommandContext } from "./context";
import { withoutInference } from "./row-commands";

// What follows every command, whatever it was.

/** Joins spaces and breaks that the command left side by side. */
export function canonicaliseFlow(context: InkCommandContext): void {
  for (const paragraphId of context.affected) {
    // Starts empty for each paragraph, so a break that ends one paragraph is not merged with one
    // that opens the next.
    let kept: InkItem | null = null;
    for (const item of context.order.items(paragraphId)) {
      const joined: InkItem | null = kept && joinInkNeighbours(kept, item);
      if (joined) {
        // The merged record keeps the first item's id and the second is deleted. As it then
        // becomes the kept item, a run of three spaces collapses into the first.
        context.draft.put("items", joined.id, joined);
        context.draft.put("items", item.id, null);
      }
      kept = joined ?? item;
    }
  }
}

/** What two spaces or breaks become that stand side by side; null for any others. */
export function joinInkNeighbours(first: InkItem, second: InkItem): InkItem | null {
  if (first.kind === "space" && second.kind === "space") {
    // The second gap lies between the two spaces, so it turns into width: widths 10 and 20 with a
    // gap of 3 give 33. The first gap stays as it was.
    return { ...first, width: first.width + second.gapBefore + second.width };
  }
  if (first.kind !== "rowBreak" || second.kind !== "rowBreak") return null;
  const { hang: _, ...rest } = withoutInference(first);
  // The row between the two breaks turns into a blank row, hence the extra one: 1 and 2 blank rows
  // give 4.
  const blankRowsAfter = first.blankRowsAfter + 1 + second.blankRowsAfter;
  // The row below the pair was opened by the second break, so its indent and hang win. A missing
  // or zero hang leaves the field out.
  return { ...rest, blankRowsAfter, indent: second.indent, ...(second.hang && { hang: second.hang }) };
}

/** Ties drawings anew whose item or paragraph is gone, so that they stay where they are. Tells whether there were any. */
export function reanchorOrphanFigures(context: InkCommandContext): boolean {
  const { draft, sheet } = context;
  const orphans = context.order.figures.filter(
    ({ anchor }) =>
      anchor.kind === "flow" &&
      !inkRecord(draft.sheet.items, anchor.target.id) &&
      !inkRecord(draft.sheet.paragraphs, anchor.target.id),
  );
  if (orphans.length === 0) return false;
  const positions = flowPositions(context);
  // Every item by where it stood before the command.
  const places = Object.values(draft.sheet.items)
    .map((item) => {
      // An item the command created has no earlier record, so its draft record and draft paragraph
      // stand in.
      const record = inkRecord(sheet.items, item.id) ?? item;
      const paragraph = inkRecord(sheet.paragraphs, record.paragraphId) ?? draft.sheet.paragraphs[item.paragraphId]!;
      return { id: item.id, record, paragraph };
    })
    .sort((a, b) => compareInkSiblings(a.paragraph, b.paragraph) || compareInkSiblings(a.record, b.record));
  for (const figure of orphans) {
    draft.put("figures", figure.id, { ...figure, anchor: findAnchor(context, figure, positions, places) });
  }
  return true;
}

/**
 * Looks up the lost target in the sheet from before the command, then picks the closest surviving
 * neighbour in that old order. The figure's origin is turned into an offset from the neighbour's
 * new position, so the drawing does not move.
 */
function findAnchor(
  context: InkCommandContext,
  { id, anchor }: InkFigure,
  positions: ReadonlyMap<string, InkPoint>,
  places: readonly { readonly id: string; readonly record: InkItem; readonly paragraph: InkItemParagraph }[],
): InkAnchor {
  const { sheet } = context;
  const targetId = anchor.kind === "flow" ? anchor.target.id : "";
  const target = inkRecord(sheet.items, targetId);
  const paragraph = inkRecord(sheet.paragraphs, target?.paragraphId ?? targetId);
  const origin = context.originOf(id);
  if (!paragraph || !origin) throw new InkCommandError("A new figure must have an existing anchor target");
  const isBefore = (place: (typeof places)[number]) => {
    const order = compareInkSiblings(place.paragraph, paragraph);
    // When the target was a paragraph there is no item to compare with, so only items of earlier
    // paragraphs count as before it.
    return order < 0 || (order === 0 && target !== null && compareInkSiblings(place.record, target) < 0);
  };
  const neighbour = places.findLast(isBefore) ?? places[0];
  const { paragraphs } = context.order;
  // Matters only when no items are left at all. A lost item's own paragraph comes first if it
  // survives, then the nearest earlier one, then the first on the sheet.
  const remaining =
    paragraphs.find((other) => target && other.id === paragraph.id) ??
    paragraphs.findLast((other) => compareInkSiblings(other, paragraph) < 0) ??
    paragraphs[0];
  const newTarget = neighbour
    ? ({ kind: "item", id: neighbour.id } as const)
    : remaining && ({ kind: "paragraph", id: remaining.id } as const);
  const position = newTarget && positions.get(newTarget.id);
  // With nothing left in the flow to hold on to, the drawing is tied to the sheet at its page
  // position.
  if (!position) return { kind: "sheet", x: origin.x, y: origin.y };
  // An origin at (120, 80) and a target now at (100, 50) give dx 20 and dy 30.
  return { kind: "flow", target: newTarget, dx: origin.x - position.x, dy: origin.y - position.y };
}

type InkItemParagraph = { readonly id: string; readonly orderKey: string };

/** Leaves strokes where they are on the page that got a new owner. Tells whether there were any. */
export function reframeStrokes(context: InkCommandContext): boolean {
  const { draft, reframes } = context;
  if (reframes.size === 0) return false;
  const origins = flowPositions(context);
  // Strokes may belong to a figure as well as to an item, so figure origins join the same map.
  // They are derived from the flow positions already in it.
  for (const figure of context.order.figures) origins.set(figure.id, figureOrigin(figure, origins));
  for (const [id, position] of reframes) {
    const placement = inkRecord(draft.sheet.placements, id);
    // A stroke whose placement is no longer in the draft has nothing left to reframe.
    if (!placement) continue;
    const origin = origins.get(placement.owner.id);
    if (!origin) throw new InkCommandError("Regrouping has no valid target frame");
    const translation = { x: position.x - origin.x, y: position.y - origin.y };
    draft.put("placements", id, { ...placement, translation });
  }
  return true;
}

/**
 * Paragraphs and items share one map, which works only as long as their ids do not collide.
 */
function flowPositions({ draft, wrapWidth, order }: InkCommandContext): Map<string, InkPoint> {
  const positions = new Map<string, InkPoint>();
  const set = ({ id }: { readonly id: string }, { x, y }: InkPoint) => void positions.set(id, { x, y });
  walkInkFlow(draft.sheet, wrapWidth, { paragraph: set, item: set }, order);
  return positions;
}
