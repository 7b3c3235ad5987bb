import { copyTextAction } from "../../kit/copy-text-action";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import { showToast } from "../../kit/toast";
import type { MindmapCommandResult, MindmapControllerSnapshot } from "../contracts/controller";
import type { MindmapLayoutNode, MindmapMeasuredSize } from "../contracts/layout";
import type { MindmapSurfaceProps } from "../contracts/surface";
import { countNodes } from "../contracts/texts";
import { boundsOfNodes, type FrameSize, fitBoundsToFrame, keepMiddle } from "../minimap/viewport";
import type { Point } from "../routing/geometry";
import { FirstFit } from "./first-fit";
import { type LabelAction, LabelEdit } from "./label-edit";
import { LabelEstimator } from "./label-estimator";
import { isSameViewport, MapViewport, VIEW_MARGIN } from "./map-viewport";
import { messageForReason } from "./messages";
import { NodeMeter } from "./node-meter";
import { Store } from "./store";
import { FIRST_STATE, type SurfaceState } from "./surface-state";

const NOTICE_MS = 4000;
const TOLERANCE = 4;
/** Maps of up to this many nodes are simply drawn whole. */
export const ALL_DRAWN = 250;

/** What the person should hear of a command: what it left out and why, or that it did nothing. */
function outcomeMessage({ status, reason = "", skipped = 0 }: MindmapCommandResult, success: string): string | null {
  const why = messageForReason(reason);
  if (skipped > 0)
    return `${countNodes(skipped)} left as ${skipped === 1 ? "it was" : "they were"}. ${why ?? ""}`.trim();
  return status === "committed" ? success : why;
}

/** Where a heading stands among those displayed. */
export interface LabelPlace {
  readonly id: string;
  readonly parentId: string | null;
  readonly previousId: string | null;
}

export function placeOf(session: SurfaceSession, { id, parentId }: MindmapLayoutNode): LabelPlace {
  const siblings = session.snapshot.model.nodes.filter((one) => one.kind === "heading" && one.parentId === parentId);
  const previous = siblings[siblings.findIndex((one) => one.id === id) - 1];
  return { id, parentId, previousId: previous?.id ?? null };
}

/** One map on the screen, from its first drawing to its end. Nodes and gestures know the surface as this. */
export class SurfaceSession {
  readonly store = new Store<SurfaceState>(FIRST_STATE);
  readonly viewport: MapViewport;
  readonly meter = new NodeMeter((sizes) => this.takeSizes(sizes));
  /** Set with the first drawing. */
  root: HTMLElement | null = null;
  private readonly firstFit: FirstFit;
  private noticeTimer: ReturnType<typeof setTimeout> | undefined;
  private nodesOf: { readonly model: unknown; readonly byId: ReadonlyMap<string, MindmapLayoutNode> } | null = null;
  private selectedPath: readonly string[] = [];
  private estimator: LabelEstimator | null = null;
  private readonly estimatedLabels = new Map<string, string>();
  /** The frame that the viewport is meant for. */
  private lastFrame: FrameSize | null;
  private isDisposed = false;

  constructor(
    public props: MindmapSurfaceProps,
    /** Runs what a key in a label asked for, once the label's edit is over. */
    private readonly onLabelAction: (session: SurfaceSession, place: LabelPlace, action: LabelAction) => void,
  ) {
    const { innerViewport, innerFrame = null, fitOnFirstUse } = props.transforms;
    this.lastFrame = innerFrame;
    this.viewport = new MapViewport(innerViewport, (viewport) => {
      this.props.onViewportChange?.(viewport, this.lastFrame);
    });
    this.firstFit = new FirstFit(!fitOnFirstUse);
  }

  get controller() {
    return this.props.controller;
  }

  get snapshot(): MindmapControllerSnapshot {
    return this.controller.getSnapshot();
  }

  get state(): SurfaceState {
    return this.store.get();
  }

  get outerZoom(): number {
    const zoom = this.props.transforms.outerZoom;
    return zoom !== undefined && zoom > 0 ? zoom : 1;
  }

  get isWritable(): boolean {
    return this.props.capabilities.noteWritable;
  }

  /** Asked before each change: the controller doesn't know that the note is only read here. */
  mayWrite(): boolean {
    if (!this.isWritable) this.notify("This note can only be read.");
    return this.isWritable;
  }

