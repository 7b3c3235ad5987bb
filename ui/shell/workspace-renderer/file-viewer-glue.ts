import { checkJsonBounds } from "../../../shared/json/bounds";
import { VIEW_STATE_BOUNDS } from "../../records/workspace/layout-storage";

/** What a plug-in's file viewer gives back when it is mounted. */
export interface FileViewerInstance {
  getState?(): unknown;
  destroy?(): unknown;
}

/** One signal that fires as soon as any of the given ones does. What is no signal is left out. */
export function combineAbortSignals(...values: readonly unknown[]): AbortSignal {
  const signals = values.filter((value) => value instanceof AbortSignal);
  if (signals.length === 0) return new AbortController().signal;
  return signals.length === 1 ? signals[0]! : AbortSignal.any(signals);
}

/** A mounted viewer that can be destroyed once and hands out only state that may be stored. */
export function wrapFileViewerInstance(instance: FileViewerInstance | null | undefined, onDestroy: () => void) {
  let destroyed = false;
  return Object.freeze({
    getState(): unknown {
      const state = destroyed ? undefined : instance?.getState?.();
      return state !== undefined && checkJsonBounds(state, VIEW_STATE_BOUNDS).ok ? structuredClone(state) : undefined;
    },
    async destroy(): Promise<void> {
      if (destroyed) return;
      destroyed = true;
      onDestroy();
      await instance?.destroy?.();
    },
  });
}
