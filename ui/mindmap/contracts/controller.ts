import type { NoteProjection } from "../../editor/surfaces/projection/contracts";
import type { NoteBodyHistory } from "../../note-session/lease";
import type { NotePersistenceView } from "../../note-session/records";
import type { MINDMAP_CONNECTOR_STYLES } from "../../records/canvas/constants";
import type { MindmapAnchorService } from "./anchors";
import type { MindmapCommandPlan } from "./commands";
import type { MindmapHistory, MindmapHistoryAvailability } from "./history";
import type { MindmapIdentity } from "./identity";
import type {
  MindmapDisplayModel,
  MindmapLayout,
  MindmapLayoutNode,
  MindmapMeasuredSize,
  MindmapPoint,
} from "./layout";
import type { MindmapSourceModel } from "./source";
import type { TypedCode, WrittenLines } from "./text-blocks";
import type { MindmapViewport, MindmapViewState } from "./view-state";

export type MindmapConnector = (typeof MINDMAP_CONNECTOR_STYLES)[number];

/** What a map needs of its host: the notes page, or a card on a canvas. */
export interface MindmapControllerOptions {
  /** Of the whole note. */
  readonly projection: NoteProjection;
  readonly anchorPort: Pick<MindmapAnchorService, "ensureHeadingAnchor">;
  readonly historyPort: { readonly bodyHistory: NoteBodyHistory; readonly journal: MindmapHistory };
  readonly layoutPort: MindmapLayoutPort;
  /** Without it folds last as long as the map is open, and never write anchors into the note. */
  readonly foldPort?: MindmapFoldPort;
  readonly metadataPort: MindmapMetadataPort;
  /** Asks before a deletion. Only true deletes. Without it nothing that needs the question can be deleted. */
  readonly confirm?: (request: MindmapConfirmRequest) => boolean | Promise<boolean>;
  readonly navigationPort?: { emitIntent(intent: MindmapIntent): void };
  readonly onStatus?: (notice: MindmapNotice) => void;
  /** Runs something once the window has drawn the present change. Without it, the map follows others at once. */
  readonly afterPaint?: (work: () => void) => void;
  /** Runs the last of what it was given once the person pauses. Without it, each key in a text draws the map anew. */
  readonly afterTyping?: (work: () => void) => void;
}

export interface MindmapLayoutPort {
  /** The view state as the host has it now. */
  getCurrent(): MindmapViewState;
  /** Replaces the view state. False, or `ok: false`, when the host refuses. */
  update(state: MindmapViewState): LayoutWriteAnswer | Promise<LayoutWriteAnswer>;
  /** True unless given. */
  isWritable?(): boolean;
  /** Tells of changes that others made. */
  subscribe?(listener: () => void): () => void;
}

export type LayoutWriteAnswer = boolean | { readonly ok?: boolean } | undefined;

export interface MindmapFolds {
  readonly collapsed: readonly string[];
  readonly stacked: readonly string[];
  readonly focus: string | null;
}

export interface MindmapFoldPort {
  update(folds: MindmapFolds): unknown;
}

export interface MindmapMetadataPort {
  getTitle(): string;
  subscribe?(listener: () => void): () => void;
}

export interface MindmapConfirmRequest {
  readonly type: "mindmap-delete";
  readonly plan: MindmapCommandPlan;
  readonly source: MindmapSourceModel;
  /** How many nodes go, when several were selected. */
  readonly count?: number;
}

export interface MindmapIntent {
  readonly type: "viewport";
  readonly viewport: MindmapViewport;
}

export interface MindmapNotice {
  readonly level: "info";
  readonly reason: "stale-block" | "stale-preview";
  readonly message: string;
}

/** The note's text before and after a node was made in it. Left empty, the node goes, and the first is back to the letter. */
export interface MindmapCreation {
  readonly before: string;
  readonly after: string;
}

/** A heading whose label is being typed. */
export interface LabelEditSession {
  readonly id: string;
  readonly groupId: string;
  /** It came with this edit: left empty, it goes again. */
  readonly created?: boolean;
  /** It came from typing "# " into a block of text. */
  readonly typed?: boolean;
  readonly creation?: MindmapCreation;
}

/** A block of text that is being typed. */
export interface BlockEditSession {
  readonly id: string;
  readonly groupId: string;
  /** Where its editable text stands in the note, as that read then. */
  readonly from: number;
  readonly to: number;
  readonly note: string;
  readonly text: string;
  /** What stands before it on its line: indentation and the marks of lists and quotes. */
  readonly prefix: string;
  readonly multiline: boolean;
  readonly parentId: string | null;
  readonly created: boolean;
  /** Grows with each edit and each split: the surface mounts a new editor for each. */
  readonly session: number;
  readonly caret: "start" | "end";
  readonly creation?: MindmapCreation;
  readonly code?: TypedCode | undefined;
}

export type MindmapPendingStep = "anchor" | "confirm" | "layout" | "position";

export interface MindmapFocus {
  readonly id: string;
  /** From the topmost heading down to the one in focus. */
  readonly path: readonly { readonly id: string; readonly label: string }[];
}

