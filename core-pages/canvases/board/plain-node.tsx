import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { CanvasNodeShell } from "../palettes/node-shell";

/** A card of a kind that this version doesn't know. It can be moved, and keeps all it holds. */
export function PlainNode({ data }: CanvasNodeComponentProps) {
  return (
    <CanvasNodeShell nodeType={data.canvasNodeType} nodeData={data} className="canvas-plain-node">
      <p>This card needs a newer version of Quimbel.</p>
      <p className="canvas-plain-node-type">{data.canvasNodeType}</p>
    </CanvasNodeShell>
  );
}
