import type { OpenedMap } from "../../../ui/mindmap/host/open-map";
import type {
  CanvasDocument,
  CanvasNode,
  CanvasPoint,
  CanvasRect,
  CanvasViewport,
} from "../../../ui/records/canvas/types";
import type { CanvasViewStatePatch } from "../../../ui/records/canvas/view-state";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import type { PageContext } from "../../../ui/records/workspace/page-context";
import type { FileMove } from "../../../ui/vault/data-layer/operations/file-operations";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import type { CanvasBoardNode, CanvasNodeCallbacks, CanvasPointerEvent } from "./node-data";
import type { CanvasPatch } from "./patch";
import type { CanvasBoardViewStore } from "./view";

export type CanvasNodeList = readonly CanvasBoardNode[];

export interface CanvasEditOptions {
  /** Bound ends of arrows move to the sides that face each other. */
  readonly smartBindings?: boolean;
  /** The change may take the last node. */
  readonly allowEmpty?: boolean;
  /** False leaves the change on the board for now, as between two steps of a drag. */
  readonly save?: boolean;
}

export interface CanvasSaveOptions {
  readonly allowEmpty?: boolean;
  /** False adds nothing that could be undone. */
  readonly record?: boolean;
}

/** The board itself: its nodes, its saves, its view. Families of operations are built on it. */
export interface CanvasEditorCore {
  readonly canvasId: string;
  readonly page: PageContext;
  readonly data: VaultDataLayer;
  readonly view: CanvasBoardViewStore;
  /** The maps that are drawn on the board, by their nodes. */
  readonly maps: Map<string, Pick<OpenedMap, "fitContainer">>;
  /** Null before the board is on screen. */
  element(): HTMLElement | null;
  isLoaded(): boolean;
  isReadOnly(): boolean;

  /** The newest list, also before it is drawn. */
  nodes(): CanvasNodeList;
  node(id: string): CanvasBoardNode | undefined;
  /** The nodes in the form that the canvas's geometry takes. */
  canvasNodes(): readonly CanvasNode[];
  subscribeNodes(listener: () => void): () => void;
  /**
   * Changes the board: `change` gets the newest list, and its answer is brought in order and saved. The same list back
   * means that nothing changed; the answer is false then.
   */
  edit(change: (nodes: CanvasNodeList) => CanvasNodeList, options?: CanvasEditOptions): boolean;
  applyPatch(patch: CanvasPatch, options?: CanvasEditOptions): boolean;
  /** Puts new nodes on the board and into the frames they lie in. */
  addNodes(added: readonly CanvasNode[], options?: { readonly select?: boolean; readonly fit?: boolean }): void;
  /** Re-binds arrows and hides what lies in collapsed piles. */
  normalizeCanvasFlowNodes(nodes: CanvasNodeList, options?: { readonly smartBindings?: boolean }): CanvasNodeList;
  /** Nodes of the component for stored ones, with everything their components need. */
  nodesFromCanvas(nodes: readonly CanvasNode[]): CanvasNodeList;
  /** Shows a list as it is, without saving it. */
  replaceNodes(nodes: CanvasNodeList): void;

  selectedIds(): readonly string[];
  select(ids: readonly string[]): void;

  /** The canvas as this editor last read or wrote it. */
  baseCanvas(): CanvasDocument;
  /** Saves the newest list soon. Calls that come close together make one save. */
  scheduleSave(options?: CanvasSaveOptions): void;
  /** Waits until nothing is left to save. */
  flushSaves(): Promise<void>;
  /** False when the save was refused. */
  guardedCanvasSave(nodes: CanvasNodeList, options?: CanvasSaveOptions): Promise<boolean>;

  /** From pixels of the window to canvas units. */
  screenToFlow(point: CanvasPoint): CanvasPoint;
  flowToScreen(point: CanvasPoint): CanvasPoint;
  setViewport(viewport: CanvasViewport, options?: { readonly duration?: number }): void;
  /** Keeps how the board is looked at on this device. */
  saveViewState(patch: CanvasViewStatePatch): void;
  /** Brings nodes into view; all of them without ids. */
  fitNodes(ids?: readonly string[]): void;
  /** Where new cards go when nobody points at a place: the middle of what is in view. */
  insertionPoint(size?: Pick<CanvasRect, "width" | "height">, isLarge?: boolean): CanvasPoint;
  /** Tells people who listen to the screen. */
  announce(text: string): void;
}

/** Dragging nodes, with a mouse, a pen or a finger. */
export interface GestureOperations {
  handleCanvasTouchStart(event: CanvasPointerEvent): boolean;
  handleCanvasTouchMove(event: CanvasPointerEvent): boolean;
  handleCanvasTouchEnd(event: CanvasPointerEvent, isCancelled: boolean): boolean;
  handleCanvasNodeDragStart(event: unknown, node: CanvasBoardNode): void;
  handleCanvasNodeDrag(event: unknown, node: CanvasBoardNode): void;
  handleCanvasNodeDragStop(event?: unknown, node?: CanvasBoardNode): void;
}

