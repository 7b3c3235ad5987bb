import type { MindmapLayoutNode } from "../contracts/layout";
import type { MindmapViewport } from "../contracts/view-state";
import { boundsOfNodes, type FrameSize, fitBoundsToFrame } from "../minimap/viewport";
import { isSameViewport } from "./map-viewport";

/** A map is opened no smaller than this: what can't be read isn't worth seeing whole. */
export const FIRST_FIT_MIN_ZOOM = 0.6;
/** Nodes get their true sizes in the first moments; the map is fitted again as long as that goes on. */
export const FIRST_FIT_SETTLE_MS = 600;

/** Fits a map that is seen for the first time into its frame, until the person moves it. */
export class FirstFit {
  private start: MindmapViewport | null = null;
  private applied: MindmapViewport | null = null;
  private deadline: number | null = null;

  constructor(private isDone = false) {}

  /** Whether other nodes are a reason to fit again: they still get their true sizes, and nobody works on the map. */
  isSettling(now = performance.now()): boolean {
    return !this.isDone && (this.deadline === null || now <= this.deadline);
  }

  /** Somebody begins to work on the map: what it holds no longer moves by itself. */
  settle(): void {
    if (this.deadline !== null) this.deadline = 0;
  }

  /** The viewport to show now; null when there is nothing to do. */
  attempt(
    nodes: readonly MindmapLayoutNode[],
    frame: FrameSize,
    current: MindmapViewport,
    padding = 24,
    now = performance.now(),
  ): MindmapViewport | null {
    if (this.isDone) return null;
    const isMoved =
      this.applied && this.start && !isSameViewport(current, this.applied) && !isSameViewport(current, this.start);
    if (isMoved) {
      this.isDone = true;
      return null;
    }
    this.start ??= current;
    const fit = fitBoundsToFrame(boundsOfNodes(nodes), frame, { viewport: current, padding, maxZoom: 1 });
    if (!fit.valid) return null;
    const viewport = fit.viewport.zoom < FIRST_FIT_MIN_ZOOM ? centreOnRoot(nodes, frame) : fit.viewport;
    if (this.deadline === null) this.deadline = now + FIRST_FIT_SETTLE_MS;
    else if (now > this.deadline) this.isDone = true;
    if (isSameViewport(viewport, current)) return null;
    this.applied = viewport;
    return viewport;
  }
}

function centreOnRoot(nodes: readonly MindmapLayoutNode[], frame: FrameSize): MindmapViewport {
  const root = nodes.find((node) => node.kind === "root") ?? nodes[0]!;
  const zoom = FIRST_FIT_MIN_ZOOM;
  return {
    x: frame.width / 2 - (root.x + root.width / 2) * zoom,
    y: frame.height / 2 - (root.y + root.height / 2) * zoom,
    zoom,
  };
}
