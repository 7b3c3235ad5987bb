/*
 * Keeps one open canvas in memory, apart from the component that draws it. A load reads the file
 * and the stored view state and fills the node list; edits, and changes that the drawing component
 * reports, then replace that list, tell its listeners and schedule a save. A save hands the list
 * to the board file and records history steps. Changes from elsewhere come in through the same
 * file and are merged into the current list. An editor has to come from create, because the
 * constructor alone leaves its operations and callbacks unset, and nothing can be edited until a
 * load has made the status ready.
 */
import type { NodeChangeset } from "@xyflow/react";
import { messageOf } from "../../../shared/error-message";
import { showToast } from "../../../ui/kit/toast";
import { offersNewNotes } from "../../../ui/note-actions/may-write";
import { followOpenDocument, ownReferences } from "../../../ui/note-session/open-documents";
import { ARROW_NODE, DEFAULT_ITEM_CARD_SIZE, FRAME_NODE } from "../../../ui/records/canvas/constants";
import { type CanvasFlowNodeOfFile, canvasNodesToFlow, canvasToFlow } from "../../../ui/records/canvas/flow";
import { normalizeViewport } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasPoint, CanvasRect, CanvasViewport } from "../../../ui/records/canvas/types";
import {
  type CanvasViewStatePatch,
  canvasLayoutActorFromViewState,
  canvasViewFlags,
  canvasViewportFromViewState,
  createCanvasLayoutActor,
  mergeCanvasViewState,
  mindmapViewportFromViewState,
} from "../../../ui/records/canvas/view-state";
import { createItemCardChangeHub } from "../../../ui/records/item-card/change-hub";
import type { PageContext } from "../../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { pathBesideNote, SIDECAR_KINDS } from "../../../ui/vault/data-layer/vault-files";
import { DiskRetry } from "../../../ui/vault/data-layer/writing/disk-retry";
import { isFromHere } from "../../../ui/vault/index/changed-by";
import { keyedChangesOf } from "../../../ui/vault/index/file-changes";
import { notePath } from "../../../ui/vault/index/path-rules";
import { VAULT_STORAGE_RECOVERED } from "../../../ui/vault/startup/vault-folder";
import { forgetWrittenLabel, writeLeftLabel } from "../board/half-typed-label";
import type {
  CanvasEditOptions,
  CanvasEditorCore,
  CanvasEditorInternals,
  CanvasEditorOperations,
  CanvasNodeList,
  CanvasSaveOptions,
} from "../contracts/editor";
import type { CanvasBoardNode, CanvasNodeCallbacks } from "../contracts/node-data";
import type { CanvasPatch } from "../contracts/patch";
import { settleKeyMoves } from "../gestures/key-moves";
import { PendingSteps, savedSteps } from "../history/pending-steps";
import { applyNodeChanges } from "./apply-changes";
import { BoardFile } from "./board-file";
import { createBoardView } from "./board-view";
import { editorOperations } from "./families";
import { findFreePlace, findLargePlace } from "./free-place";
import { nodeCallbacks } from "./node-callbacks";
import { flowNodesBounds, flowNodeToCanvasNode, measuredSize } from "./node-forms";
import { nodeIndex, selectedNodes } from "./node-index";
import { addNodesWithFrameMembership, applyNodePatch, mapChanged } from "./node-operations";
import { NodeOrder } from "./node-order";
import { canvasReferenceOwner } from "./reference-owner";
import { SaveScheduler } from "./save-scheduler";
import { asCanvasDocument, takeInForeignChange } from "./take-in";

const FIT_PADDING = 0.16;
const FIT_DURATION_MS = 200;
/**
 * Each move of the viewport restarts this wait, so one long pan writes the view state once, after
 * its last step.
 */
const VIEW_SAVE_DELAY_MS = 600;
/** Several words of one write come together. */
const REFRESH_DELAY_MS = 120;
/**
 * Both the step to the right and down for a card that finds no free place, and the distance below
 * which two corners count as the same place.
 */
const CASCADE_STEP = 24;
/** The palettes at the lower edge cover this much of the board, in pixels. */
export const PALETTE_ROOM = 64;

/** What the component that draws the board can do for the editor. */
/** So long another program may take to give a file another name. */
const RENAMED_WITHIN_MS = 1500;

