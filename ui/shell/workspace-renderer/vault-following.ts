import type { WorkspaceInternals } from "./internals";
import { applyLeafHistoryEntry, currentEntry } from "./leaf-history";
import { type PathMove, rewriteParamPaths, rewriteWorkspaceNavigationPaths } from "./records/navigation-paths";

/** Follows the open vault, and each that is opened after it. The answer ends that. */
export function subscribeWorkspaceToVault(w: WorkspaceInternals, scheduleRender: () => void): () => void {
  const { vault } = w.ports;
  let leave: (() => void)[] = [];
  const unsubscribe = () => {
    for (const end of leave) end();
    leave = [];
  };
  const subscribe = () => {
    unsubscribe();
    try {
      const end = vault?.vaultChangeFeed?.().subscribe(scheduleRender);
      if (end) leave.push(end);
    } catch {
      // The vault was closed again; the next one brings a new feed.
    }
    const end = vault?.subscribeFilePathMoves?.((moves) => followMoves(w, moves));
    if (end) leave.push(end);
    scheduleRender();
  };
  const stopWaiting = vault?.whenDataLayerReady?.(subscribe);
  return () => {
    stopWaiting?.();
    unsubscribe();
  };
}

/** Lets tabs, their histories, floating panes and the recent list show moved files at their new paths. */
function followMoves(w: WorkspaceInternals, moves: readonly PathMove[]): void {
  w.ports.recentItems?.rewriteRecentItemPaths(moves);
  const before = w.layout;
  const after = rewriteWorkspaceNavigationPaths(before, moves);
  // A floating page has no history to be led through, so it is mounted anew.
  after.floats.forEach((float, index) => {
    if (float !== before.floats[index]) w.floats.destroyView(float.id);
  });
  const moved: string[] = [];
  for (const [leafId, record] of w.mounts) {
    const shown = currentEntry(record);
    record.navHistory = record.navHistory.map((entry) => {
      const params = entry.params && rewriteParamPaths(entry.page, entry.params, moves);
      return params === entry.params ? entry : { ...entry, params };
    });
    if (currentEntry(record) !== shown) moved.push(leafId);
  }
  if (after !== before) w.applyWorkspaceLayout(after);
  for (const leafId of moved) {
    const entry = currentEntry(w.mounts.get(leafId)!);
    if (entry) applyLeafHistoryEntry(w, leafId, entry);
  }
}
