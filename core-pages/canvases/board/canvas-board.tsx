import {
  Background,
  getViewportForBounds,
  type OnInit,
  ReactFlow,
  type ReactFlowProps,
  ReactFlowProvider,
  SelectionMode,
  type SnapGrid,
} from "@xyflow/react";
import { memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { afterNextFrame } from "../../../ui/kit/next-frame";
import { ANNOTATION_NODE, CANVAS_NODE_TYPES } from "../../../ui/records/canvas/constants";
import type { CanvasEditorInternals, CanvasNodeList } from "../contracts/editor";
import type { CanvasBoardNode } from "../contracts/node-data";
import { type CanvasEditor, PALETTE_ROOM } from "../editor/canvas-editor";
import { CanvasLassoOverlay } from "../palettes/lasso";
import { handleBoardKey, leaveAltArrowsToTheWindow, MAX_ZOOM, MIN_ZOOM } from "./board-keys";
import { BoardNode } from "./board-node";
import { EditorContext } from "./editor-context";
import { type ElementSize, useElementSize } from "./element-size";
import { useKeptFocus } from "./keep-focus";
import { BOARD_LAYERS } from "./layers";
import { useNodesInView } from "./nodes-in-view";
import { useBoardView } from "./use-board";
import { useClipboard } from "./use-clipboard";
import "@xyflow/react/dist/base.css";

const GRID: SnapGrid = [20, 20];
const NODE_TYPES = Object.fromEntries([...CANVAS_NODE_TYPES, "default"].map((type) => [type, BoardNode]));
const MULTI_SELECTION_KEYS = ["Shift", "Control", "Meta"];
/** The middle button always moves the board; so does the first with the hand. */
const PAN_BUTTONS = [1];
/** A type of a later version is no fault. */
const ignoreUnknownTypes = () => {};
const HIDE_ATTRIBUTION = { hideAttribution: true };

export interface CanvasBoardProps {
  readonly editor: CanvasEditor & CanvasEditorInternals;
}

/** The board on screen: the nodes, and over them palettes, panels and previews. */
export function CanvasBoard({ editor }: CanvasBoardProps) {
  const host = useRef<HTMLDivElement>(null);
  const announcer = useRef<HTMLDivElement>(null);
  const tool = useBoardView(editor, (view) => view.tool);
  const size = useElementSize(host);
  useEffect(() => () => editor.attach(null), [editor]);
  useKeptFocus(editor, host);
  useClipboard(editor, host);

  const onInit: OnInit<CanvasBoardNode> = useCallback(
    (flow) => {
      editor.attach({
        element: host.current!,
        getViewport: () => flow.getViewport(),
        setViewport: (viewport, options) => void flow.setViewport(viewport, options),
        fitBounds(bounds, { padding, duration }) {
          const { width, height } = host.current!.getBoundingClientRect();
          const room = Math.max(height - PALETTE_ROOM, height / 2);
          // The component takes a bare number for pixels, and a share for that of each side.
          const margin = `${(padding * 100) / 2}%` as const;
          return flow.setViewport(getViewportForBounds(bounds, width, room, MIN_ZOOM, 1, margin), { duration });
        },
        screenToFlow: (point) => flow.screenToFlowPosition(point, { snapToGrid: false }),
        flowToScreen: (point) => flow.flowToScreenPosition(point),
        announce(text) {
          // A text that is said twice in a row has to be another one for the screen reader.
          const line = announcer.current;
          if (line) line.textContent = line.textContent === text ? `${text}\u00a0` : text;
        },
      });
    },
    [editor],
  );

  return (
    <EditorContext.Provider value={editor}>
      <ReactFlowProvider>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the board hears keys for the cards in it */}
        <div
          ref={host}
          className={`canvas-board canvas-flow canvas-board--${tool}`}
          // A press beside the cards gives the board the keys.
          tabIndex={-1}
          onKeyDownCapture={leaveAltArrowsToTheWindow}
          onKeyDown={(event) => handleBoardKey(editor, event)}
          onPointerDownCapture={(event) => {
            const isTaken =
              editor.startArrowFromCanvas(event) ||
              (event.pointerType === "touch" && editor.handleCanvasTouchStart(event));
            if (isTaken) event.stopPropagation();
          }}
          onPointerMove={(event) => {
            if (!editor.moveArrowInProgress(event) && event.pointerType === "touch")
              editor.handleCanvasTouchMove(event);
          }}
          onPointerUp={(event) => {
            if (!editor.endArrowInProgress(event, false) && event.pointerType === "touch") {
              editor.handleCanvasTouchEnd(event, false);
            }
          }}
          onPointerCancel={(event) => {
            if (!editor.endArrowInProgress(event, true) && event.pointerType === "touch") {
              editor.handleCanvasTouchEnd(event, true);
            }
          }}
          onClick={({ target }) => {
            const isBetweenSelected = target instanceof Element && target.matches(".react-flow__nodesselection-rect");
            if (isBetweenSelected) editor.select([]);
          }}
          onDragOver={(event) => editor.handleCanvasDragOver(event.nativeEvent)}
          onDragLeave={(event) => editor.handleCanvasDragLeave(event.nativeEvent)}
          onDrop={(event) => {
            host.current?.focus({ preventScroll: true });
            void editor.handleCanvasDrop(event.nativeEvent);
          }}
        >
          <BoardNodes editor={editor} onInit={onInit} size={size} />
          <CanvasLassoOverlay
            containerRef={host}
            screenToFlow={(point) => editor.screenToFlow(point)}
            getNodes={editor.nodes}
            getSelectedIds={() => editor.selectedIds()}
            onSelect={(ids) => editor.select(ids)}
          />
          <BoardLayers editor={editor} />
          <div ref={announcer} className="canvas-announcer visually-hidden" role="status" aria-live="polite" />
        </div>
      </ReactFlowProvider>
    </EditorContext.Provider>
  );
}