/**
 * Comes through attach and goes when null is attached, so the editor has to cope with having none.
 */
export interface BoardScreen {
  readonly element: HTMLElement;
  getViewport(): CanvasViewport;
  setViewport(viewport: CanvasViewport, options?: { readonly duration?: number }): void;
  /** Shows a part of the board whole. */
  fitBounds(bounds: CanvasRect, options: { readonly padding: number; readonly duration: number }): Promise<unknown>;
  /**
   * Takes window coordinates, such as those of getBoundingClientRect, and gives coordinates on the
   * board.
   */
  screenToFlow(point: CanvasPoint): CanvasPoint;
  flowToScreen(point: CanvasPoint): CanvasPoint;
  announce(text: string): void;
}

export interface CanvasEditorPorts {
  readonly canvasId: string;
  readonly page: PageContext;
  readonly data: VaultDataLayer;
  /** The canvas is gone for good. */
  onDeleted(): void;
}

/** The canvases of which a message says that others changed the same things. It stays until the person has read it. */
const toldContested = new Set<string>();

/**
 * The set belongs to the module, so two editors of one canvas share a single message. A second
 * clash adds nothing until the first message is dismissed.
 */
function tellContested(canvasId: string): void {
  if (toldContested.has(canvasId)) return;
  toldContested.add(canvasId);
  showToast({
    message:
      "This canvas changed elsewhere in the same area. It shows the other change; yours is in its History, under More actions.",
    duration: 0,
    onDismiss: () => toldContested.delete(canvasId),
  });
}

/** One open canvas, without what draws it. */
export class CanvasEditor implements CanvasEditorCore {
  readonly canvasId: string;
  readonly page: PageContext;
  readonly data: VaultDataLayer;
  readonly view = createBoardView();
  readonly maps: CanvasEditorCore["maps"] = new Map();
  /**
   * Every decorated node gets this hub as its invalidationStore, to hear which ids changed in the
   * vault.
   */
  readonly changes;
  private readonly file: BoardFile;
  private readonly saves: SaveScheduler;
  /**
   * Collects the list at each scheduled save. A save takes what has gathered, so that several
   * edits written at once can still become separate history steps.
   */
  private readonly steps = new PendingSteps();
  private readonly order = new NodeOrder();
  private readonly listeners = new Set<() => void>();
  /**
   * What dispose has to call to undo the subscriptions made in follow.
   */
  private readonly endings: (() => void)[] = [];
  /**
   * Set by create after the constructor, since the families need the editor itself. Neither this
   * nor callbacks may be read before then.
   */
  private operations!: CanvasEditorOperations;
  private callbacks!: CanvasNodeCallbacks;
  /**
   * Replaced as a whole and compared by identity: the same array means that nothing changed.
   */
  private list: CanvasNodeList = [];
  private screen: BoardScreen | null = null;
  /**
   * The view state as the last load found it. Nodes made later still look up their map viewport
   * here.
   */
  private viewState: unknown = null;
  private actor: string | null = null;
  /**
   * Counts the loads, so that one which was overtaken while waiting can tell and drop its result.
   */
  private loads = 0;
  /** Its note wasn't there: a folder of others opens before its notes are known. */
  private isAwaited = false;
  /**
   * The viewport still to be shown: a load sets it, and the first screen to take it clears it.
   */
  private startViewport: CanvasViewport | "fit" | null = null;
  private failure: { readonly message: string; dismiss(): void } | null = null;
  private viewTimer: ReturnType<typeof setTimeout> | undefined;
  private refreshTimer: ReturnType<typeof setTimeout> | undefined;
  private isDisposed = false;
  private readonly lastTry = new DiskRetry(() => this.leave());
  /**
   * The list last given to file.keep, so that the same board isn't kept twice.
   */
  private keptList: CanvasNodeList | null = null;
  /**
   * These functions read saves only when called; field initialisers run before the constructor
   * body that sets it.
   */
  private readonly stopFollowing = followOpenDocument(
    () => this.bringToRest(),
    () => !this.saves.isDirty,
  );

