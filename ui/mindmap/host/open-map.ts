import { Slices } from "../../../shared/slices";
import type { HoverCallback } from "../../editor/kit/contracts/link-hover";
import { openNoteProjection } from "../../editor/surfaces/projection/open-projection";
import { showConfirmDialog } from "../../kit/dialogs";
import { showToast } from "../../kit/toast";
import type { NoteBodyHistory } from "../../note-session/lease";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { createMindmapAnchorService } from "../anchors/anchor-service";
import { bindBlockText } from "../block-text/bind-block-text";
import { mindmapDeleteConfirmation } from "../commands/delete-confirmation";
import type { MindmapAnchorService } from "../contracts/anchors";
import type {
  MindmapCommandResult,
  MindmapConfirmRequest,
  MindmapController,
  MindmapTextTarget,
} from "../contracts/controller";
import type { LayoutFieldWrite } from "../contracts/history";
import type { MindmapLayoutNode } from "../contracts/layout";
import type { MindmapSurfaceHandle, MindmapSurfaceProps } from "../contracts/surface";
import type { FrameSize, MindmapViewport, MindmapViewState } from "../contracts/view-state";
import { createMindmapController } from "../controller/create-controller";
import { createMindmapHistory } from "../history/mindmap-history";
import {
  boundsOfNodes,
  DEFAULT_MINDMAP_VIEWPORT,
  fitContainerToBounds,
  normalizeMindmapViewport,
} from "../minimap/viewport";
import { mountMindmapSurface } from "../mount";
import { estimateSizes } from "../surface/estimate-sizes";
import { type MindmapOpenTarget, resolveMindmapOpenAction } from "../view-state/open-action";
import { fitMindmapContainer, type MapContainer } from "./fit-container";

/** Shorter than it takes to look up from what one types. */
const TYPING_PAUSE_MS = 200;

/** Where a host keeps how the map is drawn. */
export interface MindmapStateStore {
  getState(): MindmapViewState;
  /** Whether somebody has looked at the map before: it isn't fitted into its frame then. */
  hasSavedViewport(): boolean;
  /** False when the change couldn't be kept. */
  update(patch: MindmapViewState): Promise<boolean>;
  /** Gives fields back the values that undo or redo names, before it returns. */
  applyFields(fields: readonly LayoutFieldWrite[]): void;
  /** Hears of all changes but those of the viewport. */
  onChange(listener: () => void): () => void;
  /** False where folds last only as long as the map is open: no heading gets an anchor for them then. */
  readonly keepsFolds?: boolean;
}

export interface OpenMapPorts {
  readonly noteId: string;
  readonly data: VaultDataLayer;
  readonly host: HTMLElement;
  readonly state: MindmapStateStore;
  /** Ends an opening that nobody waits for any more. */
  readonly signal: AbortSignal;
  getTitle(): string;
  onTitleChange(listener: () => void): () => void;
  readonly onHoverWikilink: HoverCallback | null;
  /** How large the host draws the map, where that isn't its own size. Call `redraw` when it changes. */
  outerZoom?(): number;
  /** Where the map lies in something that can take another size. */
  readonly container?: MapContainer;
  /** Whether the note is only to be read, as this device has it. */
  isReading(): boolean;
  onReadingChange(listener: () => void): () => void;
  /** Takes the text of selected nodes to the assistant, where there is one. */
  readonly onAskAi?: MindmapSurfaceProps["onAskAi"];
  /** Opens another note. */
  open(target: MindmapOpenTarget): void;
  /** Shows a line of this note's text. */
  showText(target: MindmapTextTarget): void;
}

/** A note that is open as a map. */
export interface OpenedMap {
  readonly controller: MindmapController;
  /** Only a map that is seen is drawn. */
  setShown(isShown: boolean): void;
  redraw(): void;
  focus(): void;
  /** Gives the container the size of the map; see `OpenMapPorts.container`. */
  fitContainer(): void;
  dispose(): void;
}

