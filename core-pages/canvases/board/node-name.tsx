import { useEffect, useMemo, useReducer } from "react";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  FRAME_NODE,
  MINDMAP_NODE,
  PILE_NODE,
  SEARCH_WIDGET_NODE,
} from "../../../ui/records/canvas/constants";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import type { CanvasStoredNodeData } from "../contracts/node-data";
import { nodeNameId } from "../editor/canvas-editor";
import { canvasCardLabel } from "../piles/card-label";
import { useCanvasEditor } from "./editor-context";

const KINDS: Readonly<Record<string, string>> = {
  [AGGREGATE_WIDGET_NODE]: "Figures",
  [ANNOTATION_NODE]: "Text",
  [ARROW_NODE]: "Arrow",
  [FRAME_NODE]: "Frame",
  [MINDMAP_NODE]: "Mind map",
  [PILE_NODE]: "Pile",
  [SEARCH_WIDGET_NODE]: "Live search",
};

/** What a screen reader calls a node when it gets the focus. */
export function NodeName({ data }: { readonly data: CanvasStoredNodeData }) {
  const editor = useCanvasEditor();
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const { invalidationStore, props, canvasNodeType } = data;
  const target = useMemo(() => normalizeItemCardTarget(props["target"]), [props]);
  useEffect(() => invalidationStore.subscribe(target, redraw), [invalidationStore, target]);
  const { text, label } = props;
  const own = [text, label].find((value): value is string => typeof value === "string" && value !== "");
  const name = canvasCardLabel({ props }, (id) => editor.data.getFile(id)) || own || "";
  return (
    <span id={nodeNameId(data.canvasId, data.canvasNodeId)} hidden>
      {[KINDS[canvasNodeType] ?? "Card", name].filter(Boolean).join(": ")}
    </span>
  );
}