  /** The displayed node with an id. */
  node(id: string | null | undefined): MindmapLayoutNode | undefined {
    const { model } = this.snapshot;
    if (this.nodesOf?.model !== model) {
      this.nodesOf = { model, byId: new Map(model.nodes.map((node) => [node.id, node])) };
    }
    return id == null ? undefined : this.nodesOf.byId.get(id);
  }

  get selected(): MindmapLayoutNode | undefined {
    return this.node(this.snapshot.selectedId);
  }

  /** A pixel more or less than expected is no reason to move the map. */
  private takeSizes(sizes: readonly (readonly [id: string, size: MindmapMeasuredSize])[]): void {
    const { measuredSizes } = this.snapshot;
    const changed = sizes.filter(([id, size]) => {
      const known = measuredSizes.get(id);
      if (!known || known.height !== size.height) return true;
      const [before, now] = [known.textWidth ?? known.width, size.textWidth ?? size.width];
      // Too narrow a node would break its label.
      return now > before || before - now > TOLERANCE;
    });
    if (changed.length > 0) this.controller.setMeasuredSizes(changed);
  }

  /** Where a press or a touch is, in the frame's own pixels. */
  framePoint(event: { readonly clientX: number; readonly clientY: number }): Point {
    const box = this.root?.getBoundingClientRect();
    return {
      x: (event.clientX - (box?.left ?? 0)) / this.outerZoom,
      y: (event.clientY - (box?.top ?? 0)) / this.outerZoom,
    };
  }

  toWorld({ x, y }: Point): Point {
    const view = this.viewport.get();
    return { x: (x - view.x) / view.zoom, y: (y - view.y) / view.zoom };
  }

  /** Where the selected node stood goes on being known when undo takes the node away. */
  rememberSelected(): void {
    if (!this.selected) return;
    const path: string[] = [];
    for (let node = this.selected; node; ) {
      path.push(node.id);
      const parent = this.node(node.parentId);
      if (!parent) break;
      node = parent;
    }
    this.selectedPath = path;
  }

  /** Selects what is left of the way to a node that is gone. */
  selectNearest(): void {
    if (!this.selected) this.select(this.selectedPath.find((id) => this.node(id)) ?? null);
  }

  select(id: string | null): void {
    this.store.set({ wantsPalette: false });
    this.controller.select(id);
  }

  /** A press on one of a node's buttons: what is typed next is meant for the map, not for what had the keys before. */
  take(id: string): void {
    this.select(id);
    this.focusSoon(id);
  }

  /** Something that was opened beside a node has closed. Whoever has gone elsewhere by then keeps the keys. */
  takeKeysBack(): void {
    setTimeout(() => {
      const { activeElement } = document;
      if (activeElement === document.body || this.root?.contains(activeElement)) this.focusSoon();
    });
  }

  /** Gives the keys to a node, or to the map where there is none. */
  focusNode(id: string | null = this.snapshot.selectedId): void {
    const element = id === null ? undefined : this.meter.elementOf(id);
    (element ?? this.root)?.focus({ preventScroll: true });
  }

  /**
   * The same for a node that may not be drawn yet. The map has the keys until then, as the next one may come at once.
   * Whoever writes in a node by then keeps them, and so does a question that the next key has asked.
   */
  focusSoon(id?: string | null): void {
    const isFree = () => {
      const isWriting = this.state.edit !== null || this.snapshot.blockEdit !== null;
      return !this.isDisposed && !isWriting && !hasOpenKeyLayer();
    };
    // A text that was written in until now is drawn anew, and would take the keys along.
    const isLeaving = this.meter.elementOf(id ?? this.snapshot.selectedId ?? "")?.matches(".is-editing");
    if (isFree()) this.focusNode(isLeaving ? null : id);
    requestAnimationFrame(() => isFree() && this.focusNode(id));
  }

  reveal(node: MindmapLayoutNode | undefined): void {
    if (!node) return;
    const { x, y, width, height } = node;
    this.viewport.reveal({ left: x, top: y, right: x + width, bottom: y + height }, this.state.frame);
  }

  /** The same for a node that is written in. Of one larger than the frame the person may see any part. */
  keepInView(node: MindmapLayoutNode | undefined): void {
    const { frame } = this.state;
    const { zoom } = this.viewport.get();
    const fits = (size: number, length: number) => size * zoom <= length - 2 * VIEW_MARGIN;
    if (node && fits(node.width, frame.width) && fits(node.height, frame.height)) this.reveal(node);
  }