  private constructor(private readonly ports: CanvasEditorPorts) {
    ({ canvasId: this.canvasId, page: this.page, data: this.data } = ports);
    const { canvasId, data } = this;
    // Two sources feed the hub: vault events, reduced to the ids they touch, and texts taken in,
    // which come with their key.
    this.changes = createItemCardChangeHub({
      subscribeChanges(listener) {
        const endings = [
          data.onVaultChange((event) => listener(keyedChangesOf(event).map(({ id }) => id))),
          data.onTextTakenIn((key) => listener([key])),
        ];
        return () => {
          for (const end of endings) end();
        };
      },
      onVaultFileChange: (path, listener) => data.onVaultFileChange(path, listener),
    });
    this.file = new BoardFile({
      canvasId,
      data,
      // Makes an actor on first need if no load has set one yet, and stays with it until a load
      // does.
      layoutActor: () => (this.actor ??= createCanvasLayoutActor()),
      // Merges into the list as it is now, with edits that aren't saved yet. Added nodes get the
      // same decoration as loaded ones, and no save is scheduled from here.
      onForeignChange: (change) => {
        const make = (nodes: readonly CanvasNode[]) => this.nodesFromCanvas(nodes);
        this.replaceNodes(this.normalizeCanvasFlowNodes(takeInForeignChange(this.list, change, make)));
        // The boards from before don't know what others added: between them it would look like our doing.
        this.steps.take(this.list);
      },
      onContested: () => tellContested(canvasId),
    });
    this.saves = new SaveScheduler({
      // Reads the list when the save runs, not when it was scheduled, so edits made in between go
      // along.
      save: (options) => this.guardedCanvasSave(this.list, options),
      onFailure: (error) => this.sayFailure(error),
      // During a drag the list holds places that are still changing.
      isBusy: () => this.view.get().draggedId !== null,
    });
  }

  /** The editor with every operation on it. */
  static create(ports: CanvasEditorPorts): CanvasEditor & CanvasEditorInternals {
    const core = new CanvasEditor(ports);
    // The families get the record that they are about to complete; none calls it before this function has ended.
    const editor = core as CanvasEditor & CanvasEditorInternals;
    core.operations = editorOperations(editor);
    Object.assign(editor, core.operations);
    // Has to come after the operations are on the editor: nodeCallbacks copies onHoverWikilink at
    // once, and it would be undefined before.
    core.callbacks = nodeCallbacks(editor);
    core.follow(editor);
    return editor;
  }

  private follow(editor: CanvasEditorInternals): void {
    const { canvasId, data } = this;
    // Restarts the wait at each event: three writes 50 ms apart lead to one refresh, 120 ms after
    // the last.
    const refresh = () => {
      clearTimeout(this.refreshTimer);
      this.refreshTimer = setTimeout(() => void this.refresh(), REFRESH_DELAY_MS);
    };
    // The path of the watched file follows from the path of the note, so a new name needs a new
    // watch. Without metadata there is no path; the empty function keeps stopWatching callable.
    const watch = () => {
      const meta = data.getFile(canvasId);
      if (!meta) return () => {};
      return data.onVaultFileChange(pathBesideNote(notePath(meta), SIDECAR_KINDS.canvas), refresh);
    };
    let stopWatching = watch();
    this.changes.start();
    let leaving: ReturnType<typeof setTimeout> | undefined;
    // Only a failed board is loaded again. Loading one that is shown would replace its list,
    // unsaved edits included.
    const showAgain = () => {
      if (this.view.get().status === "failed") void this.loadCanvasIntoEditor();
    };
    window.addEventListener(VAULT_STORAGE_RECOVERED, showAgain);
    this.endings.push(
      data.onVaultChange(() => {
        // Goes on only if the last load failed for want of the note and the note is known by now.
        // The earlier watch may have had no path, so it is set up anew before loading.
        if (!this.isAwaited || !data.getFile(canvasId)) return;
        stopWatching();
        stopWatching = watch();
        void this.loadCanvasIntoEditor();
      }),
      () => window.removeEventListener(VAULT_STORAGE_RECOVERED, showAgain),
      () => stopWatching(),
      () => this.changes.destroy(),
      () => clearTimeout(leaving),
      data.onFileChange(canvasId, ({ kind, origin }) => {
        // Whatever is told next about this file calls off a deletion that is still waiting.
        clearTimeout(leaving);
        if (kind === "deleted" && !data.getFile(canvasId)) {
          // A deletion made here is certain, so it needs no wait.
          if (isFromHere(origin)) return this.ports.onDeleted();
          // Another program may only have given it another name, which is told a moment later.
          leaving = setTimeout(() => !data.getFile(canvasId) && this.ports.onDeleted(), RENAMED_WITHIN_MS);
          return;
        }
        // It may have another name now.
        stopWatching();
        stopWatching = watch();
      }),
      data.onFilePathMoves((moves) => editor.followMovedFiles(moves)),
      ownReferences(data, canvasId, "canvas", canvasReferenceOwner(editor)),
    );
  }

