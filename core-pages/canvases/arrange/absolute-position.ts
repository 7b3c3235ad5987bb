import type { CanvasFlowNode } from "../../../ui/records/canvas/flow";
import type { CanvasPoint } from "../../../ui/records/canvas/types";

type PlacedNode = Pick<CanvasFlowNode, "id" | "position"> & { readonly parentId?: string };

/** Where a node of the canvas component lies on the canvas: its own position counts from its parent's. */
export function absoluteNodePosition(node: PlacedNode, nodesById: ReadonlyMap<string, PlacedNode>): CanvasPoint {
  const seen = new Set<string>();
  let [x, y] = [0, 0];
  for (let current: PlacedNode | undefined = node; current && !seen.has(current.id); ) {
    seen.add(current.id);
    x += finiteOrZero(current.position?.x);
    y += finiteOrZero(current.position?.y);
    current = current.parentId === undefined ? undefined : nodesById.get(current.parentId);
  }
  return { x, y };
}

function finiteOrZero(value: number | undefined): number {
  return Number.isFinite(value) ? value! : 0;
}
