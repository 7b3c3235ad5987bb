import type { NodeProps } from "@xyflow/react";
import { memo, useMemo } from "react";
import { asPlainObject } from "../../../shared/json/values";
import { ANNOTATION_NODE, ARROW_NODE, FRAME_NODE, PILE_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import { hexColorOr } from "../../../ui/records/item-card/colors";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasBoardNode, CanvasNodeComponentProps, CanvasNodeData } from "../contracts/node-data";
import { nodeIndex } from "../editor/node-index";
import { canvasCardLabel } from "../piles/card-label";
import { useDrawingTurn } from "./drawing-turns";
import { useCanvasEditor } from "./editor-context";
import { NodeName } from "./node-name";
import { NODE_COMPONENTS } from "./node-types";
import { PlainNode } from "./plain-node";
import { steppedZoom } from "./presentation";
import { useBoardNodes, useBoardView } from "./use-board";

/** Below this nothing on a card can be read, nor its handles be told apart. */
const FAR_ZOOM = 0.2;
const DRAWN_FROM_AFAR: readonly string[] = [ANNOTATION_NODE, ARROW_NODE, FRAME_NODE];

/**
 * Draws a node by its type. A card is a patch of its colour from afar, when thousands may be in view, and until its turn
 * comes.
 */
export const BoardNode = memo(function BoardNode(props: NodeProps<CanvasBoardNode>) {
  const isFar = useBoardView(useCanvasEditor(), (view) => view.viewport.zoom < FAR_ZOOM);
  const { data } = props;
  if (DRAWN_FROM_AFAR.includes(data.canvasNodeType)) return <NearNode {...props} />;
  return isFar ? <FarNode data={data} /> : <Card {...props} />;
});

function Card(props: NodeProps<CanvasBoardNode>) {
  return useDrawingTurn() ? <NearNode {...props} /> : <FarNode data={props.data} />;
}

function FarNode({ data }: Pick<NodeProps<CanvasBoardNode>, "data">) {
  const background = hexColorOr(data.props["backgroundColor"], "");
  return (
    <>
      <NodeName data={data} />
      <div className="canvas-far-node" style={background ? { background } : undefined} />
    </>
  );
}

/** With what the board adds to its data. */
function NearNode(props: NodeProps<CanvasBoardNode>) {
  // Where a node lies is the board's matter: its content isn't drawn again while it is dragged.
  const { data, positionAbsoluteX: _x, positionAbsoluteY: _y, ...node } = props;
  const editor = useCanvasEditor();
  const { id } = node;
  // The component calls a type that it doesn't know "default"; ours is the one of the file.
  const type = data.canvasNodeType;
  const pileId = useBoardNodes(editor, (nodes) => nodeIndex(nodes).pileOf.get(id) ?? null);
  const suppressCanvasHover = useBoardView(
    editor,
    (view) => view.draggedId !== null || view.marquee !== null || view.editingId === id,
  );
  const viewportZoom = useBoardView(editor, (view) => steppedZoom(view.viewport.zoom));
  const frameDropLabel = useBoardView(editor, ({ frameDrop }) => (frameDrop?.frameId === id ? frameDrop.label : ""));
  const shown = useMemo((): CanvasNodeData => {
    return {
      ...data,
      locked: isCanvasNodeLocked(data),
      pileId,
      suppressCanvasHover,
      viewportZoom,
      frameDropLabel,
      ...(type === PILE_NODE ? topOfPile(editor, data) : NO_TOP),
    };
  }, [data, editor, type, pileId, suppressCanvasHover, viewportZoom, frameDropLabel]);
  return (
    <>
      <NodeName data={data} />
      <NodeContent {...node} type={type} data={shown} />
    </>
  );
}

const NodeContent = memo(function NodeContent(props: CanvasNodeComponentProps) {
  const { type } = props;
  const Component = (Object.hasOwn(NODE_COMPONENTS, type) && NODE_COMPONENTS[type]) || PlainNode;
  return <Component {...props} />;
});

const NO_TOP = { pileTopLabel: "", pileTopNoteId: null };

function topOfPile(editor: CanvasEditorInternals, data: CanvasBoardNode["data"]) {
  const [topId] = textIds(data.props["memberIds"]);
  const top = topId && editor.node(topId);
  if (!top) return NO_TOP;
  const target = asPlainObject(top.data.props["target"]);
  return {
    pileTopLabel: canvasCardLabel(top.data, (id) => editor.data.getFile(id)),
    pileTopNoteId: target["kind"] === "meta" ? String(target["id"]) : null,
  };
}
