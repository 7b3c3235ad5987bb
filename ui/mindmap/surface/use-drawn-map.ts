import { useMemo, useSyncExternalStore } from "react";
import type { MindmapLayout, MindmapLayoutEdge, MindmapLayoutNode } from "../contracts/layout";
import { visibleWorldRect } from "../minimap/viewport";
import { ALL_DRAWN, type SurfaceSession } from "./surface-session";

const NOWHERE = "0 0 0 0";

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
    const [left = 0, top = 0, right = 0, bottom = 0] = area.split(" ").map(Number);
    const drawn = nodes.filter(
      ({ id, x, y, width, height }) =>
        keep.has(id) || (x < right && y < bottom && x + width > left && y + height > top),
    );
    // All connectors of a heading go together: they share their way.
    const ids = new Set(drawn.map(({ id }) => id));
    const parents = new Set(edges.filter(({ source, target }) => ids.has(source) || ids.has(target)).map(sourceOf));
    return { nodes: drawn, edges: edges.filter(({ source }) => parents.has(source)) };
  }, [nodes, edges, area, keep]);
}

function sourceOf({ source }: MindmapLayoutEdge): string {
  return source;
}

/** The view with half of itself around it, in steps. */
function areaAround(session: SurfaceSession): string {
  const view = visibleWorldRect(session.viewport.get(), session.state.frame);
  if (!view) return NOWHERE;
  const step = 2 ** Math.ceil(Math.log2(Math.max(view.maxX - view.minX, view.maxY - view.minY) / 2));
  const low = (value: number) => (Math.floor(value / step) - 1) * step;
  const high = (value: number) => (Math.ceil(value / step) + 1) * step;
  return [low(view.minX), low(view.minY), high(view.maxX), high(view.maxY)].join(" ");
}