  fit(nodes: readonly MindmapLayoutNode[] = this.snapshot.model.nodes): void {
    const options = { viewport: this.viewport.get(), padding: 48, maxZoom: 1.25 };
    const { valid, viewport } = fitBoundsToFrame(boundsOfNodes(nodes), this.state.frame, options);
    if (valid) this.viewport.glideTo(viewport);
  }

  /** Gives those nodes a size that aren't drawn, or were drawn only now, and so haven't been measured. */
  estimateUnseen(): void {
    const { model, measuredSizes } = this.snapshot;
    if (model.nodes.length <= ALL_DRAWN || !this.root) return;
    this.estimator ??= new LabelEstimator(this.root);
    const estimated: [string, MindmapMeasuredSize][] = [];
    for (const node of model.nodes) {
      const { id, label } = node;
      const isSame = (this.estimatedLabels.get(id) ?? label) === label;
      this.estimatedLabels.set(id, label);
      if (measuredSizes.has(id) && (isSame || this.meter.elementOf(id))) continue;
      estimated.push([id, this.estimator.sizeOf(node)]);
    }
    if (estimated.length > 0) this.controller.setMeasuredSizes(estimated);
  }

  /** Takes the frame's size. What was in its middle stays there, as beside a second note that has just been opened. */
  resize(frame: FrameSize): void {
    const before = this.lastFrame;
    const shown = this.viewport.get();
    this.store.set({ frame });
    this.fitFirst();
    // A hidden map has no size.
    if (frame.width === 0 || frame.height === 0) return;
    this.lastFrame = frame;
    const isCard = this.props.transforms.outerZoom !== undefined;
    if (!before || isCard || this.viewport.get() !== shown || this.firstFit.isSettling()) return;
    const next = keepMiddle(shown, before, frame);
    if (!isSameViewport(next, shown)) this.viewport.move(next);
  }

  fitFirst({ nodesOnly = false } = {}): void {
    if (nodesOnly && !this.firstFit.isSettling()) return;
    const { transforms, onFitViewport } = this.props;
    const { nodes } = this.snapshot.model;
    const viewport = this.firstFit.attempt(nodes, this.state.frame, this.viewport.get(), transforms.fitPadding);
    if (!viewport) return;
    this.viewport.show(viewport);
    onFitViewport?.(viewport, this.state.frame);
  }

  /** Somebody presses a key or the map. */
  settle(): void {
    this.firstFit.settle();
  }

  /** Starts to write in a heading. */
  editLabel(id: string | null | undefined): void {
    const node = this.node(id);
    if (node?.kind !== "heading" || !this.isWritable || !node.capabilities.editLabel) return;
    const open = this.state.edit;
    if (open?.matches(node)) return;
    open?.end({ refocus: false });
    const { noteId, onBindLabel, onEnsureAnchor } = this.props;
    let place: LabelPlace = placeOf(this, node);
    const edit: LabelEdit = new LabelEdit(node, {
      controller: this.controller,
      vault: this.props.vault,
      noteId,
      ...(onBindLabel && { onBindLabel }),
      ...(onEnsureAnchor && { onEnsureAnchor }),
      onFailure: (message) => this.notify(message),
      // The map and its notices may be gone by then.
      onUnwritten: (text, reason) => {
        const message = `The name “${text}” is not in the note. ${reason}`;
        showToast({ message, action: copyTextAction(() => text), duration: 0 });
      },
      onEnding: () => {
        const edited = this.snapshot.model.nodes.find((one) => edit.matches(one));
        if (edited) place = placeOf(this, edited);
      },
      onEnd: ({ refocus, action }) => {
        if (this.state.edit === edit) this.store.set({ edit: null });
        if (action) this.onLabelAction(this, place, action);
        else if (refocus) this.focusSoon();
      },
    });
    this.store.set({ edit });
  }

  notify(message: string): void {
    clearTimeout(this.noticeTimer);
    this.store.set({ notice: message });
    this.noticeTimer = setTimeout(() => this.store.set({ notice: "" }), NOTICE_MS);
  }

  /** Tells the person why a command did nothing, where that isn't plain to see. */
  async report(result: unknown, success = ""): Promise<MindmapCommandResult | null> {
    try {
      const answer = (await result) as MindmapCommandResult | undefined;
      if (!answer || this.isDisposed) return null;
      const message = outcomeMessage(answer, success);
      if (message) this.notify(message);
      return answer;
    } catch {
      return null;
    }
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.state.edit?.end({ refocus: false });
    this.isDisposed = true;
    clearTimeout(this.noticeTimer);
    this.meter.dispose();
    this.viewport.dispose();
  }
}
