import { workspaceItemIdentity } from "./item-identity";
import type { LayoutLeaf, LayoutRegion, LayoutSplit, LayoutTabGroup, SplitDirection, WorkspaceLayout } from "./layout";
import {
  defaultLayout,
  findNode,
  findTabGroup,
  groupOfLeaf,
  leavesOf,
  mapTabGroups,
  newLayoutId,
  newSplit,
  newTabGroup,
  tabGroupsOf,
  visibleLeaf,
} from "./layout-tree";

// Every operation makes a new layout and leaves its input alone. Where it can't be done, it answers with the
// input itself, so that callers see by identity that nothing happened.

export type SplitPosition = "before" | "after";

/** Closes tabs. The focus goes to the tab that comes forward in the same group, else to what a neighbour shows. */
export function removeLeavesFromLayout(layout: WorkspaceLayout, leafIds: ReadonlySet<string>): WorkspaceLayout {
  if (!leavesOf(layout.root).some((leaf) => leafIds.has(leaf.id))) return layout;
  const activeGroup = groupOfLeaf(layout.root, layout.activeLeafId);
  const activeSurvives = !leafIds.has(layout.activeLeafId);
  const root = mapTabGroups(layout.root, (group) => {
    const children = group.children.filter((leaf) => !leafIds.has(leaf.id));
    return withTabs(group, children);
  });
  if (!root) return defaultLayout(layout.floats);
  if (activeSurvives) return { root, activeLeafId: layout.activeLeafId, floats: layout.floats };
  // Never a tab that is out of sight: commands would act on another note than the one that is read.
  const before = tabGroupsOf(layout.root);
  const at = before.findIndex(({ id }) => id === activeGroup?.id);
  const nearest = [...before.slice(0, at + 1).reverse(), ...before.slice(at + 1)];
  const group =
    nearest.map(({ id }) => findTabGroup(root, id)).find((found) => found !== null) ?? tabGroupsOf(root)[0]!;
  return { root, activeLeafId: visibleLeaf(group)!.id, floats: layout.floats };
}

/** Puts a new tab into a group of its own, to the right of a tab's group or below it. */
export function splitGroupWithLeaf(
  layout: WorkspaceLayout,
  leafId: string,
  direction: SplitDirection,
  leaf: LayoutLeaf,
): WorkspaceLayout {
  const group = groupOfLeaf(layout.root, leafId);
  if (!group) return layout;
  const root = placeBeside(layout.root, group.id, newTabGroup([leaf]), direction, "after");
  return root ? { ...layout, root, activeLeafId: leaf.id } : layout;
}

/** Moves a tab into a group of its own beside another group, or beside the one it comes from. */
export function moveLeafToNewSplit(
  layout: WorkspaceLayout,
  leafId: string,
  targetGroupId: string,
  direction: SplitDirection,
  position: SplitPosition,
): WorkspaceLayout {
  const source = groupOfLeaf(layout.root, leafId);
  const leaf = source?.children.find(({ id }) => id === leafId);
  if (!source || !leaf || !findTabGroup(layout.root, targetGroupId)) return layout;
  if (source.id === targetGroupId && source.children.length === 1) return layout;
  const rest = mapTabGroups(layout.root, (group) => (group === source ? withoutLeaf(group, leafId) : group));
  const root = rest && placeBeside(rest, targetGroupId, newTabGroup([leaf]), direction, position);
  return root ? { root, activeLeafId: leafId, floats: layout.floats } : layout;
}

/**
 * Moves a tab into a group, at an index counted without the tab itself. Without an index it becomes the last.
 */
export function moveLeafToGroup(
  layout: WorkspaceLayout,
  leafId: string,
  targetGroupId: string,
  index?: number | null,
): WorkspaceLayout {
  const source = groupOfLeaf(layout.root, leafId);
  const leaf = source?.children.find(({ id }) => id === leafId);
  if (!source || !leaf || !findTabGroup(layout.root, targetGroupId)) return layout;
  const root = mapTabGroups(layout.root, (group) => {
    if (group !== source && group.id !== targetGroupId) return group;
    const rest = withoutLeaf(group, leafId);
    if (group.id !== targetGroupId) return rest;
    const at = Math.max(0, Math.min(index ?? rest.children.length, rest.children.length));
    return { ...rest, children: rest.children.toSpliced(at, 0, leaf), activeIndex: at };
  });
  return root ? { root, activeLeafId: leafId, floats: layout.floats } : layout;
}

