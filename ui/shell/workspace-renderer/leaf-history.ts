import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import { findLeaf, patchLeaf, withActiveLeaf } from "../../records/workspace/layout-tree";
import type { LeafMountRecord, NavEntry } from "../../records/workspace/leaf-mount";
import type { WorkspaceInternals } from "./internals";
import { dispatchToPage, goToLeafPage } from "./page-delivery";
import { returnToPlace } from "./page-place";

/** What a pane shows now: its place in the history, which may be further than what it was opened with. */
export function currentEntry(record: LeafMountRecord): NavEntry | undefined {
  return record.navHistory[record.navIndex];
}

/**
 * Notes in the current entry where the reader stands, so that coming back leads there. It neither flashes nor
 * zooms the line again.
 */
export function captureNavSnapshot(record: LeafMountRecord): void {
  const entry = currentEntry(record);
  if (!entry || !record.navSnapshotProvider) return;
  let snapshot: ReturnType<typeof record.navSnapshotProvider>;
  try {
    snapshot = record.navSnapshotProvider();
  } catch {
    return;
  }
  const { noteId, lineNumber, caret: _, highlightLine: __, zoomLine: ___, ...rest } = entry.params ?? {};
  if (!snapshot || (noteId && noteId !== snapshot.noteId)) return;
  const { caret } = snapshot;
  if (snapshot.lineNumber <= 0 && lineNumber === undefined && !caret) return;
  const params = {
    ...rest,
    noteId: snapshot.noteId,
    lineNumber: snapshot.lineNumber,
    ...(caret !== undefined && { caret }),
  };
  record.navHistory[record.navIndex] = { page: entry.page, params };
}

/** Before a pane shows another page. Notes tell themselves where their reader stands. */
function keepPlace(record: LeafMountRecord, nextPage: string): void {
  captureNavSnapshot(record);
  const entry = currentEntry(record);
  if (!entry || record.navSnapshotProvider || nextPage === record.pageId) return;
  record.navHistory[record.navIndex] = { ...entry, place: record.follower.take() };
}

/** Records where a pane goes; what lay ahead of it is forgotten. */
export function pushLeafHistoryEntry(record: LeafMountRecord, page: PageId, params: PageParams | null): void {
  if (record.navigatingHistory) return;
  keepPlace(record, page);
  record.navHistory = [...record.navHistory.slice(0, record.navIndex + 1), { page, params }];
  record.navIndex = record.navHistory.length - 1;
}

/** Goes one step back or forward in a tab's history, and into its page. At either end nothing happens. */
export function stepLeafHistory(w: WorkspaceInternals, leafId: string, step: -1 | 1, isEntered?: boolean): void {
  const record = w.mounts.get(leafId);
  const entry = record?.navHistory[record.navIndex + step];
  if (!record || !entry || !w.pages.some(({ id }) => id === entry.page)) return;
  if (leafId !== w.layout.activeLeafId) w.applyWorkspaceLayout(withActiveLeaf(w.layout, leafId));
  keepPlace(record, entry.page);
  const isOther = entry.page !== record.pageId;
  const hadFocus = isEntered ?? record.container.contains(document.activeElement);
  record.navigatingHistory = true;
  try {
    record.navIndex += step;
    applyLeafHistoryEntry(w, leafId, entry);
  } finally {
    record.navigatingHistory = false;
  }
  if (hadFocus) goToLeafPage(w, leafId);
  const { place } = entry;
  if (!isOther || !place) return;
  const generation = record.mountGeneration;
  void Promise.resolve(record.mountPromise).then(() => {
    if (record.mountGeneration === generation) returnToPlace(record.container, place, hadFocus);
  });
}

/** Shows an entry in its tab: a page that is there already only hears the parameters. */
export function applyLeafHistoryEntry(w: WorkspaceInternals, leafId: string, entry: NavEntry): void {
  const record = w.mounts.get(leafId);
  if (!record || !findLeaf(w.layout.root, leafId)) return;
  if (entry.page !== record.pageId) {
    w.remountLeaf(leafId, entry.page, entry.params);
    return;
  }
  if (entry.params) dispatchToPage(record, entry.params);
  w.applyWorkspaceLayout(patchLeaf(w.layout, leafId, { params: entry.params ?? {} }));
}
