/*
 * Connects what a node on the board can ask for with the editor, the page and the vault. Many
 * callbacks only pass their arguments on to an operation of the editor, which they look up when
 * called. Those that change nodes here go through editor.edit, so a read-only board refuses them
 * and a change is saved as usual. Menus, editing and the connections panel are switched through
 * the editor's view.
 */
import { asPlainObject } from "../../../shared/json/values";
import { findOnBoard } from "../../../ui/item-card/vault-card-data";
import { DEFAULT_MINDMAP_SIZE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { fitFrameBoundsToChildren } from "../../../ui/records/canvas/frames";
import { textIds } from "../../../ui/records/canvas/memberships";
import { normalizeMindmapProps } from "../../../ui/records/canvas/mindmap-state";
import type { CanvasProps } from "../../../ui/records/canvas/types";
import { mergeMindmapViewportViewState } from "../../../ui/records/canvas/view-state";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasBoardNode, CanvasNodeCallbacks } from "../contracts/node-data";
import { beginEditing } from "./begin-editing";
import { flowNodeToCanvasNode, placeFlowNode } from "./node-forms";
import { mapChanged, withProps } from "./node-operations";

/** What the nodes of a board can ask of it. */
export function nodeCallbacks(editor: CanvasEditorInternals): CanvasNodeCallbacks {
  const { page, data, canvasId } = editor;
  const remove = (nodeId: string) => editor.removeCanvasNode(nodeId);
  return {
    onOpenNote: (noteId) => page.navigate("notes", { noteId }),
    async onOpenFloating(given, options) {
      const item = await findOnBoard(data, canvasId, given);
      // The floating pane takes an item of any kind. The fallback opens a note by its id, so it
      // serves items of kind "meta" only.
      if (page.openItemInFloatingPane) page.openItemInFloatingPane(item, options);
      else if (item.kind === "meta") page.openFloat?.("notes", { noteId: item.id }, "");
    },
    async onOpenToRight(given) {
      const item = await findOnBoard(data, canvasId, given);
      if (page.openItemToRight) page.openItemToRight(item);
      else if (item.kind === "meta") page.openInNewTab?.("notes", { noteId: item.id });
    },
    onNodePropsChange: (nodeId, patch) => changeProps(editor, nodeId, patch),
    onToggleLock: (ids) => editor.onToggleLock(ids),
    onFitNode: (nodeId) => editor.fitNodes([nodeId]),
    onFitFrameContents: (nodeId) => fitFrame(editor, nodeId),
    onRemoveFromCanvas: remove,
    onArrowRemove: remove,
    onAnnotationRemove: remove,

    onCardClick: () => {},
    onCardDoubleClick: (nodeId) => beginEditing(editor, nodeId),
    onCardEdit: (nodeId) => beginEditing(editor, nodeId),
    onCardEditEnd(nodeId) {
      // An end that comes late, after another card has begun to be edited, must not close that
      // one.
      if (editor.view.get().editingId === nodeId) editor.view.set({ editingId: null });
    },
    onHoverOpen: (target, anchorRect, title) => editor.onHoverOpen(target, anchorRect, title),
    onHoverLeave: () => page.scheduleTopHoverDismiss?.(),
    onHoverWikilink: editor.onHoverWikilink,
    onOpenCardSettings: (nodeId, request) => editor.onOpenCardSettings(nodeId, request),
    onOpenConnections: (nodeId) => editor.view.set({ connectionsOf: nodeId }),

    onPileAction: (pileId, action, memberId) => editor.runCanvasPileAction(pileId, action, memberId),
    // A note that is missing or can't be read gives an empty text instead of an error.
    loadPileNoteContent: async (noteId) => (await data.get(noteId).catch(() => null))?.content ?? "",

    onArrowConnectionStart: (...args) => editor.onArrowConnectionStart(...args),
    onArrowEndpointDrag: (...args) => editor.onArrowEndpointDrag(...args),
    onArrowEndpointNudge: (...args) => editor.onArrowEndpointNudge(...args),
    onArrowStyleChange: (...args) => editor.onArrowStyleChange(...args),
    onAnnotationChange: (...args) => editor.onAnnotationChange(...args),
    onAnnotationResizeStart: (...args) => editor.onAnnotationResizeStart(...args),
    onAnnotationResize: (...args) => editor.onAnnotationResize(...args),
    onAnnotationContextMenu: (...args) => editor.onAnnotationContextMenu(...args),
    onCanvasContextMenu: (event) => editor.onCanvasContextMenu(event),
    onCanvasFileContextMenu(nodeId, event) {
      // The menu gets the same point twice: in window coordinates to stand at, and in board
      // coordinates.
      const flowPosition = editor.screenToFlow({ x: event.clientX, y: event.clientY });
      // Keeps the browser's own menu from opening.
      event.preventDefault();
      editor.view.set({ menu: { kind: "card", x: event.clientX, y: event.clientY, flowPosition, nodeId } });
    },

    onSearchConfigChange: (...args) => editor.onSearchConfigChange(...args),
    onAggregateConfigChange: (...args) => editor.onAggregateConfigChange(...args),

    onExpandAsMindmap: (nodeId) => expandAsMindmap(editor, nodeId),
    onCollapseMindmap: (nodeId) => collapseMindmap(editor, nodeId),
    onMindmapContainerChange: (...args) => editor.onMindmapContainerChange(...args),
    onMindmapViewportChange(nodeId, viewport) {
      // Goes into the view state and not into the canvas, so moving about in a map causes no save
      // of the board and no history step.
      const merge = (state: unknown) => mergeMindmapViewportViewState(state, nodeId, viewport);
      data.updateViewState(editor.canvasId, merge).catch(() => {});
    },
  };
}