/** They follow the nodes by a frame: to draw all at once would hold up the window. */
const BoardLayers = memo(function BoardLayers({ editor }: CanvasBoardProps) {
  const [isDrawn, setDrawn] = useState(false);
  useEffect(() => void afterNextFrame().then(() => setDrawn(true)), []);
  return isDrawn && BOARD_LAYERS.map((Layer) => <Layer key={Layer.name} editor={editor} />);
});

interface BoardNodesProps extends CanvasBoardProps {
  readonly onInit: OnInit<CanvasBoardNode>;
  readonly size: ElementSize;
}

const BoardNodes = memo(function BoardNodes({ editor, onInit, size }: BoardNodesProps) {
  const nodes = useNodesInView(editor, size);
  const tool = useBoardView(editor, (view) => view.tool);
  const snapToGrid = useBoardView(editor, (view) => view.snapToGrid);
  const isReadOnly = useBoardView(editor, (view) => view.status !== "ready");
  const handlers = useMemo(() => flowHandlers(editor), [editor]);
  const isPanning = tool === "pan";
  return (
    <ReactFlow<CanvasBoardNode>
      {...handlers}
      nodes={mutable(nodes)}
      nodeTypes={NODE_TYPES}
      onInit={onInit}
      onError={ignoreUnknownTypes}
      onlyRenderVisibleElements
      elevateNodesOnSelect={false}
      nodesDraggable={!isReadOnly && (tool === "select" || isPanning)}
      nodesConnectable={false}
      edgesFocusable={false}
      selectionOnDrag={tool === "select"}
      selectionMode={SelectionMode.Partial}
      selectionKeyCode={null}
      multiSelectionKeyCode={MULTI_SELECTION_KEYS}
      deleteKeyCode={null}
      panActivationKeyCode="Space"
      panOnDrag={isPanning ? true : PAN_BUTTONS}
      zoomOnDoubleClick={false}
      minZoom={MIN_ZOOM}
      maxZoom={MAX_ZOOM}
      snapToGrid={snapToGrid}
      snapGrid={GRID}
      proOptions={HIDE_ATTRIBUTION}
    >
      <Background gap={GRID[0]} size={1.5} />
    </ReactFlow>
  );
});

/** The same functions at every step of a drag: the component takes others for new settings. */
function flowHandlers(editor: CanvasBoardProps["editor"]) {
  return {
    onNodesChange: (changes) => editor.receiveNodeChanges(changes),
    // The component leaves several selected, and the next Delete would take them all.
    onNodeClick(event, { id }) {
      const addsToSelection = event.shiftKey || event.ctrlKey || event.metaKey;
      if (!addsToSelection && editor.selectedIds().length > 1) editor.select([id]);
    },
    onNodeDragStart: (event, node) => editor.handleCanvasNodeDragStart(event, node),
    onNodeDrag: (event, node) => editor.handleCanvasNodeDrag(event, node),
    onNodeDragStop: (event, node) => editor.handleCanvasNodeDragStop(event, node),
    // The box around several selected nodes is dragged in their place.
    onSelectionDragStart: (event, [node]) => node && editor.handleCanvasNodeDragStart(event, node),
    onSelectionDrag: (event, [node]) => node && editor.handleCanvasNodeDrag(event, node),
    onSelectionDragStop: (event, [node]) => node && editor.handleCanvasNodeDragStop(event, node),
    onPaneContextMenu: (event) => editor.onCanvasContextMenu(event),
    onNodeContextMenu(event, { id, type, data }) {
      // Asked for with a key. A press of the mouse hits what is inside the card.
      if (event.target !== event.currentTarget) return;
      if (type === ANNOTATION_NODE) data.onAnnotationContextMenu(id, event);
      else data.onCanvasFileContextMenu(id, event);
    },
    onMove: (_, viewport) => editor.viewportMoved(viewport),
  } satisfies Partial<ReactFlowProps<CanvasBoardNode>>;
}

/** The component takes a list that it never changes. */
function mutable(nodes: CanvasNodeList): CanvasBoardNode[] {
  return nodes as CanvasBoardNode[];
}