/** All that the surface draws. Each change makes a new one. */
export interface MindmapControllerSnapshot {
  readonly source: MindmapSourceModel;
  readonly display: MindmapDisplayModel;
  readonly model: MindmapLayout;
  readonly identity: MindmapIdentity;
  readonly selectedId: string | null;
  readonly selectionIds: readonly string[];
  readonly focus: MindmapFocus | null;
  readonly showBlocks: boolean;
  readonly showAllText: boolean;
  readonly connector: MindmapConnector;
  readonly collapsedIds: ReadonlySet<string>;
  readonly stackedIds: ReadonlySet<string>;
  readonly expandedTextIds: ReadonlySet<string>;
  readonly measuredSizes: ReadonlyMap<string, MindmapMeasuredSize>;
  readonly previewPositions: ReadonlyMap<string, MindmapPoint>;
  readonly labelEdit: LabelEditSession | null;
  readonly blockEdit: Pick<BlockEditSession, "id" | "text" | "created" | "session" | "caret" | "multiline"> | null;
  /** An answer is awaited; commands that would wait as well are ignored meanwhile. */
  readonly pending: MindmapPendingStep | null;
  /** The last failure that people should see. */
  readonly error: unknown;
  readonly persistence: NotePersistenceView | null;
  readonly capabilities: { readonly noteWritable: boolean; readonly layoutWritable: boolean };
  readonly history: MindmapHistoryAvailability | null;
  readonly viewport: MindmapViewport | null;
}

/**
 * - applied: an edit in progress, the selection, a fold or a preview has changed; nothing to undo
 * - committed: the note or the layout has changed, and undo knows it
 * - noop: there was nothing to do; `reason` says why
 * - failed: refused; nothing was written, except where a command on several nodes says otherwise
 * - ignored: another step still waits for its answer
 * - cancelled: the person declined, or the note changed while they were asked
 */
export type MindmapCommandStatus = "applied" | "committed" | "noop" | "failed" | "ignored" | "cancelled";

export interface MindmapCommandResult {
  readonly status: MindmapCommandStatus;
  /** Applied or committed. */
  readonly ok: boolean;
  readonly reason?: string;
  readonly error?: unknown;
  /** The node that the command made, moved or selected. */
  readonly id?: string | null;
  /** What undo knows it by. */
  readonly commandId?: string;
  readonly plan?: MindmapCommandPlan;
  readonly text?: string;
  /** Tags the edits that join the command's group. */
  readonly origin?: unknown;
  readonly caret?: "end";
  readonly target?: MindmapTextTarget;
  /** Of commands on several nodes. */
  readonly applied?: number;
  readonly skipped?: number;
  /** The text was written, though something that follows the note failed afterwards. */
  readonly committedAfterObserverFailure?: boolean;
}

/** Where a node stands in its note; empty for the note as a whole. Lines count from 0. */
export interface MindmapTextTarget {
  readonly lineNumber?: number;
  readonly highlightLine?: boolean;
}

/** A node, its id, or what else names it: a heading's key, anchor id, or place among the headings. */
export type MindmapNodeReference =
  | string
  | number
  | {
      readonly kind?: string;
      readonly id?: string | null;
      readonly key?: string;
      readonly identity?: string | null;
      readonly sourceIndex?: number;
      readonly previewSourceText?: string;
    };

export type MindmapPlacement = "before" | "after" | "child-last" | "root";

export interface MindmapMoveCommand {
  readonly source: MindmapNodeReference;
  readonly destination: MindmapNodeReference;
  readonly placement: MindmapPlacement;
  /** `source.revision` of the snapshot in which the drag began. */
  readonly expectedRevision?: number;
}

export interface MindmapCreateCommand {
  readonly source: MindmapNodeReference;
  readonly destination?: MindmapNodeReference;
  readonly relation: "child" | "sibling";
  readonly title?: string;
  readonly newBlockId?: string;
  readonly expectedRevision?: number;
}

export interface MindmapMoveCheck {
  readonly ok: boolean;
  readonly reason: string | null;
  readonly plan?: MindmapCommandPlan | { readonly changed: true } | null;
}

/** The text of several nodes, as it stands in one revision. */
export interface BulkSelectionText {
  readonly text: string;
  /** Lines; ends are exclusive. */
  readonly items: readonly WrittenLines[];
  readonly revision: number;
  readonly count: number;
}

export type MindmapArrow = "left" | "right" | "up" | "down" | "previous" | "next";
type Maybe<Result> = Result | Promise<Result>;
type Node = string | null;

