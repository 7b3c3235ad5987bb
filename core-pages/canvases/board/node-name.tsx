/*
 * Renders a hidden element whose text names a node by its kind and, where there is one, its label,
 * as in "Frame: Plans". Its id comes from the canvas and node ids, so that the node's element can
 * refer to it. A node type without an entry in the table is called a card, and without a name the
 * kind stands alone, with no colon.
 */
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  FRAME_NODE,
  MINDMAP_NODE,
  PILE_NODE,
  SEARCH_WIDGET_NODE,
} from "../../../ui/records/canvas/constants";
import { cardNoteId } from "../arrange/sort-keys";
import type { CanvasStoredNodeData } from "../contracts/node-data";
import { nodeNameId } from "../editor/canvas-editor";
import { canvasCardLabel } from "../piles/card-label";
import { useNoteTitle } from "./use-note-title";

const KINDS: Readonly<Record<string, string>> = {
  [AGGREGATE_WIDGET_NODE]: "Aggregate",
  [ANNOTATION_NODE]: "Text",
  [ARROW_NODE]: "Arrow",
  [FRAME_NODE]: "Frame",
  [MINDMAP_NODE]: "Mind map",
  [PILE_NODE]: "Pile",
  [SEARCH_WIDGET_NODE]: "Live search",
};

/** What a screen reader calls a node when it gets the focus. */
export function NodeName({ data }: { readonly data: CanvasStoredNodeData }) {
  const { props, canvasNodeType } = data;
  const title = useNoteTitle(data, cardNoteId({ props }));
  const { text, label } = props;
  const own = [text, label].find((value): value is string => typeof value === "string" && value !== "");
  // An empty label falls through to the node's own text, hence || and not ??.
  const name = canvasCardLabel({ props }, () => (title === null ? null : { title })) || own || "";
  return (
    <span id={nodeNameId(data.canvasId, data.canvasNodeId)} hidden>
      {[KINDS[canvasNodeType] ?? "Card", name].filter(Boolean).join(": ")}
    </span>
  );
}
