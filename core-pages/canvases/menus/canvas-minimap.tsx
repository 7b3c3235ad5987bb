import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { MindmapMinimap } from "../../../ui/mindmap/minimap/minimap";
import type { MinimapNode } from "../../../ui/mindmap/minimap/projection";
import type { CanvasSize } from "../../../ui/records/canvas/constants";
import { absoluteNodePosition } from "../arrange/absolute-position";
import { useBoardNodes, useBoardView } from "../board/use-board";
import type { CanvasEditorInternals, CanvasLayerProps, CanvasNodeList } from "../contracts/editor";

/** For a node whose size nobody knows yet. */
const UNKNOWN_SIZE: CanvasSize = { width: 160, height: 80 };
/** On a smaller board it would cover what one works on. */
const SMALLEST_BOARD: CanvasSize = { width: 800, height: 480 };

/** The whole board in its corner, to see where one is and to go elsewhere. */
export function CanvasMinimap({ editor }: CanvasLayerProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<CanvasSize>({ width: 0, height: 0 });
  const isFinderOpen = useBoardView(editor, (view) => view.isFinderOpen);
  useLayoutEffect(() => {
    const board = frame.current;
    if (!board) return;
    const measure = () => setSize({ width: board.clientWidth, height: board.clientHeight });
    measure();
    if (typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(measure);
    observer.observe(board);
    return () => observer.disconnect();
  }, []);
  const hasRoom = size.width >= SMALLEST_BOARD.width && size.height >= SMALLEST_BOARD.height;
  return (
    <div ref={frame} className="canvas-minimap-frame">
      {hasRoom && !isFinderOpen && <Minimap editor={editor} size={size} />}
    </div>
  );
}

function Minimap({ editor, size }: CanvasLayerProps & { readonly size: CanvasSize }) {
  const boxes = useBoxes(editor);
  const viewport = useBoardView(editor, (view) => view.viewport);
  if (boxes.length === 0) return null;
  return (
    <div
      className="canvas-minimap nodrag nopan nowheel"
      // It keeps the press to itself, but the board's keys are meant for what one looks at now.
      onPointerDownCapture={() => editor.element()?.focus({ preventScroll: true })}
    >
      <MindmapMinimap
        name="Canvas"
        nodes={boxes}
        viewport={viewport}
        frameSize={size}
        selected
        onViewportChange={(next) => editor.setViewport(next)}
      />
    </div>
  );
}

/** What the minimap draws. It waits while something is dragged, which has to be drawn many times a second. */
function useBoxes(editor: CanvasEditorInternals): readonly MinimapNode[] {
  const isDragging = useBoardView(editor, (view) => view.draggedId !== null);
  const last = useRef<readonly MinimapNode[]>([]);
  // Another function asks anew at the end of a drag: what was dropped needn't change the nodes once more.
  const read = useMemo(
    () => (nodes: CanvasNodeList) => {
      if (!isDragging) last.current = minimapNodes(nodes);
      return last.current;
    },
    [isDragging],
  );
  return useBoardNodes(editor, read);
}

function minimapNodes(nodes: CanvasNodeList): MinimapNode[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return nodes.flatMap((node) => {
    if (node.hidden) return [];
    const sizeOf = (side: "width" | "height") =>
      [node.measured?.[side], node[side], node.style?.[side]].find((value) => typeof value === "number") ??
      UNKNOWN_SIZE[side];
    const [width, height] = [Number(sizeOf("width")), Number(sizeOf("height"))];
    return [{ id: node.id, kind: "node", ...absoluteNodePosition(node, byId), width, height }];
  });
}