/** Opens a note as a map in an element. Null when it was closed meanwhile. */
export async function openMap(ports: OpenMapPorts): Promise<OpenedMap | null> {
  const { noteId, data, state, signal, container } = ports;
  const projection = await openNoteProjection(noteId, { kind: "whole" }, { signal });
  if (signal.aborted) {
    await projection.release();
    return null;
  }
  const slices = new Slices();
  const bodyHistory = projection.createBodyHistory();
  const journal = createMindmapHistory({
    bodyHistory,
    readLayout: () => ({ viewport: DEFAULT_MINDMAP_VIEWPORT, ...state.getState(), ...container?.getSize() }),
    applyLayout(fields) {
      const isSize = ({ path }: LayoutFieldWrite) => path === "width" || path === "height";
      if (container && fields.some(isSize)) {
        const sizes = fields.filter(isSize).map(({ path, value }) => [path, value]);
        if (!container.resize({ ...container.getSize(), ...Object.fromEntries(sizes) })) return false;
      }
      state.applyFields(fields.filter((field) => !isSize(field)));
      const { viewport } = state.getState();
      if (viewport) shown.place(normalizeMindmapViewport(viewport));
      return true;
    },
  });
  const anchors = createMindmapAnchorService({
    noteId,
    projection,
    ensureBlockAnchor: (...request) => data.ensureBlockAnchor(...request),
    isReading: ports.isReading,
  });
  let pause: ReturnType<typeof setTimeout> | undefined;
  const controller = createMindmapController({
    projection,
    anchorPort: anchors,
    historyPort: { bodyHistory, journal },
    layoutPort: {
      getCurrent: () => state.getState(),
      update: (next) => state.update(next),
      subscribe: (listener) => state.onChange(listener),
    },
    ...(state.keepsFolds !== false && { foldPort: { update: (folds) => state.update(folds) } }),
    metadataPort: { getTitle: ports.getTitle, subscribe: ports.onTitleChange },
    confirm: confirmDeletion,
    navigationPort: { emitIntent: ({ viewport }) => void state.update({ viewport }) },
    onStatus: ({ message }) => showToast({ message }),
    // What is typed also changes a node's size, which is measured a frame later: both are laid out at once then.
    afterPaint: (work) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(work))),
    afterTyping(work) {
      clearTimeout(pause);
      pause = setTimeout(work, TYPING_PAUSE_MS);
    },
  });

  const shown = new ShownMap({ ...ports, controller, bodyHistory, anchors });
  const stopReading = ports.onReadingChange(() => shown.update());
  await layOut(controller, slices, signal);
  return {
    controller,
    setShown: (isShown) => (isShown ? shown.show() : shown.hide()),
    redraw: () => shown.update(),
    focus: () => shown.focus(),
    fitContainer() {
      if (!container) return;
      const { height } = container.getSize();
      const fit = fitContainerToBounds(boundsOfNodes(controller.getSnapshot().model.nodes), {
        titleSpace: height - ports.host.clientHeight,
        minSize: container.minSize,
      });
      const result = fitMindmapContainer(fit, container.id, journal);
      if ("status" in result && !["committed", "noop"].includes(result.status)) {
        showToast({ message: "This card can't take another size." });
      }
    },
    dispose() {
      shown.hide();
      stopReading();
      anchors.dispose();
      controller.dispose();
      journal.dispose();
      void projection.release();
    },
  };
}

/** A long note is read, measured and laid out in turns of their own: all at once they would hold up the window. */
async function layOut(controller: MindmapController, slices: Slices, signal: AbortSignal): Promise<void> {
  const isWanted = async () => {
    if (slices.due()) await slices.rest();
    return !signal.aborted;
  };
  if (!(await isWanted())) return;
  const { nodes } = controller.getSnapshot().model;
  if (!(await isWanted())) return;
  const sizes = estimateSizes(nodes);
  if (await isWanted()) controller.setMeasuredSizes(sizes);
}

interface ShownMapParts extends OpenMapPorts {
  readonly controller: MindmapController;
  readonly bodyHistory: NoteBodyHistory;
  readonly anchors: MindmapAnchorService;
}