/** What looks at the map and moves through it. */
export interface MindmapViewOperations {
  getSnapshot(): MindmapControllerSnapshot;
  subscribe(
    listener: (snapshot: MindmapControllerSnapshot) => void,
    options?: { readonly emitCurrent?: boolean },
  ): () => void;
  /** Selects one node, or none. */
  select(id: Node): MindmapCommandResult;
  /** Selects several nodes, on which the `bulk…` commands act. An empty list ends the selection. */
  selectMany(ids: Iterable<string>): MindmapCommandResult;
  /** Shows only what is below a heading. The root, or nothing, shows all again. */
  focus(id?: Node): MindmapCommandResult;
  /** Moves the selection to a neighbour. */
  moveFocus(direction: MindmapArrow, id?: Node): MindmapCommandResult;
  /** Where a node stands in the note's text. */
  openText(node: MindmapLayoutNode | null): MindmapCommandResult;
  /** Hears where the person has moved the map. */
  updateViewport(viewport: MindmapViewport): MindmapCommandResult;
  /** Takes the sizes of nodes as they are drawn, all in one call for each frame. */
  setMeasuredSizes(sizes: Iterable<readonly [id: string, size: MindmapMeasuredSize]>): MindmapCommandResult;
  /** Ends what is being typed, then undoes the map's last change. */
  undo(): MindmapCommandResult;
  redo(): MindmapCommandResult;
  dispose(): void;
}

/** Positions, folds, and how the map is drawn. */
export interface MindmapPositionOperations {
  /** Shows a node where it is dragged. Nothing is kept. */
  previewPosition(id: Node, position: MindmapPoint | null): MindmapCommandResult;
  clearPreviewPosition(id: Node): MindmapCommandResult;
  /** Keeps a heading where it was dragged to. */
  commitPosition(id?: Node, position?: MindmapPoint): Promise<MindmapCommandResult>;
  /** "position": the node's own; "subtree": of all headings below it; "all": of the whole map. */
  resetPosition(scope?: "position" | "subtree" | "all", id?: Node): Maybe<MindmapCommandResult>;
  toggleCollapse(id?: Node): MindmapCommandResult;
  /** Shows or hides the text below a heading, or the blocks nested in a block. */
  toggleStackText(id?: Node): MindmapCommandResult;
  toggleAllText(id?: Node): MindmapCommandResult;
  setConnector(connector: MindmapConnector): Maybe<MindmapCommandResult>;
  setShowAllText(showAllText: boolean): Maybe<MindmapCommandResult>;
}

/** Typing into headings and blocks. At most one edit is open; each other command ends it first. */
export interface MindmapEditingOperations {
  beginLabelEdit(id?: Node): MindmapCommandResult;
  endLabelEdit(): MindmapCommandResult;
  beginBlockEdit(id?: Node): MindmapCommandResult;
  /** Opens a new, empty paragraph at the end of a heading's text. */
  createBlock(headingId?: Node): MindmapCommandResult;
  setBlockText(text: string): MindmapCommandResult;
  splitBlock(offset: number): MindmapCommandResult;
  indentBlock(direction?: "indent" | "outdent"): MindmapCommandResult;
  setBlockKind(kind: string): MindmapCommandResult;
  makeHeading(id?: Node, level?: number): MindmapCommandResult;
  removeEmptyBlock(): MindmapCommandResult;
  endBlockEdit(): MindmapCommandResult;
}

/** Commands on one node. */
export interface MindmapNodeOperations {
  move(command: MindmapMoveCommand): Promise<MindmapCommandResult>;
  create(command: MindmapCreateCommand): Promise<MindmapCommandResult>;
  canMove(command: MindmapMoveCommand): MindmapMoveCheck;
  moveBlock(id?: Node, direction?: "up" | "down"): MindmapCommandResult;
  /** Deletes a heading with all below it, once the person agrees, or a block of text. */
  deleteNode(id?: Node): Promise<MindmapCommandResult>;
  makeText(id?: Node): MindmapCommandResult;
  /** "#rrggbb"; anything else removes the colour. */
  setBranchColor(id?: Node, color?: string | null): MindmapCommandResult;
}

/** Commands on all selected nodes, each undone in one step. */
export interface MindmapBulkOperations {
  canBulkMove(target: Pick<MindmapMoveCommand, "destination" | "placement">): MindmapMoveCheck;
  bulkMove(target: Pick<MindmapMoveCommand, "destination" | "placement">): MindmapCommandResult;
  bulkIndent(direction?: "indent" | "outdent"): MindmapCommandResult;
  bulkConvert(kind?: "heading" | "text", options?: { readonly level?: number }): MindmapCommandResult;
  bulkTurnInto(kind: string): MindmapCommandResult;
  bulkFormat(format: string): MindmapCommandResult;
  bulkBranchColor(color?: string | null): MindmapCommandResult;
  bulkSelectionText(): BulkSelectionText | null;
  /** `takeBack` is called when that is undone. */
  bulkReplaceSelection(
    selection: BulkSelectionText | null,
    replacement?: string,
    takeBack?: () => void,
  ): MindmapCommandResult;
  bulkDelete(): Promise<MindmapCommandResult>;
}

/**
 * Stands between a map and its note: everything that people do in the map is an operation here, and each change of the
 * note or the view state gives a new snapshot. Where an operation takes a node, it is the selected one unless given.
 * After `dispose` nothing changes any more.
 */
export interface MindmapController
  extends MindmapViewOperations,
    MindmapPositionOperations,
    MindmapEditingOperations,
    MindmapNodeOperations,
    MindmapBulkOperations {}
