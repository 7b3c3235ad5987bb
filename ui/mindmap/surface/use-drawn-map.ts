import { useMemo, useSyncExternalStore } from "react";
import type { MindmapLayout, MindmapLayoutEdge, MindmapLayoutNode } from "../contracts/layout";
import { visibleWorldRect } from "../minimap/viewport";
import { ALL_DRAWN, type SurfaceSession } from "./surface-session";

const NOWHERE = "0 0 0 0";
const MOST_FAR = 24;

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

/** The view with half of itself around it, in steps. */
function areaAround(session: SurfaceSession): string {
  const view = visibleWorldRect(session.viewport.get(), session.state.frame);
  if (!view) return NOWHERE;
  const step = 2 ** Math.ceil(Math.log2(Math.max(view.maxX - view.minX, view.maxY - view.minY) / 2));
  const low = (value: number) => (Math.floor(value / step) - 1) * step;
  const high = (value: number) => (Math.ceil(value / step) + 1) * step;
  return [low(view.minX), low(view.minY), high(view.maxX), high(view.maxY)].join(" ");
}
