import type { Edge, Node, NodeProps } from "@xyflow/react";
import type { HoverCallback } from "../../../ui/editor/kit/contracts/link-hover";
import type { CanvasNodeSource } from "../../../ui/records/canvas/flow";
import type { ArrowEnd, ArrowSide, CanvasPoint, CanvasProps, CanvasViewport } from "../../../ui/records/canvas/types";
import type { ItemCardChangeHub } from "../../../ui/records/item-card/change-hub";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import type { AnchorRect, OpenTarget } from "../../../ui/records/workspace/page-context";

/** A mouse event of the page or of a component; both have these members. */
export type CanvasMouseEvent = Pick<
  MouseEvent,
  | "clientX"
  | "clientY"
  | "shiftKey"
  | "altKey"
  | "ctrlKey"
  | "metaKey"
  | "target"
  | "currentTarget"
  | "preventDefault"
  | "stopPropagation"
>;

export type CanvasPointerEvent = CanvasMouseEvent &
  Pick<PointerEvent, "button" | "isPrimary" | "pointerId" | "pointerType">;

export type PileAction =
  "expand" | "grid" | "collapse" | "dissolve" | "fan" | "take" | "remove-member" | "export-markdown" | "export-opml";

/** What the settings menu of a card starts from. */
export interface CardSettingsRequest {
  readonly trigger: HTMLElement;
  readonly target: ItemTarget | null;
  readonly cardProperties: readonly string[];
  readonly displayMode: "card" | "preview";
  readonly showFieldLabels: boolean;
  readonly previewParagraphs: number;
  readonly note?: unknown;
  readonly meta?: unknown;
}

export interface AnnotationChange {
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly props?: CanvasProps;
}

export interface AnnotationResize {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly fontSize: number;
}

export interface MindmapContainerChange {
  readonly width?: number;
  readonly height?: number;
  readonly viewport?: CanvasViewport;
}

/** What a node asks of the board. The same functions for every node, for as long as the board is open. */
export type CanvasNodeCallbacks = {
  readonly onOpenNote: (noteId: string) => void;
  readonly onOpenFloating: (item: OpenTarget, options?: { readonly maximized?: boolean }) => void;
  readonly onOpenToRight: (item: OpenTarget) => void;
  /** Merges the patch into the node's props. A member given as undefined goes. */
  readonly onNodePropsChange: (nodeId: string, patch: CanvasProps) => void;
  readonly onToggleLock: (ids: readonly string[]) => void;
  readonly onFitNode: (nodeId: string) => void;
  readonly onFitFrameContents: (nodeId: string) => void;
  readonly onRemoveFromCanvas: (nodeId: string) => void;

  readonly onCardClick: (nodeId: string, event: CanvasMouseEvent) => void;
  readonly onCardDoubleClick: (nodeId: string, event: CanvasMouseEvent) => void;
  readonly onCardEdit: (nodeId: string) => void;
  readonly onCardEditEnd: (nodeId: string) => void;
  readonly onHoverOpen: (target: ItemTarget | OpenTarget, anchorRect: AnchorRect, title?: string) => void;
  readonly onHoverLeave: () => void;
  readonly onHoverWikilink: HoverCallback;
  readonly onOpenCardSettings: (nodeId: string, request: CardSettingsRequest) => void;
  readonly onOpenConnections: (nodeId: string) => void;

  readonly onPileAction: (pileId: string, action: PileAction, memberId?: string) => void;
  /** The text of the note; empty when it is gone. */
  readonly loadPileNoteContent: (noteId: string) => Promise<string>;

  readonly onArrowConnectionStart: (
    nodeId: string,
    side: ArrowSide,
    event: CanvasPointerEvent | CanvasMouseEvent,
    options?: { readonly keyboard?: boolean },
  ) => void;
  readonly onArrowEndpointDrag: (
    arrowId: string,
    endpoint: ArrowEnd,
    phase: "start" | "move" | "end" | "cancel",
    client: CanvasPoint,
  ) => void;
  readonly onArrowEndpointNudge: (arrowId: string, endpoint: ArrowEnd, offset: CanvasPoint) => void;
  readonly onArrowStyleChange: (arrowId: string, patch: CanvasProps) => void;
  readonly onArrowRemove: (nodeId: string) => void;

  readonly onAnnotationChange: (nodeId: string, change: AnnotationChange) => void;
  readonly onAnnotationResizeStart: (nodeId: string, control: string, snapshot: object) => void;
  readonly onAnnotationResize: (nodeId: string, resize: AnnotationResize) => void;
  readonly onAnnotationRemove: (nodeId: string) => void;
  readonly onAnnotationContextMenu: (nodeId: string, event: CanvasMouseEvent) => void;

  readonly onCanvasContextMenu: (event: CanvasMouseEvent) => void;
  readonly onCanvasFileContextMenu: (nodeId: string, event: CanvasMouseEvent) => void;

  readonly onSearchConfigChange: (nodeId: string, config: unknown) => void;
  readonly onAggregateConfigChange: (nodeId: string, config: unknown) => void;

  readonly onExpandAsMindmap: (nodeId: string) => void;
  readonly onCollapseMindmap: (nodeId: string) => void;
  readonly onMindmapContainerChange: (nodeId: string, change: MindmapContainerChange) => boolean;
  readonly onMindmapViewportChange: (nodeId: string, viewport: CanvasViewport) => void;
  readonly onMindmapNavigation?: (nodeId: string, intent: unknown) => void;
  readonly onMindmapStatus?: (nodeId: string, status: unknown) => void;
};

/** What the board keeps with each node of the component. */
export type CanvasStoredNodeData = CanvasNodeCallbacks & {
  /** By type; the normalisers of the canvas records read them. */
  readonly props: CanvasProps;
  /** The node as its file has it, for what this version doesn't know. */
  readonly source?: CanvasNodeSource;
  readonly canvasId: string;
  readonly canvasNodeId: string;
  readonly canvasNodeType: string;
  /** Tells cards that what they show has changed. */
  readonly invalidationStore: ItemCardChangeHub;
  readonly mindmapViewport?: CanvasViewport;
  /** Grows when a card has to read the definitions of its properties again. Never saved. */
  readonly propertyDefinitionsRevision?: number;
};

/** What a node component reads. The members below follow the board; they are never saved. */
export type CanvasNodeData = CanvasStoredNodeData & {
  readonly locked: boolean;
  /** The pile that holds the node. */
  readonly pileId: string | null;
  /** No hover palette now, as while something is dragged. */
  readonly suppressCanvasHover: boolean;
  /** In steps, so that a node isn't drawn again for every turn of the wheel. */
  readonly viewportZoom: number;
  /** What a frame says while something is dragged over it. */
  readonly frameDropLabel: string;
  /** Of a pile: its first card. */
  readonly pileTopLabel: string;
  readonly pileTopNoteId: string | null;
};

/** A node of the board's list. A change makes a new one, and others stay the same object. */
export type CanvasBoardNode = Node<CanvasStoredNodeData, string>;
/** Arrows are nodes. The component gets no edges. */
export type CanvasBoardEdge = Edge;

/** What every node component takes. */
export type CanvasNodeComponentProps = Omit<
  NodeProps<CanvasBoardNode>,
  "data" | "positionAbsoluteX" | "positionAbsoluteY"
> & { readonly data: CanvasNodeData };