/** Moves a whole group beside another one. */
export function moveGroupToSplit(
  layout: WorkspaceLayout,
  sourceGroupId: string,
  targetGroupId: string,
  direction: SplitDirection,
  position: SplitPosition,
): WorkspaceLayout {
  const detached = detachGroup(layout, sourceGroupId, targetGroupId);
  const root = detached && placeBeside(detached.rest, targetGroupId, detached.group, direction, position);
  return root ? { root, activeLeafId: layout.activeLeafId, floats: layout.floats } : layout;
}

/** Appends the tabs of one group to another. */
export function mergeGroupInto(layout: WorkspaceLayout, sourceGroupId: string, targetGroupId: string): WorkspaceLayout {
  const detached = detachGroup(layout, sourceGroupId, targetGroupId);
  if (!detached) return layout;
  const { group: source, rest } = detached;
  const active = source.children.findIndex((leaf) => leaf.id === layout.activeLeafId);
  const root = mapTabGroups(rest, (group) => {
    if (group.id !== targetGroupId) return group;
    return {
      ...group,
      children: [...group.children, ...source.children],
      activeIndex: active < 0 ? group.activeIndex : group.children.length + active,
    };
  });
  return root ? { root, activeLeafId: layout.activeLeafId, floats: layout.floats } : layout;
}

/** Whether a layout is as good as a new one. */
export function showsNothing({ root, floats }: WorkspaceLayout): boolean {
  return floats.length === 0 && leavesOf(root).every(isEmptyLeaf);
}

/** Adds what another layout shows, and this one doesn't, to the group that has the focus. */
export function withTabsOf(layout: WorkspaceLayout, other: WorkspaceLayout): WorkspaceLayout {
  const shown = new Set(leavesOf(layout.root).map(subjectOf));
  const added = leavesOf(other.root)
    .filter((leaf) => !isEmptyLeaf(leaf) && !shown.has(subjectOf(leaf)))
    .map((leaf) => ({ ...leaf, id: newLayoutId("leaf") }));
  const target = groupOfLeaf(layout.root, layout.activeLeafId);
  const root = mapTabGroups(layout.root, (group) =>
    group === target ? { ...group, children: [...group.children, ...added] } : group,
  );
  const floats = other.floats.map((float) => ({ ...float, id: newLayoutId("float") }));
  return root ? { ...layout, root, floats: [...layout.floats, ...floats] } : layout;
}

function subjectOf({ pageId, params }: LayoutLeaf): string {
  return `${pageId}\n${workspaceItemIdentity(pageId, params) ?? ""}`;
}

/** The tab of a workspace that has nothing to show. */
function isEmptyLeaf({ pageId, params }: LayoutLeaf): boolean {
  return pageId === "notes" && workspaceItemIdentity(pageId, params) === null;
}

/** Lets a group fill the workspace, or brings everything back when something fills it already. */
export function toggleMaximizedGroup(layout: WorkspaceLayout, groupId: string): WorkspaceLayout {
  if (layout.maximizedNodeId && findNode(layout.root, layout.maximizedNodeId)) {
    return { ...layout, maximizedNodeId: null };
  }
  const group = findTabGroup(layout.root, groupId);
  const leaf = group && visibleLeaf(group);
  if (!group || !leaf || group === layout.root) return layout;
  return { ...layout, activeLeafId: leaf.id, maximizedNodeId: groupId };
}

/**
 * Decides what is maximised after a change. The region follows its tabs: it grows to take in panes split off
 * from it and new tabs, moves along with tabs that are moved, and ends when the last of them is closed.
 */
export function reconcileMaximizedNode(previous: WorkspaceLayout | null, next: WorkspaceLayout): WorkspaceLayout {
  if (!next.root) return next;
  const stated = next.maximizedNodeId;
  const before = previous?.maximizedNodeId || null;
  const decided = !previous?.root || !before || (stated !== undefined && stated !== before);
  const region = decided ? (stated ?? null) : followLeaves(previous, before, next);
  const valid = region && region !== next.root.id && findNode(next.root, region) ? region : null;
  if (stated === valid || (valid === null && stated === undefined)) return next;
  return { ...next, maximizedNodeId: valid };
}