  /** Reads the canvas and shows it. */
  async loadCanvasIntoEditor(): Promise<void> {
    // Loads can overlap, for instance when storage recovers during a refresh. Only the one with
    // the highest number may touch the list and the view.
    this.loads += 1;
    const load = this.loads;
    let read: Awaited<ReturnType<BoardFile["read"]>>;
    let viewState: unknown;
    try {
      // Cleared before the waits, so that a vault event during this load doesn't start another.
      this.isAwaited = false;
      // The index of a start may be older than a canvas that was made just before the last end.
      if (!this.data.getFile(this.canvasId)) await this.data.ensureMetaById(this.canvasId);
      // A view state that can't be read counts as none, whereas a failing read of the canvas ends
      // in the catch below.
      [read, viewState] = await Promise.all([
        this.file.read(),
        this.data.getViewState(this.canvasId).catch(() => null),
      ]);
    } catch (error) {
      // When a reload fails, a board that is already shown stays as it is.
      if (load === this.loads && !this.isLoaded()) {
        // JSON.parse throws a SyntaxError on broken text.
        const problem = error instanceof SyntaxError ? "its file is damaged." : messageOf(error);
        // With the metadata still missing, the vault listener in follow loads again as soon as the
        // note is known.
        this.isAwaited = !this.data.getFile(this.canvasId);
        this.view.set({ status: "failed", problem });
      }
      return;
    }
    // The last wait is over here. What follows runs in one go, so no other load can come between
    // the list, the base and the status.
    if (load !== this.loads || this.isDisposed) return;
    const { problem } = read;
    const isReadOnly = problem !== "" || !offersNewNotes(this.data);
    // Holds two documents: own is what the board shows, and before becomes the base of the file. A
    // read-only board takes neither, since it couldn't save them.
    const left = isReadOnly ? null : read.left;
    const canvas = left ? asCanvasDocument(left.own) : read.canvas;
    const storedViewport = normalizeViewport(canvas.viewport);
    // A viewport of 0, 0 at zoom 1 counts as none. Such a canvas opens fitted to its nodes, unless
    // the view state has a viewport.
    const hasOwnView = storedViewport.x !== 0 || storedViewport.y !== 0 || storedViewport.zoom !== 1;
    const saved = canvasViewportFromViewState(viewState);
    // The person's stored viewport goes before the one in the file; null leads to a fit.
    const start = saved ?? (hasOwnView ? storedViewport : null);
    // Has to be set before the nodes are made, because decorate reads it.
    this.viewState = viewState;
    const storedActor = canvasLayoutActorFromViewState(viewState);
    this.actor = storedActor ?? createCanvasLayoutActor();
    // Stores what was lacking: a new actor, the viewport taken over from the file, or both.
    if (!storedActor || (!saved && start)) {
      this.saveViewState({
        ...(!storedActor && { layoutActor: this.actor }),
        ...(!saved && start && { viewport: start }),
      });
    }
    this.file.base = left ? asCanvasDocument(left.before) : canvas;
    const nodes = uniqueNodes(canvasToFlow(canvas)).map((node) => this.decorate(node));
    this.replaceNodes(this.normalizeCanvasFlowNodes(nodes));
    // The nodes are in place before the status says ready, and the save below comes after it,
    // because scheduleSave does nothing on a board that isn't ready.
    this.view.set({
      ...canvasViewFlags(viewState),
      viewport: start ?? storedViewport,
      status: isReadOnly ? "read-only" : "ready",
      problem,
    });
    // The board taken over differs from its file until it is saved, and it may have no nodes at
    // all.
    if (left) this.scheduleSave({ allowEmpty: true });
    if (!isReadOnly) writeLeftLabel(this, this.callbacks);
    this.startViewport = start ?? "fit";
    // If no screen is attached by the next frame, the viewport waits for attach. A newer load
    // brings its own.
    requestAnimationFrame(() => load === this.loads && this.applyStartViewport());
  }

