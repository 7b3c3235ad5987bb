import type { PageId } from "../../records/workspace/core-pages";
import { workspaceItemIdentity } from "../../records/workspace/item-identity";
import type { LayoutLeaf, PageParams } from "../../records/workspace/layout";
import { findTabGroupToRight } from "../../records/workspace/layout-geometry";
import { splitGroupWithLeaf } from "../../records/workspace/layout-operations";
import {
  findLeaf,
  findNode,
  findTabGroup,
  groupOfLeaf,
  leavesOf,
  mapTabGroups,
  newLeaf,
  patchLeaf,
  withActiveLeaf,
} from "../../records/workspace/layout-tree";
import type { OpenOptions } from "../../records/workspace/page-context";
import type { WorkspaceInternals } from "./internals";
import { captureNavSnapshot, currentEntry, pushLeafHistoryEntry } from "./leaf-history";
import { redirectRequest } from "./open-targets";
import { deliverNavigateWhenMounted, goToLeafPage, showPage } from "./page-delivery";

/** Brings a tab to the front. A maximised region that would hide it ends. */
export function activateLeaf(w: WorkspaceInternals, leafId: string): void {
  const { layout } = w;
  const region = layout.maximizedNodeId ? findNode(layout.root, layout.maximizedNodeId) : null;
  const hidden = region !== null && !findLeaf(region, leafId);
  const next = withActiveLeaf(hidden ? { ...layout, maximizedNodeId: null } : layout, leafId);
  if (next !== layout) w.applyWorkspaceLayout(next);
}

/** Shows a page where the user is: in the tab that has the item, else in the active one unless it is pinned. */
export function openInActiveLeaf(
  w: WorkspaceInternals,
  page: PageId,
  given: PageParams = {},
  options: OpenOptions = {},
): void {
  w.floats.giveWay();
  const { pageId, params } = redirectRequest(w.ports, page, given);
  if (!w.pages.some(({ id }) => id === pageId) || focusExistingItem(w, pageId, params, options)) return;
  const leaf = reusableLeaf(w);
  if (!leaf) {
    openInNewTab(w, pageId, params, null, options);
    return;
  }
  activateLeaf(w, leaf.id);
  const record = w.mounts.get(leaf.id);
  if (!record) return;
  pushLeafHistoryEntry(record, pageId, params);
  if (record.pageId === pageId) {
    w.applyWorkspaceLayout(patchLeaf(w.layout, leaf.id, { params }));
    deliverNavigateWhenMounted(w, leaf.id, params);
  } else w.remountLeaf(leaf.id, pageId, params);
  if (!options.keepsFocus) goToLeafPage(w, leaf.id);
}

/** The active tab, or in place of a pinned one the first of its group that is not. */
function reusableLeaf({ layout }: WorkspaceInternals): LayoutLeaf | undefined {
  const active = findLeaf(layout.root, layout.activeLeafId);
  if (active && !active.pinned) return active;
  return groupOfLeaf(layout.root, layout.activeLeafId)?.children.find((leaf) => !leaf.pinned);
}

export interface NewTabOptions extends OpenOptions {
  /** Opens a second tab of an item that is open already. */
  readonly allowDuplicate?: boolean;
}

/** Opens a page in a new tab, beside the visible one of a group. An item that is open already is shown instead. */
export function openInNewTab(
  w: WorkspaceInternals,
  page: PageId,
  given: PageParams = {},
  groupId?: string | null,
  options: NewTabOptions = {},
): void {
  w.floats.giveWay();
  const { pageId, params } = redirectRequest(w.ports, page, given);
  const entry = w.pages.find(({ id }) => id === pageId);
  if (!entry || (!options.allowDuplicate && focusExistingItem(w, pageId, params, options))) return;
  const { root } = w.layout;
  const group = groupId ? findTabGroup(root, groupId) : groupOfLeaf(root, w.layout.activeLeafId);
  if (!group) return;
  const leaf = newLeaf(pageId, params, entry.title);
  const at = group.activeIndex + 1;
  const next = mapTabGroups(root, (other) =>
    other === group ? { ...group, children: group.children.toSpliced(at, 0, leaf), activeIndex: at } : other,
  );
  if (!next) return;
  showPage(w, { root: next, activeLeafId: leaf.id, floats: w.layout.floats }, options);
}

/** Opens a page beside a tab, so that both are seen; beside the active one when that tab is gone. */
export function openPageToRight(w: WorkspaceInternals, page: PageId, given: PageParams, leafId: string): void {
  w.floats.giveWay();
  const from = findLeaf(w.layout.root, leafId) ? leafId : w.layout.activeLeafId;
  const group = findTabGroupToRight(w.layout.root, from);
  if (group) {
    openInNewTab(w, page, given, group.id);
    return;
  }
  const { pageId, params } = redirectRequest(w.ports, page, given);
  const entry = w.pages.find(({ id }) => id === pageId);
  if (!entry) return;
  const leaf = newLeaf(pageId, params, entry.title);
  showPage(w, splitGroupWithLeaf(w.layout, from, "horizontal", leaf));
}

/** What a tab shows now. Its history knows more than the layout while a page is being switched. */
export function shownParams(w: WorkspaceInternals, leaf: LayoutLeaf): PageParams {
  const record = w.mounts.get(leaf.id);
  const entry = record && currentEntry(record);
  return entry?.page === leaf.pageId && entry.params ? entry.params : leaf.params;
}

/**
 * The same with where its reader stands now, for another view that goes on there. A tab doesn't keep that, or the next start
 * would lead back to it.
 */
export function paramsHere(w: WorkspaceInternals, leaf: LayoutLeaf): PageParams {
  const record = w.mounts.get(leaf.id);
  if (record) captureNavSnapshot(record);
  return shownParams(w, leaf);
}

/** The tab that shows an item, wherever it is; none for pages that show no single item. */
export function findLeafShowingItem(w: WorkspaceInternals, pageId: PageId, params: PageParams): LayoutLeaf | null {
  const wanted = workspaceItemIdentity(pageId, params);
  if (wanted === null) return null;
  const shows = (leaf: LayoutLeaf) =>
    leaf.pageId === pageId && workspaceItemIdentity(pageId, shownParams(w, leaf)) === wanted;
  return leavesOf(w.layout.root).find(shows) ?? null;
}

/** Parameters that point to a place inside an item. */
const PLACES = ["lineNumber", "annotationId", "canvasNodeId", "bookmarkId"];

/** Goes to the tab that shows an item already, and to the place inside that was asked for. */
export function focusExistingItem(
  w: WorkspaceInternals,
  pageId: PageId,
  params: PageParams,
  { keepsFocus }: OpenOptions = {},
): boolean {
  const leaf = findLeafShowingItem(w, pageId, params);
  if (!leaf) return false;
  activateLeaf(w, leaf.id);
  const record = w.mounts.get(leaf.id);
  if (record?.pageId === pageId && isGiven(params.lineNumber)) {
    pushLeafHistoryEntry(record, pageId, params);
    w.applyWorkspaceLayout(patchLeaf(w.layout, leaf.id, { params }));
  }
  if (PLACES.some((name) => isGiven(params[name]))) deliverNavigateWhenMounted(w, leaf.id, params);
  if (!keepsFocus) goToLeafPage(w, leaf.id);
  return true;
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}
