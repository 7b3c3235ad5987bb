import { renamedItem } from "../../records/workspace/item-identity";
import type { PageParams } from "../../records/workspace/layout";
import {
  type ParamRewrite,
  type PathMove,
  rewriteNavigation,
  rewriteParamPaths,
} from "../../records/workspace/navigation-paths";
import type { WorkspaceInternals } from "./internals";
import { applyLeafHistoryEntry, currentEntry } from "./leaf-history";
import { dispatchToPage } from "./page-delivery";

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
    const ends = [
      vault?.subscribeFilePathMoves?.((moves) => followMoves(w, moves)),
      vault?.subscribeFileKeys?.((keys) => followKeys(w, keys)),
    ];
    for (const end of ends) if (end) leave.push(end);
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
  follow(
    w,
    (pageId, params) => rewriteParamPaths(pageId, params, moves),
    (floatId) => {
      // A floating page has no history to be led through, so it is mounted anew.
      w.floats.destroyView(floatId);
    },
  );
}

/** The same for files that go by another key. Their pages hear of it, and go on with the same text. */
function followKeys(w: WorkspaceInternals, keys: ReadonlyMap<string, string>): void {
  w.ports.recentItems?.renameRecentItems(keys);
  const rewrite: ParamRewrite = (pageId, params) => renamedItem(pageId, params, (key) => keys.get(key) ?? key);
  follow(w, rewrite, (floatId, params) => {
    const mount = w.floats.mountOf(floatId);
    if (mount) dispatchToPage(mount, params);
  });
}

function follow(
  w: WorkspaceInternals,
  rewrite: ParamRewrite,
  followFloat: (floatId: string, params: PageParams) => void,
): void {
  const before = w.layout;
  const after = rewriteNavigation(before, rewrite);
  after.floats.forEach((float, index) => {
    if (float !== before.floats[index]) followFloat(float.id, float.params);
  });
  const moved: string[] = [];
  for (const [leafId, record] of w.mounts) {
    const shown = currentEntry(record);
    record.navHistory = record.navHistory.map((entry) => {
      const params = entry.params && rewrite(entry.page, entry.params);
      return params === entry.params ? entry : { ...entry, params };
    });
    // A tab that is still to be mounted begins with these.
    if (record.pendingNav) record.pendingNav = rewrite(record.pageId, record.pendingNav);
    if (currentEntry(record) !== shown) moved.push(leafId);
  }
  if (after !== before) w.applyWorkspaceLayout(after);
  for (const leafId of moved) {
    const entry = currentEntry(w.mounts.get(leafId)!);
    if (entry) applyLeafHistoryEntry(w, leafId, entry);
  }
}