  /** The component that draws the board is there, or went. */
  attach(screen: BoardScreen | null): void {
    this.screen = screen;
    if (screen) this.applyStartViewport();
  }

  /**
   * Needs a screen and a viewport. A load and attach both call it, and whichever comes second does
   * the work.
   */
  private applyStartViewport(): void {
    const { screen, startViewport } = this;
    if (!screen || !startViewport) return;
    // Cleared before use, so that a screen attached later doesn't throw the person back to the
    // start.
    this.startViewport = null;
    if (startViewport !== "fit") {
      screen.setViewport(startViewport, { duration: 0 });
    } else {
      // The fit is worked out by the screen, so the resulting viewport is read back from it, even
      // after a fit that failed.
      const readBack = () => this.view.set({ viewport: screen.getViewport() });
      this.fit(this.list, 0).then(readBack, readBack);
    }
  }

  element(): HTMLElement | null {
    return this.screen?.element ?? null;
  }

  isLoaded(): boolean {
    const { status } = this.view.get();
    return status === "ready" || status === "read-only";
  }

  /**
   * True for every status but ready, a failed load included, so it isn't the opposite of isLoaded.
   */
  isReadOnly(): boolean {
    return this.view.get().status !== "ready";
  }

  /**
   * An arrow function, so that it can be handed on without losing its editor, as refresh does.
   */
  nodes = (): CanvasNodeList => this.list;

  node(id: string): CanvasBoardNode | undefined {
    // An unknown id becomes place -1, where an array gives undefined.
    return this.list[nodeIndex(this.list).places.get(id) ?? -1];
  }

  canvasNodes(): readonly CanvasNode[] {
    return this.list.map(flowNodeToCanvasNode);
  }

  subscribeNodes = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /**
   * The list is set nowhere else after construction. The listeners are called from a copy, so one
   * may unsubscribe during the call. Saving is left to the caller.
   */
  replaceNodes(nodes: CanvasNodeList): void {
    if (nodes === this.list) return;
    this.list = nodes;
    for (const listener of [...this.listeners]) listener();
  }

  /**
   * The change must return the very array it got when it has nothing to do; edit then answers
   * false and schedules no save. Otherwise the result is put in order, shown and, unless save is
   * false, scheduled for saving.
   */
  edit(
    change: (nodes: CanvasNodeList) => CanvasNodeList,
    { smartBindings = false, allowEmpty = false, save = true }: CanvasEditOptions = {},
  ): boolean {
    if (this.isReadOnly()) return false;
    const changed = change(this.list);
    if (changed === this.list) return false;
    this.replaceNodes(this.normalizeCanvasFlowNodes(changed, { smartBindings }));
    if (save) this.scheduleSave({ allowEmpty });
    return true;
  }

  applyPatch(patch: CanvasPatch, options?: CanvasEditOptions): boolean {
    const make = (added: readonly CanvasNode[]) => this.nodesFromCanvas(added);
    // The options come last, so a caller can still switch smartBindings off.
    return this.edit((nodes) => applyNodePatch(nodes, patch, make), { smartBindings: true, ...options });
  }

  addNodes(added: readonly CanvasNode[], options: { readonly select?: boolean; readonly fit?: boolean } = {}): void {
    if (added.length === 0) return;
    if (this.isReadOnly()) {
      showToast({ message: "Nothing can be added to this canvas now." });
      return;
    }
    const made = this.nodesFromCanvas(added);
    // False means that the board stayed as it was, so there is nothing to select or to show.
    if (!this.edit((nodes) => addNodesWithFrameMembership(nodes, made))) return;
    const ids = added.map((node) => node.id);
    if (options.select) this.select(ids);
    if (options.fit) this.fitNodes(ids);
  }

