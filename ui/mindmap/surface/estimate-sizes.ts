import type { MindmapLayoutNode, MindmapMeasuredSize } from "../contracts/layout";
import { LabelEstimator } from "./label-estimator";
import { ALL_DRAWN } from "./surface-session";

/** About the sizes that the nodes of a large map will have, before it is drawn. A small one is soon measured whole. */
export function estimateSizes(
  nodes: readonly MindmapLayoutNode[],
): readonly (readonly [id: string, size: MindmapMeasuredSize])[] {
  if (nodes.length <= ALL_DRAWN) return [];
  const root = document.createElement("div");
  root.className = "canvas-mindmap-surface";
  root.style.cssText = "position:fixed;visibility:hidden";
  document.body.append(root);
  const estimator = new LabelEstimator(root);
  const sizes = nodes.map((node) => [node.id, estimator.sizeOf(node)] as const);
  root.remove();
  return sizes;
}
