import { useMemo, useSyncExternalStore } from "react";
import type { MindmapLayout, MindmapLayoutEdge, MindmapLayoutNode } from "../contracts/layout";
import { isWithin, visibleWorldRect } from "../minimap/viewport";
import { ALL_DRAWN, type SurfaceSession } from "./surface-session";

const NOWHERE = "0 0 0 0";
const MOST_FAR = 12;

export interface DrawnMap {
  readonly nodes: readonly MindmapLayoutNode[];
  readonly edges: readonly MindmapLayoutEdge[];
}

/**
 * What is in view and a good way around it. A map of thousands would be slow to draw whole; what is drawn changes only
 * once the view has moved by a good part of itself.
 */
export function useDrawnMap(
  session: SurfaceSession,
  { nodes, edges }: MindmapLayout,
  keep: ReadonlySet<string | null>,
): DrawnMap {
  const isWhole = nodes.length <= ALL_DRAWN;
  const area = useSyncExternalStore(session.viewport.subscribe, () => (isWhole ? "" : areaAround(session)));
  return useMemo(() => {
    if (area === "") return { nodes, edges };
    // The frame isn't known yet, and most nodes have no size.
    if (area === NOWHERE) return { nodes: nodes.filter(({ id }) => keep.has(id)), edges: [] };
    const [minX = 0, minY = 0, maxX = 0, maxY = 0] = area.split(" ").map(Number);
    const drawn = nodes.filter((node) => keep.has(node.id) || isWithin(node, { minX, minY, maxX, maxY }));
    return { nodes: drawn, edges: edgesOf(drawn, edges) };
  }, [nodes, edges, area, keep]);
}

/**
 * The connectors of the nodes in view. All of a heading go together, as they share their way; but where they are thousands,
 * a few stand for those that lead out of sight. To find a way past everything on a long map takes its time for each.
 */
export function edgesOf(
  drawn: readonly Pick<MindmapLayoutNode, "id">[],
  edges: readonly MindmapLayoutEdge[],
): readonly MindmapLayoutEdge[] {
  const ids = new Set(drawn.map(({ id }) => id));
  const parents = new Set(edges.filter(({ source, target }) => ids.has(source) || ids.has(target)).map(sourceOf));
  const shared = edges.filter(({ source }) => parents.has(source));
  if (shared.length <= ALL_DRAWN) return shared;
  const far = shared.filter(({ target }) => !ids.has(target));
  const step = Math.ceil(far.length / MOST_FAR);
  const shown = new Set(far.filter((_, index) => index % step === 0));
  return shared.filter((edge) => ids.has(edge.target) || shown.has(edge));
}

function sourceOf({ source }: MindmapLayoutEdge): string {
  return source;
}

/** The view with up to half of itself around it, in steps: whoever jumps elsewhere waits until all of it is drawn. */
function areaAround(session: SurfaceSession): string {
  const view = visibleWorldRect(session.viewport.get(), session.state.frame);
  if (!view) return NOWHERE;
  const [left, right] = around(view.minX, view.maxX);
  const [top, bottom] = around(view.minY, view.maxY);
  return [left, top, right, bottom].join(" ");
}

function around(from: number, to: number): readonly [from: number, to: number] {
  const step = 2 ** Math.floor(Math.log2((to - from) / 4));
  return [(Math.floor(from / step) - 1) * step, (Math.ceil(to / step) + 1) * step];
}