  /**
   * Callers set smartBindings where places or sizes may have changed, as after a patch, a move or
   * a resize. A mere change of selection leaves it off.
   */
  normalizeCanvasFlowNodes(
    nodes: CanvasNodeList,
    { smartBindings = false }: { readonly smartBindings?: boolean } = {},
  ): CanvasNodeList {
    return this.order.apply(nodes, smartBindings);
  }

  nodesFromCanvas(nodes: readonly CanvasNode[]): CanvasNodeList {
    return canvasNodesToFlow(nodes).map((node) => this.decorate(node));
  }

  /**
   * Turns a node of the file into one of the board, with its own copies of style and position. In
   * data the later spreads win: the node's data lies over the callbacks, and the ids, the type and
   * the hub lie over both.
   */
  private decorate(node: CanvasFlowNodeOfFile): CanvasBoardNode {
    const { width, height } = node.style;
    const mindmapViewport = mindmapViewportFromViewState(this.viewState, node.id);
    return {
      ...node,
      style: { ...node.style },
      position: { ...node.position },
      width,
      height,
      // As if it had been measured, so that what is out of view needn't be drawn for that.
      measured: measuredSize(node.style),
      handles: [],
      domAttributes: { "aria-labelledby": nodeNameId(this.canvasId, node.id) },
      ...(node.type === ARROW_NODE && { dragHandle: ".canvas-arrow-body-drag-surface" }),
      data: {
        ...this.callbacks,
        ...node.data,
        canvasId: this.canvasId,
        canvasNodeId: node.id,
        canvasNodeType: node.type,
        invalidationStore: this.changes,
        ...(mindmapViewport && { mindmapViewport }),
      },
    };
  }

  selectedIds(): readonly string[] {
    return selectedNodes(this.list).map((node) => node.id);
  }

  /**
   * Makes exactly these ids the selection and deselects the rest. Nodes that are right already
   * keep their identity; a missing selected counts as false.
   */
  select(ids: readonly string[]): void {
    const wanted = new Set(ids);
    const next = mapChanged(this.list, (node) => {
      const selected = wanted.has(node.id);
      return (node.selected ?? false) === selected ? node : { ...node, selected };
    });
    this.replaceNodes(this.normalizeCanvasFlowNodes(next));
  }

  /** Takes in what the component did: measured, selected, moved by keys or resized by handles. */
  receiveNodeChanges(changes: NodeChangeset<CanvasBoardNode>): void {
    const moved = changes.getByType("position");
    const sized = changes.getByType("dimensions");
    const isLocked = this.isReadOnly();
    // Moves don't reach a locked board, while measuring and selecting other nodes still does.
    if (isLocked) for (const change of moved) changes.removeForNode(change.id);
    if (changes.isEmpty()) return;
    const changed = applyNodeChanges(this.list, changes);
    // A move without a drag or a new size is taken to come from the keys. It is settled against
    // the list from before.
    const isByKeys = moved.length > 0 && sized.length === 0 && this.view.get().draggedId === null;
    const next = isByKeys ? settleKeyMoves(this.list, changed, new Set(moved.map(({ id }) => id))) : changed;
    // A size that was only measured comes without setAttributes and asks for no new bindings.
    const hasNewPlaces = moved.length > 0 || sized.some((change) => change.setAttributes);
    this.replaceNodes(this.normalizeCanvasFlowNodes(next, { smartBindings: hasNewPlaces }));
    // During a drag, dragging is true and nothing is saved until a move comes without it. For
    // sizes only an explicit false counts, because a plain measurement leaves resizing undefined
    // and must not cause a save.
    const isAtRest =
      moved.some((change) => change.dragging !== true) || sized.some((change) => change.resizing === false);
    if (isAtRest && !isLocked) this.scheduleSave();
  }

  baseCanvas() {
    return this.file.base;
  }

  /**
   * Notes the current list as a step, so the list has to be replaced before this is called.
   */
  scheduleSave(options?: CanvasSaveOptions): void {
    if (this.isReadOnly()) return;
    this.steps.add(this.list);
    this.saves.schedule(options);
  }

  flushSaves(): Promise<void> {
    return this.saves.flush();
  }