/** Arrows, sizes, locks and removal. */
export interface ArrowOperations
  extends Pick<
    CanvasNodeCallbacks,
    | "onArrowConnectionStart"
    | "onArrowEndpointDrag"
    | "onArrowEndpointNudge"
    | "onArrowStyleChange"
    | "onToggleLock"
    | "onMindmapContainerChange"
    | "onAnnotationChange"
    | "onAnnotationResizeStart"
    | "onAnnotationResize"
  > {
  /** Begins an arrow at a node, or ends there the one that was begun with the keyboard. */
  chooseArrowEnd(nodeId: string): void;
  /** Answers whether the press began an arrow. */
  startArrowFromCanvas(event: CanvasPointerEvent): boolean;
  moveArrowInProgress(event: CanvasPointerEvent): boolean;
  endArrowInProgress(event: CanvasPointerEvent, isCancelled: boolean): boolean;
  removeCanvasNode(nodeId: string): void;
  /** Removes what is selected, as one step. Locked nodes stay. */
  removeCanvasNodes(ids: readonly string[]): void;
}

/** What is dropped on the board, and cards' settings and previews. */
export interface DropOperations
  extends Pick<
    CanvasNodeCallbacks,
    "onOpenCardSettings" | "onHoverOpen" | "onHoverWikilink" | "onSearchConfigChange" | "onAggregateConfigChange"
  > {
  handleCanvasDragOver(event: DragEvent): void;
  handleCanvasDragLeave(event: DragEvent): void;
  handleCanvasDrop(event: DragEvent): Promise<void>;
  handleCanvasBlockDrag(event: CustomEvent): void;
  handleCanvasBlockDrop(event: CustomEvent): Promise<void>;
}

/** Each answers whether there was something for it to do. */
export interface ClipboardOperations {
  copyCanvasSelection(transfer: DataTransfer): boolean;
  cutCanvasSelection(transfer: DataTransfer): boolean;
  pasteOnCanvas(transfer: DataTransfer): boolean;
}

export interface ConnectionOperations {
  addConnectedNotes(targets: readonly ItemTarget[]): void;
}

export interface HistoryOperations {
  /** Takes in a saved change. Answers whether it can be undone. */
  recordCanvasChange(before: CanvasDocument, after: CanvasDocument): boolean;
  /** Files have other paths now. */
  followMovedFiles(moves: readonly FileMove[]): void;
  resetCanvasHistory(): void;
  /** Calls `follow` when undo takes a node off the board that has just been put there. That can't be redone then. */
  whenNodeUndone(nodeId: string, follow: () => void): void;
  applyCanvasUndoRedo(direction: "undo" | "redo"): Promise<void>;
}

export interface CanvasArrangeRequest {
  /** A command of the arrange table, such as "grid", "shuffle" or "sort". */
  readonly command: string;
  readonly sort?: { readonly field: "title" | "modified" | "property"; readonly direction: "asc" | "desc" };
}

export interface ArrangeOperations {
  arrangeCanvasSelection(request: CanvasArrangeRequest): Promise<void>;
  exportCanvasCards(ids: readonly string[], format: "markdown" | "opml", title?: string): Promise<void>;
}

export interface PileOperations {
  runCanvasPileAction: CanvasNodeCallbacks["onPileAction"];
  pileCanvasSelection(): void;
}

/** The add menu, the tools and the finder. */
export interface MenuOperations extends Pick<CanvasNodeCallbacks, "onCanvasContextMenu" | "onAnnotationContextMenu"> {
  /** Runs an entry of the canvas's action table, such as a tool or "Add note". */
  runCanvasAction(actionId: string, position: CanvasPoint): void;
  frameCanvasSelection(): void;
}

/** Every family of operations on the board. Each is made by a function `(editor: CanvasEditorInternals) => …`. */
export interface CanvasEditorOperations
  extends GestureOperations,
    ArrowOperations,
    DropOperations,
    ClipboardOperations,
    ConnectionOperations,
    HistoryOperations,
    ArrangeOperations,
    PileOperations,
    MenuOperations {}

/**
 * The board with all its operations. They know each other through this record only. Nothing of it may be called while
 * the families are being made.
 */
export interface CanvasEditorInternals extends CanvasEditorCore, CanvasEditorOperations {}

/** What everything drawn over or beside the board takes: palettes, panels, previews. */
export interface CanvasLayerProps {
  readonly editor: CanvasEditorInternals;
}

export type { CanvasRect };
