import { createContext, useContext, useSyncExternalStore } from "react";
import type { FrameGestures } from "./frame-gestures";
import type { SurfaceSession } from "./surface-session";
import type { SurfaceState } from "./surface-state";

/** What all parts of one surface share. */
export interface SurfaceParts {
  readonly session: SurfaceSession;
  readonly gestures: FrameGestures;
}

export const SurfaceContext = createContext<SurfaceParts | null>(null);

export function useSurface(): SurfaceParts {
  const parts = useContext(SurfaceContext);
  if (!parts) throw new Error("A part of the mind map is drawn outside its surface.");
  return parts;
}

/** One member of the surface's state; others may change without a new drawing. */
export function useSurfaceState<Key extends keyof SurfaceState>(session: SurfaceSession, key: Key): SurfaceState[Key] {
  return useSyncExternalStore(session.store.subscribe, () => session.store.get()[key]);
}
