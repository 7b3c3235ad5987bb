import { hasOpenKeyLayer } from "../kit/key-layers";
import type { WorkspaceInternals } from "./internals";
import type { PluginViews } from "./ports";
import type { PageParams } from "./records/layout";
import type { LeafMountRecord } from "./records/leaf-mount";

/** Hands new parameters to the page that a pane already shows. */
export function dispatchToPage(record: LeafMountRecord, params: PageParams, pluginViews?: PluginViews): void {
  if (record.pageType === "core") record.ctx?._dispatchNavigate?.(params);
  else if (record.pageType === "plugin") pluginViews?.navigate(record, params);
}

/**
 * Hands parameters to a tab's page as soon as it is mounted. They are dropped when the tab was closed or shows
 * another page by then.
 */
export function deliverNavigateWhenMounted(w: WorkspaceInternals, leafId: string, params: PageParams): void {
  const record = w.mounts.get(leafId);
  if (!record) return;
  const { pageId } = record;
  const deliver = () => {
    if (w.mounts.get(leafId) === record && record.pageId === pageId) {
      dispatchToPage(record, params, w.ports.pluginViews);
    }
  };
  const mounting = record.mountPromise ?? (record.pageType ? null : w.ensureLeafMounted(leafId));
  if (mounting) void mounting.then(deliver);
  else deliver();
}

/** How many frames a mounted page gets to have something that can take the focus. */
const FOCUS_FRAMES = 5;

/** Puts the caret into a tab's page as soon as that is there, unless the user has gone elsewhere by then. */
export function focusLeafPage(w: WorkspaceInternals, leafId: string): void {
  const mounting = w.mounts.get(leafId)?.mountPromise;
  if (mounting) void mounting.then(() => focusSoon(w, leafId, FOCUS_FRAMES));
  else focusSoon(w, leafId, FOCUS_FRAMES);
}

function focusSoon(w: WorkspaceInternals, leafId: string, frames: number): void {
  const instance = w.mounts.get(leafId)?.instance;
  if (frames === 0 || w.layout.activeLeafId !== leafId) return;
  // What is typed into a dialog that was opened meanwhile must not end up in a note.
  if (instance?.focus && !hasOpenKeyLayer()) instance.focus();
  else requestAnimationFrame(() => focusSoon(w, leafId, frames - 1));
}