function changeProps(editor: CanvasEditorInternals, nodeId: string, patch: CanvasProps): void {
  editor.edit((nodes) =>
    mapChanged(nodes, (node) => {
      if (node.id !== nodeId) return node;
      // A patch takes a property away by giving it as undefined: { a: 1, b: 2 } with { b:
      // undefined } leaves { a: 1 }.
      const props = Object.entries({ ...node.data.props, ...patch }).filter(([, value]) => value !== undefined);
      return withProps(node, Object.fromEntries(props));
    }),
  );
}

/** A map needs more room than a card. The card takes its old size back afterwards. */
function expandAsMindmap(editor: CanvasEditorInternals, nodeId: string): void {
  changeNode(editor, nodeId, (node) => {
    const { width, height } = flowNodeToCanvasNode(node);
    // The size is read before the node grows, because collapseMindmap needs it to go back.
    const mindmapState = normalizeMindmapProps({ target: node.data.props["target"], cardSize: { width, height } });
    // Each side takes the larger of its own length and the default, so a card that is already
    // bigger than a map doesn't shrink.
    const size = {
      width: Math.max(width, DEFAULT_MINDMAP_SIZE.width),
      height: Math.max(height, DEFAULT_MINDMAP_SIZE.height),
    };
    return withProps(placeFlowNode(node, size), { ...node.data.props, mindmapState });
  });
}

function collapseMindmap(editor: CanvasEditorInternals, nodeId: string): void {
  changeNode(editor, nodeId, (node) => {
    // Takes mindmapState out, so the remaining properties are written back without it.
    const { mindmapState, ...props } = node.data.props;
    const { width, height } = asPlainObject(asPlainObject(mindmapState)["cardSize"]);
    // Number.isFinite is false for undefined and for text. If either side is no usable number, the
    // node keeps its present size.
    const hasSize = Number.isFinite(width) && Number.isFinite(height);
    const placed = hasSize ? placeFlowNode(node, { width: width as number, height: height as number }) : node;
    return withProps(placed, props);
  });
}

/**
 * Sets smartBindings because both of its callers can change the size of the node.
 */
function changeNode(
  editor: CanvasEditorInternals,
  nodeId: string,
  change: (node: CanvasBoardNode) => CanvasBoardNode,
): void {
  editor.edit((nodes) => mapChanged(nodes, (node) => (node.id === nodeId ? change(node) : node)), {
    smartBindings: true,
  });
}

function fitFrame(editor: CanvasEditorInternals, frameId: string): void {
  editor.edit((nodes) => {
    // An id that belongs to another type of node leaves the board as it is.
    const frame = nodes.find((node) => node.id === frameId && node.type === FRAME_NODE);
    if (!frame) return nodes;
    const children = new Set(textIds(frame.data.props["childIds"]));
    // Hidden children don't count towards the size of the frame.
    const shown = nodes.filter((node) => children.has(node.id) && !node.hidden).map(flowNodeToCanvasNode);
    const bounds = fitFrameBoundsToChildren(flowNodeToCanvasNode(frame), shown);
    // Without bounds the same array goes back, which tells edit that nothing changed. The frame
    // can be compared by identity because it was found in this very list.
    return bounds ? mapChanged(nodes, (node) => (node === frame ? placeFlowNode(node, bounds) : node)) : nodes;
  });
}
