import { useMemo, useRef } from "react";
import type { CanvasRect, CanvasViewport } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals, CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { flowNodeToCanvasNode, overlaps } from "../editor/node-forms";
import type { ElementSize } from "./element-size";
import { useBoardNodes, useBoardView } from "./use-board";

/** The component does some work for each node at each step. Fewer than these aren't worth choosing among. */
const FEW_NODES = 200;

/** The nodes that the component has to know: those in or near the view, and those that are selected. */
export function useNodesInView(editor: CanvasEditorInternals, size: ElementSize): CanvasNodeList {
  const nodes = useBoardNodes(editor);
  const region = useRef<CanvasRect | null>(null);
  const wanted = useBoardView(editor, ({ viewport }) => {
    const view = visibleRect(viewport, size);
    if (!region.current || !suits(region.current, view)) region.current = around(view);
    return region.current;
  });
  const choose = useMemo(() => nodeChooser(wanted), [wanted]);
  return useMemo(() => (nodes.length <= FEW_NODES ? nodes : choose(nodes)), [nodes, choose]);
}

/** Gives the nodes of a region. A step of a drag changes few of thousands, and only those are looked at. */
function nodeChooser(wanted: CanvasRect): (nodes: CanvasNodeList) => CanvasNodeList {
  const isChosen = (node: CanvasBoardNode) =>
    Boolean(node.selected || node.dragging) || overlaps(flowNodeToCanvasNode(node), wanted);
  let last: CanvasNodeList = [];
  let answers: readonly boolean[] = [];
  return (nodes) => {
    answers = nodes.map((node, place) => (node === last[place] ? answers[place]! : isChosen(node)));
    last = nodes;
    return nodes.filter((_, place) => answers[place]);
  };
}

function visibleRect({ x, y, zoom }: CanvasViewport, { width, height }: ElementSize): CanvasRect {
  return { x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom };
}

/** The view with as much again on each side, so that moving it a little changes nothing. */
function around({ x, y, width, height }: CanvasRect): CanvasRect {
  return { x: x - width, y: y - height, width: width * 3, height: height * 3 };
}

function suits(region: CanvasRect, view: CanvasRect): boolean {
  const isInside =
    view.x >= region.x &&
    view.y >= region.y &&
    view.x + view.width <= region.x + region.width &&
    view.y + view.height <= region.y + region.height;
  return isInside && region.width <= view.width * 9;
}