/** The map as it is drawn while somebody looks at it. */
class ShownMap {
  private surface: MindmapSurfaceHandle | null = null;
  private stopFollowing = () => {};
  private readonly isFitted: boolean;
  private isPlaced = false;

  constructor(private readonly parts: ShownMapParts) {
    // Fitting the map changes its viewport, which is no reason to stop fitting it.
    this.isFitted = !parts.state.hasSavedViewport();
  }

  show(): void {
    if (this.surface) return;
    this.surface = mountMindmapSurface(this.parts.host, this.props());
    this.stopFollowing = this.parts.controller.subscribe(() => this.update());
  }

  update(): void {
    this.surface?.update(this.props());
  }

  /** Shows the part of the map that the history names, also while the map is still being fitted for the first time. */
  place(viewport: MindmapViewport): void {
    this.isPlaced = true;
    this.parts.controller.updateViewport(viewport);
  }

  hide(): void {
    this.stopFollowing();
    this.surface?.destroy();
    this.surface = null;
    this.parts.controller.endLabelEdit();
  }

  focus(): void {
    this.surface?.focus();
  }

  private props(): MindmapSurfaceProps {
    const { controller, data, noteId, state, getTitle, bodyHistory, anchors, onHoverWikilink, onAskAi, isReading } =
      this.parts;
    const { model, capabilities, viewport } = controller.getSnapshot();
    const isCard = this.parts.outerZoom !== undefined;
    const keepViewport = (moved: MindmapViewport, frame: FrameSize | null) => {
      const next = normalizeMindmapViewport(moved);
      controller.updateViewport(next);
      // A card is as large wherever it is looked at.
      void state.update({ viewport: next, ...(!isCard && { frame }) });
    };
    return {
      model,
      capabilities: { ...capabilities, noteWritable: capabilities.noteWritable && !isReading() },
      controller,
      vault: data,
      noteId,
      title: getTitle(),
      transforms: {
        innerViewport: viewport ?? state.getState().viewport,
        // From then on the surface knows its frame.
        innerFrame: this.surface ? null : state.getState().frame,
        fitOnFirstUse: this.isFitted,
        // Only a card has one: there the map leaves the wheel to the board until somebody works in it.
        ...(this.parts.outerZoom && { outerZoom: this.parts.outerZoom() }),
      },
      onBindLabel: (request) => bindBlockText({ ...request, history: bodyHistory }),
      async onEnsureAnchor(heading) {
        const { source } = controller.getSnapshot();
        const record = source.headings[heading.sourceIndex];
        return record ? (await anchors.ensureHeadingAnchor(source, record)).blockId : "";
      },
      onMove: (node, position) => controller.commitPosition(node.id, position),
      onHierarchyMove: (source, destination, placement, expectedRevision) =>
        controller.move({ source, destination, placement, expectedRevision }),
      onCreateHeading: (node, relation, newBlockId) =>
        controller.create({ source: node.id, destination: node.id, relation, title: "", newBlockId }),
      onResetPosition: (node) => controller.resetPosition("position", node.id),
      onAutoArrange: (node) => controller.resetPosition(node.kind === "root" ? "all" : "subtree", node.id),
      onViewportChange: keepViewport,
      onFitViewport: (fitted, frame) => !this.isPlaced && keepViewport(fitted, frame),
      onOpenHeading: (node) => this.openNode(node),
      onHoverWikilink,
      ...(onAskAi && { onAskAi }),
    };
  }

  private openNode(node: MindmapLayoutNode): MindmapCommandResult | null {
    const { controller, data, noteId, open, showText } = this.parts;
    if (resolveMindmapOpenAction(node, { sourceNoteId: noteId, vault: data, open })) return null;
    const result = controller.openText(node);
    if (result.ok) showText(result.target ?? {});
    return result;
  }
}

async function confirmDeletion({ plan, count }: MindmapConfirmRequest): Promise<boolean> {
  return showConfirmDialog({ ...mindmapDeleteConfirmation(plan.changed ? plan : {}, count), danger: true });
}