  async guardedCanvasSave(
    nodes: CanvasNodeList,
    { allowEmpty, record = true }: CanvasSaveOptions = {},
  ): Promise<boolean> {
    if (this.isReadOnly()) return false;
    // Taken before the wait: steps added while the file is being written belong to the next save.
    const between = this.steps.take(nodes);
    const saved = await this.file.save(nodes, { ...(allowEmpty !== undefined && { allowEmpty }) });
    // Reached whenever the file didn't throw, so an old failure message goes even if the status
    // isn't "saved".
    this.failure?.dismiss();
    if (saved.status !== "saved") return false;
    forgetWrittenLabel(this.canvasId, nodes);
    // With record false the file is written, but history gets no step.
    if (record) for (const step of savedSteps(saved, between)) this.operations.recordCanvasChange(...step);
    return true;
  }

  /** Before the board goes. One that its file doesn't take stays among the earlier versions. */
  private async bringToRest(): Promise<void> {
    // Tries an ordinary save first and gives the board to file.keep when that throws. An error
    // from keep reaches the caller, and leave depends on it to try again.
    try {
      await this.flushSaves();
    } catch {
      if (this.keptList === this.list) return;
      await this.file.keep(this.list);
      this.keptList = this.list;
      // An open board is done here; only a closed one makes the last attempt below.
      if (!this.isDisposed) return;
      // The disk takes something again, so it may take the file, too.
      const isSaved = await this.flushSaves().then(
        () => true,
        () => false,
      );
      if (isSaved) return;
      this.failure?.dismiss();
      showToast({ message: "The canvas could not be saved. Your board is kept in its History." });
    }
  }

  /** What neither its file nor History takes is kept in memory until the disk does, as long as the canvas exists. */
  private leave(): void {
    // Called by dispose and again by lastTry. The canvas stays among the open documents until its
    // board has come to rest.
    this.bringToRest().then(this.stopFollowing, () => {
      if (this.data.getFile(this.canvasId)) this.lastTry.wait();
    });
  }

  private sayFailure(error: unknown): void {
    const message = `The canvas could not be saved: ${messageOf(error)}`;
    // The next tries by itself fail alike.
    if (message === this.failure?.message) return;
    // The older message goes before the new one is stored, because its onDismiss sets the field to
    // null.
    this.failure?.dismiss();
    const dismiss = showToast({
      message,
      duration: 0,
      action: { label: "Try again", onClick: () => void this.flushSaves().catch(() => {}) },
      onDismiss: () => {
        this.failure = null;
      },
    });
    this.failure = { message, dismiss };
  }

  private async refresh(): Promise<void> {
    if (this.isDisposed) return;
    // It may be whole by now. Whoever only reads it looks on where they are.
    const isReader = this.isLoaded() && this.view.get().problem === "" && !offersNewNotes(this.data);
    // A full load would also set the start viewport again, which is why a reader of a sound board
    // goes on to the merge below.
    if (this.isReadOnly() && !isReader) return this.loadCanvasIntoEditor();
    // What is unsaved here meets the file in its own save.
    if (this.saves.isDirty) return;
    // Hands over the function and not the list, so the nodes can be read as they are at the moment
    // of need.
    await this.file.refresh(this.nodes).catch((error) => console.warn("[canvases] refresh failed:", error));
  }

  screenToFlow(point: CanvasPoint): CanvasPoint {
    // Without a screen the point comes back unchanged.
    return this.screen?.screenToFlow(point) ?? point;
  }

  flowToScreen(point: CanvasPoint): CanvasPoint {
    return this.screen?.flowToScreen(point) ?? point;
  }

  setViewport(viewport: CanvasViewport, options?: { readonly duration?: number }): void {
    this.screen?.setViewport(viewport, options);
  }

  /**
   * Without ids the whole board is fitted, whereas an empty array stands for no node at all.
   */
  fitNodes(ids?: readonly string[]): void {
    const wanted = ids && new Set(ids);
    void this.fit(wanted ? this.list.filter((node) => wanted.has(node.id)) : this.list, FIT_DURATION_MS);
  }

  private async fit(nodes: CanvasNodeList, duration: number): Promise<void> {
    const bounds = flowNodesBounds(nodes.filter((node) => !node.hidden));
    if (bounds) await this.screen?.fitBounds(bounds, { padding: FIT_PADDING, duration });
  }

