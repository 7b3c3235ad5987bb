import { checkJsonBounds } from "../../../shared/json/bounds";
import { PLUGIN_LIMITS } from "../../plugins/plugin-api/records/limits";
import { VIEW_STATE_BOUNDS } from "./records/layout-storage";

/** A failure of a file viewer as it may be shown and logged: short texts, nothing of the viewer's own. */
export interface BoundedFileViewerError {
  readonly pluginId: string;
  readonly contributionId: string;
  readonly phase: string;
  readonly code: string;
  readonly message: string;
}

/** What a plug-in's file viewer gives back when it is mounted. */
export interface FileViewerInstance {
  getState?(): unknown;
  destroy?(): unknown;
}

const { pluginIdCharacters, localIdCharacters, boundedErrorCodeCharacters, boundedErrorMessageCharacters } =
  PLUGIN_LIMITS;
/** Both ids and what separates them. */
const CONTRIBUTION_ID_CHARACTERS = pluginIdCharacters + localIdCharacters + 1;

/** One signal that fires as soon as any of the given ones does. What is no signal is left out. */
export function combineAbortSignals(...values: readonly unknown[]): AbortSignal {
  const signals = values.filter((value) => value instanceof AbortSignal);
  if (signals.length === 0) return new AbortController().signal;
  return signals.length === 1 ? signals[0]! : AbortSignal.any(signals);
}

/** Only errors of the plug-in registries say what happened; the text of others may hold anything. */
export function boundedFileViewerError(
  viewer: { readonly pluginId?: unknown; readonly globalId?: unknown },
  error: unknown,
  phase: string,
): BoundedFileViewerError {
  const known =
    error instanceof Error && error.name === "PluginContributionError" ? (error as Error & { code?: unknown }) : null;
  return Object.freeze({
    pluginId: textOf(viewer.pluginId).slice(0, pluginIdCharacters),
    contributionId: textOf(viewer.globalId).slice(0, CONTRIBUTION_ID_CHARACTERS),
    phase,
    code: printable(textOf(known?.code) || "file-viewer.failed").slice(0, boundedErrorCodeCharacters),
    message: printable(known?.message || "The file viewer failed.").slice(0, boundedErrorMessageCharacters),
  });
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

function textOf(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}

/** Control characters and halves of characters have no place in a log or on the screen. */
function printable(text: string): string {
  return text.replace(/[\p{Cc}\p{Cs}]/gu, "\uFFFD");
}
