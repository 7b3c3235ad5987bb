import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkFigure, InkPointSample } from "../../records/ink/types";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import { boundsMeet, growBounds } from "../geometry/bounds";
import type { InkSettlementContext, InkSettlementWord } from "./context";
import type { InkIdAllocator } from "./indentation";
import { keysBefore } from "./new-word";
import { rowAnchor } from "./stroke-targets";
import type { InkTrajectorySnapshot } from "./trajectory";

/** How near a stroke must be to a drawing to belong to it, in line heights. */
const DRAWING_REACH = 0.3;

/** The drawing that a stroke belongs to: the latest near it, or a new one that moves with the line where it stands. */
export function planDrawnStroke(
  context: InkSettlementContext,
  { bounds, medianRow, lineHeight }: InkTrajectorySnapshot,
  allocateId: InkIdAllocator,
): { readonly id: string; readonly origin: InkPoint; readonly figure?: InkFigure } {
  const { layout, sheet } = context;
  const { figures } = inkSheetOrder(sheet);
  const reach = growBounds(bounds, DRAWING_REACH * lineHeight);
  const near = figures.findLast(({ id }) => {
    const ink = layout.ownerBounds.get(id);
    return ink && boundsMeet(ink, reach);
  });
  if (near) return { id: near.id, origin: layout.origins.get(near.id)! };

  const id = allocateId("drawing");
  const origin = { x: bounds.minX, y: bounds.minY };
  const target = rowAnchor(context, medianRow);
  const { x, y } = layout.origins.get(target.id)!;
  const orderKey = keysBefore(figures, null, 1)?.[0] ?? "z";
  const anchor = { kind: "flow", target, dx: origin.x - x, dy: origin.y - y } as const;
  return { id, origin, figure: { id, orderKey, anchor } };
}

/** A part of a highlight, and the word that takes it along. */
export interface HighlightPart {
  readonly word: InkSettlementWord;
  readonly samples: readonly InkPointSample[];
}

/** How much of a word a highlight has to cover to be its, too. */
const HIGHLIGHTED = 0.3;

/** Cuts a highlight between the words that it covers, so that each keeps its part wherever it goes. */
export function planHighlight(
  context: InkSettlementContext,
  bounds: InkBounds,
  samples: readonly InkPointSample[],
): readonly HighlightPart[] {
  const main = findHighlighted(context, bounds);
  if (!main) return [];
  const { itemIds } = context.layout.rows[main.row]!;
  const isHighlighted = (word: InkSettlementWord) =>
    word.id === main.id || overlap(word.bounds, bounds) >= HIGHLIGHTED * (word.bounds.maxX - word.bounds.minX);
  const words = itemIds
    .flatMap((id) => context.word(id) ?? [])
    .filter(isHighlighted)
    .sort((a, b) => a.bounds.minX - b.bounds.minX);
  const edges = words.slice(1).map((word, at) => (words[at]!.bounds.maxX + word.bounds.minX) / 2);
  return cutAt(samples, edges).map(({ zone, samples: part }) => ({ word: words[zone]!, samples: part }));
}

/** The word that a highlight covers most. */
function findHighlighted(context: InkSettlementContext, bounds: InkBounds): InkSettlementWord | null {
  const { layout, page } = context;
  const rowAt = (y: number) => Math.max(0, Math.floor(y / page.lineHeight));
  let best: InkSettlementWord | null = null;
  let most = 0;
  for (let row = rowAt(bounds.minY); row <= rowAt(bounds.maxY) && row < layout.rows.length; row++) {
    for (const id of layout.rows[row]!.itemIds) {
      const candidate = context.word(id);
      if (!candidate) continue;
      const { minY, maxY } = candidate.bounds;
      const width = overlap(candidate.bounds, bounds);
      const height = Math.min(maxY, bounds.maxY) - Math.max(minY, bounds.minY);
      if (width < 0 || height < 0 || (best && width <= most)) continue;
      best = candidate;
      most = width;
    }
  }
  return best;
}

/** Below 0 for what stands beside each other. */
function overlap(a: InkBounds, b: InkBounds): number {
  return Math.min(a.maxX, b.maxX) - Math.max(a.minX, b.minX);
}

/** The runs of samples between upright lines. Where the pen crosses one, both runs have a sample. */
function cutAt(
  samples: readonly InkPointSample[],
  edges: readonly number[],
): readonly { readonly zone: number; readonly samples: readonly InkPointSample[] }[] {
  const zoneOf = (x: number) => edges.filter((edge) => edge <= x).length;
  let part = { zone: zoneOf(samples[0]!.x), samples: [samples[0]!] };
  const parts = [part];
  for (let at = 1; at < samples.length; at++) {
    const [from, to] = [samples[at - 1]!, samples[at]!];
    const zone = zoneOf(to.x);
    while (part.zone !== zone) {
      const next = part.zone < zone ? part.zone + 1 : part.zone - 1;
      const edge = edges[Math.min(part.zone, next)]!;
      const crossing = between(from, to, (edge - from.x) / (to.x - from.x));
      part.samples.push(crossing);
      part = { zone: next, samples: [crossing] };
      parts.push(part);
    }
    part.samples.push(to);
  }
  return parts;
}

function between(from: InkPointSample, to: InkPointSample, share: number): InkPointSample {
  const mix = (a: number, b: number) => a + (b - a) * share;
  return {
    ...from,
    x: mix(from.x, to.x),
    y: mix(from.y, to.y),
    pressure: mix(from.pressure, to.pressure),
    timeMs: mix(from.timeMs, to.timeMs),
  };
}