  /** The person looks elsewhere. */
  viewportMoved(viewport: CanvasViewport): void {
    this.view.set({ viewport });
    clearTimeout(this.viewTimer);
    // The viewport is read when the timer ends, so the last one counts.
    this.viewTimer = setTimeout(() => this.saveViewState({ viewport: this.view.get().viewport }), VIEW_SAVE_DELAY_MS);
  }

  saveViewState(patch: CanvasViewStatePatch): void {
    // In other kinds of workspace the patch is dropped without a word.
    if (this.data.workspaceContext.kind !== "personal") return;
    this.data
      .updateViewState(this.canvasId, (state) => mergeCanvasViewState(state, patch))
      .catch((error) => console.warn("[canvases] the view wasn't kept:", error));
  }

  /**
   * Gives the upper left corner for something new, in board coordinates. A large thing gets its
   * place from findLargePlace; a card goes to a free place or, failing that, to the middle, moved
   * on until no other corner is close.
   */
  insertionPoint(size: Pick<CanvasRect, "width" | "height"> = DEFAULT_ITEM_CARD_SIZE, isLarge = false): CanvasPoint {
    const box = this.element()?.getBoundingClientRect();
    const start = this.screenToFlow({ x: box?.left ?? 0, y: box?.top ?? 0 });
    // Both corners are converted, so the zoom counts: a box of 1000 by 764 pixels gives an area of
    // 1000 by 700 at zoom 1 and 500 by 350 at zoom 2.
    const end = this.screenToFlow({ x: box?.right ?? 0, y: (box?.bottom ?? 0) - PALETTE_ROOM });
    const area = { ...start, width: end.x - start.x, height: end.y - start.y };
    // A card may go into a frame. What is larger would lie across its edge.
    const open = isLarge ? [ARROW_NODE] : [ARROW_NODE, FRAME_NODE];
    const covering = this.list.filter(({ type = "", hidden }) => !hidden && !open.includes(type));
    const taken = covering.map(flowNodeToCanvasNode);
    if (isLarge) return findLargePlace(area, size, taken);
    const free = findFreePlace(area, size, taken);
    if (free) return free;
    const at = {
      x: Math.round(start.x + (area.width - size.width) / 2),
      y: Math.round(start.y + (area.height - size.height) / 2),
    };
    // Adds up both directions: a corner 10 to the right and 10 down is 20 away, below 24, and
    // blocks. Each step moves 48 in this measure, so one node can block one step at most and the
    // loop ends.
    const isTaken = () =>
      this.list.some(({ position }) => Math.abs(position.x - at.x) + Math.abs(position.y - at.y) < CASCADE_STEP);
    while (isTaken()) {
      at.x += CASCADE_STEP;
      at.y += CASCADE_STEP;
    }
    return at;
  }

  announce(text: string): void {
    this.screen?.announce(text);
  }

  /** Ends the editor once everything is saved. */
  dispose(): void {
    if (this.isDisposed) return;
    // Set first, because loads and refreshes under way stop at it and bringToRest tries once more
    // for a closed board.
    this.isDisposed = true;
    clearTimeout(this.refreshTimer);
    // Saves the viewport now instead of waiting for the timer. A board that was never moved has
    // none to save.
    if (this.viewTimer) {
      clearTimeout(this.viewTimer);
      this.saveViewState({ viewport: this.view.get().viewport });
    }
    for (const end of this.endings) end();
    this.saves.dispose();
    this.leave();
  }
}

/** The id of the element that says a node's name. A canvas that is open twice says the same in both places. */
export function nodeNameId(canvasId: string, nodeId: string): string {
  // A space would split the id in two, because aria-labelledby takes a list parted by spaces.
  // Canvas "a b" with node "n1" gives "canvas-node-name-a_b-n1".
  return `canvas-node-name-${canvasId}-${nodeId}`.replace(/\s/g, "_");
}

/** A damaged file may name a card twice. The board shows it once, and writes nothing. */
function uniqueNodes(nodes: readonly CanvasFlowNodeOfFile[]): readonly CanvasFlowNodeOfFile[] {
  const seen = new Set<string>();
  // Set.add returns the set, which is truthy, so the first node of an id stays and later ones go.
  return nodes.filter(({ id }) => !seen.has(id) && seen.add(id));
}
