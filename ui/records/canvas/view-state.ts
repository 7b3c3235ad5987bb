import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { MAX_CANVAS_LAYOUT_ACTOR_LENGTH } from "./constants";
import type { CanvasViewport } from "./types";

// How a canvas was last looked at on this device. It is kept apart from the document, so that nobody's scrolling
// is an edit.

/** What changes of the view. What is absent stays. */
export interface CanvasViewStatePatch {
  readonly layoutActor?: string;
  readonly viewport?: CanvasViewport;
  readonly showLinkConnections?: boolean;
  readonly snapToGrid?: boolean;
}

type State = Readonly<Record<string, unknown>>;

/** A new name under which this device stamps what it moves on a canvas. */
export function createCanvasLayoutActor(): string {
  return `board-${crypto.randomUUID()}`;
}

export function canvasLayoutActorFromViewState(state: unknown): string | null {
  const { layoutActor } = canvasSection(state);
  const isActor =
    typeof layoutActor === "string" && layoutActor !== "" && layoutActor.length <= MAX_CANVAS_LAYOUT_ACTOR_LENGTH;
  return isActor ? layoutActor : null;
}

export function canvasViewportFromViewState(state: unknown): CanvasViewport | null {
  return readViewport(canvasSection(state)["viewport"]);
}

export function canvasViewFlags(state: unknown): {
  readonly showLinkConnections: boolean;
  readonly snapToGrid: boolean;
} {
  const { showLinkConnections, snapToGrid } = canvasSection(state);
  return { showLinkConnections: showLinkConnections === true, snapToGrid: snapToGrid === true };
}

export function mergeCanvasViewState(state: unknown, patch: CanvasViewStatePatch): State {
  return { ...asPlainObject(state), canvas: { ...canvasSection(state), ...patch } };
}

/** The viewport inside a mind map that lies on the canvas. */
export function mindmapViewportFromViewState(state: unknown, nodeId: string | null | undefined): CanvasViewport | null {
  if (!nodeId) return null;
  const entry = Object.hasOwn(mindmapSection(state), nodeId) ? mindmapSection(state)[nodeId] : null;
  return readViewport(asPlainObject(entry)["viewport"]);
}

export function mergeMindmapViewportViewState(state: unknown, nodeId: string, viewport: CanvasViewport): State {
  const mindmaps = mindmapSection(state);
  const entry = Object.hasOwn(mindmaps, nodeId) ? asPlainObject(mindmaps[nodeId]) : {};
  return { ...asPlainObject(state), mindmaps: { ...mindmaps, [nodeId]: { ...entry, viewport } } };
}

/** Null unless all three are numbers that can be looked with. */
export function readViewport(value: unknown): CanvasViewport | null {
  if (!isPlainObject(value)) return null;
  const { x, y, zoom } = value;
  const isUsable = [x, y, zoom].every(Number.isFinite) && (zoom as number) > 0;
  return isUsable ? { x: x as number, y: y as number, zoom: zoom as number } : null;
}

function canvasSection(state: unknown): State {
  return asPlainObject(asPlainObject(state)["canvas"]);
}

function mindmapSection(state: unknown): State {
  return asPlainObject(asPlainObject(state)["mindmaps"]);
}
