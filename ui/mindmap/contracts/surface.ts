import type { HoverCallback } from "../../editor/kit/contracts/link-hover";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { MindmapController, MindmapPlacement } from "./controller";
import type { MindmapHeadingNode, MindmapLayout, MindmapLayoutNode, MindmapPoint, MindmapRootNode } from "./layout";
import type { FrameSize, MindmapViewport } from "./view-state";

/** What one can write into: the title in the centre, or a heading. */
export type MindmapTitledNode = MindmapRootNode | MindmapHeadingNode;

/** What a host hands to the surface. Give a new record whenever the controller has a new snapshot. */
export interface MindmapSurfaceProps {
  /** The snapshot's. */
  readonly model: MindmapLayout;
  readonly title: string;
  readonly vault: VaultDataLayer;
  readonly noteId: string;
  readonly controller: MindmapController;
  readonly capabilities: { readonly noteWritable: boolean; readonly layoutWritable: boolean };
  readonly transforms: MindmapSurfaceTransforms;
  /** Ties a heading's line to its label editor. Rejects, or gives null, when that can't be done. */
  readonly onBindLabel?: (request: LabelBindingRequest) => Promise<LabelBinding | null>;
  /** The id of a heading's anchor, which is written first if need be; "" when that can't be done. */
  readonly onEnsureAnchor?: (heading: MindmapHeadingNode) => string | Promise<string>;
  /** Keeps a heading where it was dragged to. */
  readonly onMove?: (node: MindmapLayoutNode, position: MindmapPoint) => unknown;
  /** Moves a heading to another place in the note. Without it the controller does. */
  readonly onHierarchyMove?: (
    source: MindmapLayoutNode,
    destination: MindmapLayoutNode,
    placement: MindmapPlacement,
    expectedRevision: number,
  ) => unknown;
  /** Creates a heading. `newBlockId` is the id that its anchor gets. */
  readonly onCreateHeading?: (node: MindmapLayoutNode, relation: "child" | "sibling", newBlockId: string) => unknown;
  readonly onResetPosition?: (node: MindmapLayoutNode) => unknown;
  readonly onAutoArrange?: (node: MindmapLayoutNode) => unknown;
  /** The person has moved or zoomed the map. */
  readonly onViewportChange?: (viewport: MindmapViewport, frame: FrameSize | null) => void;
  /** The surface has fitted the map into its frame. */
  readonly onFitViewport?: (viewport: MindmapViewport, frame: FrameSize) => void;
  /** Opens what a node stands for. */
  readonly onOpenHeading?: (node: MindmapLayoutNode) => unknown;
  readonly onHoverWikilink?: HoverCallback | null;
  /** Asks the assistant about the selected nodes. Left out, nothing offers it. */
  readonly onAskAi?: (selection: { readonly text: string; readonly count: number }) => unknown;
}

export interface MindmapSurfaceTransforms {
  readonly innerViewport?: MindmapViewport | null;
  /** The frame that the first viewport is meant for, where the host knows it. */
  readonly innerFrame?: FrameSize | null;
  /** True when the host has no viewport for this map yet. */
  readonly fitOnFirstUse: boolean;
  /** The room around the map when it is fitted. */
  readonly fitPadding?: number;
  /** How large the host draws the surface, on a canvas that is zoomed. */
  readonly outerZoom?: number;
}

/** What a heading's label editor asks of its host. */
export interface LabelBindingRequest {
  readonly noteId: string;
  readonly blockId: string;
  readonly mode: "block";
  readonly surface: LabelEditorSurface;
  /** Given by the controller: edits with it join the label's step of undo. */
  readonly origin: unknown;
  /** The heading's line can't be found any more. */
  readonly onLost: () => void;
  /** The note didn't take this line, and the label shows the note's text again. */
  readonly onRefused: (refusal: { readonly text: string }) => void;
}

export interface LabelBinding {
  destroy(): void;
}

/** The label editor as its binding sees it. The text is the heading's whole line, without its anchor. */
export interface LabelEditorSurface {
  getText(): string;
  setText(text: string, details?: { readonly readOnly?: boolean }): void;
  /** Hears what the person types. The answer removes the listener. */
  onTextChange(listener: (text: string) => void): () => void;
}

/** A map in an element, for hosts that don't draw with React: `mountMindmapSurface(element, props)`. */
export interface MindmapSurfaceHandle {
  update(props: MindmapSurfaceProps): void;
  /** Gives the keys to the selected node, or to the map. */
  focus(): void;
  /** Ends what is being typed, and takes the map away. */
  destroy(): void;
}

export type MountMindmapSurface = (element: HTMLElement, props: MindmapSurfaceProps) => MindmapSurfaceHandle;