function followLeaves(previous: WorkspaceLayout, region: string, next: WorkspaceLayout): string | null {
  const node = findNode(previous.root, region);
  const members = new Set(node ? leavesOf(node).map(({ id }) => id) : []);
  const known = new Set(leavesOf(previous.root).map(({ id }) => id));
  const present = leavesOf(next.root).map(({ id }) => id);
  if (!present.some((id) => members.has(id))) return null;
  return smallestNodeWith(next.root, new Set(present.filter((id) => members.has(id) || !known.has(id))));
}

function smallestNodeWith(node: LayoutRegion, leafIds: ReadonlySet<string>): string {
  if (node.type === "tabs") return node.id;
  const holder = node.children.find((child) => {
    const held = new Set(leavesOf(child).map(({ id }) => id));
    return [...leafIds].every((id) => held.has(id));
  });
  return holder ? smallestNodeWith(holder, leafIds) : node.id;
}

/** The way from the root to the maximised region: at each split, which child leads there. */
export function maximizedSplitPath(layout: WorkspaceLayout): { splitId: string; index: number }[] {
  const region = layout.maximizedNodeId;
  const path: { splitId: string; index: number }[] = [];
  let node: LayoutRegion = layout.root;
  while (region && node.id !== region) {
    if (node.type !== "split") return [];
    const split: LayoutSplit = node;
    const index = split.children.findIndex((child) => findNode(child, region));
    if (index < 0) return [];
    path.push({ splitId: split.id, index });
    node = split.children[index]!;
  }
  return path;
}

/** What the tab bars need to know of a maximised region. */
export interface MaximizedRegionInfo {
  /** The groups in the region; `null` when everything is seen. */
  readonly regionGroupIds: ReadonlySet<string> | null;
  /** The group whose bar shows the way back. */
  readonly pillGroupId: string | null;
  readonly hiddenGroups: readonly LayoutTabGroup[];
  readonly canMaximize: boolean;
}

export function maximizedRegionInfo(layout: WorkspaceLayout): MaximizedRegionInfo {
  const groups = tabGroupsOf(layout.root);
  const region = layout.maximizedNodeId ? findNode(layout.root, layout.maximizedNodeId) : null;
  if (!region || region === layout.root) {
    return { regionGroupIds: null, pillGroupId: null, hiddenGroups: [], canMaximize: groups.length > 1 };
  }
  const inside = tabGroupsOf(region);
  const regionGroupIds = new Set(inside.map(({ id }) => id));
  return {
    regionGroupIds,
    // The first group of a region may be far from the window's corner; the last one reaches its right edge.
    pillGroupId: topRightGroup(region as LayoutRegion)?.id ?? null,
    hiddenGroups: groups.filter(({ id }) => !regionGroupIds.has(id)),
    canMaximize: false,
  };
}

function topRightGroup(node: LayoutRegion): LayoutTabGroup | undefined {
  if (node.type === "tabs") return node;
  const next = node.direction === "horizontal" ? node.children.at(-1) : node.children[0];
  return next && topRightGroup(next);
}

function withoutLeaf(group: LayoutTabGroup, leafId: string): LayoutTabGroup {
  return withTabs(
    group,
    group.children.filter((leaf) => leaf.id !== leafId),
  );
}

/** The group with fewer tabs. What was seen stays in sight; when it is gone, its successor comes forward. */
function withTabs(group: LayoutTabGroup, children: readonly LayoutLeaf[]): LayoutTabGroup {
  if (children.length === group.children.length) return group;
  const seen = children.indexOf(visibleLeaf(group)!);
  const activeIndex = seen >= 0 ? seen : Math.max(0, Math.min(group.activeIndex, children.length - 1));
  return { ...group, children, activeIndex };
}

function placeBeside(
  root: LayoutRegion,
  targetGroupId: string,
  placed: LayoutRegion,
  direction: SplitDirection,
  position: SplitPosition,
): LayoutRegion | null {
  return mapTabGroups(root, (group) => {
    if (group.id !== targetGroupId) return group;
    return newSplit(direction, position === "before" ? [placed, group] : [group, placed]);
  });
}

function detachGroup(layout: WorkspaceLayout, sourceGroupId: string, targetGroupId: string) {
  const group = findTabGroup(layout.root, sourceGroupId);
  if (sourceGroupId === targetGroupId || !group || !findTabGroup(layout.root, targetGroupId)) return null;
  const rest = mapTabGroups(layout.root, (other) => (other === group ? null : other));
  return rest && { group, rest };
}
