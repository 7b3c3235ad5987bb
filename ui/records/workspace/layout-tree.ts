import type { PageId } from "./core-pages";
import type {
  FloatingPaneRecord,
  LayoutLeaf,
  LayoutNode,
  LayoutRegion,
  LayoutSplit,
  LayoutTabGroup,
  PageParams,
  SplitDirection,
  WorkspaceLayout,
} from "./layout";

type IdKind = "leaf" | "tg" | "split" | "float";

let nextNumber = 1;

/** A new id of a node or a floating pane. Its number is never used twice while the interface runs. */
export function newLayoutId(kind: IdKind): string {
  const suffix = Array.from(crypto.getRandomValues(new Uint8Array(4)), (byte) => (byte % 36).toString(36)).join("");
  return `${kind}-${nextNumber++}-${suffix}`;
}

/** Keeps new ids apart from those that a stored layout brings. */
export function reserveLayoutIds(ids: Iterable<string>): void {
  for (const id of ids) {
    const number = Number(/^(?:leaf|tg|split|float)-(\d+)-/.exec(id)?.[1]);
    if (Number.isSafeInteger(number)) nextNumber = Math.max(nextNumber, number + 1);
  }
}

export function newLeaf(pageId: PageId, params: PageParams, label: string): LayoutLeaf {
  return { type: "leaf", id: newLayoutId("leaf"), pageId, params, label };
}

export function newTabGroup(children: readonly LayoutLeaf[], activeIndex = 0): LayoutTabGroup {
  return { type: "tabs", id: newLayoutId("tg"), children, activeIndex };
}

export function newSplit(direction: SplitDirection, children: readonly [LayoutRegion, LayoutRegion]): LayoutSplit {
  return { type: "split", id: newLayoutId("split"), direction, children, sizes: [0.5, 0.5] };
}

/** What a workspace shows that has nothing to show: one tab of the notes page. */
export function defaultLayout(floats: readonly FloatingPaneRecord[] = []): WorkspaceLayout {
  const leaf = newLeaf("notes", {}, "Notes");
  return { root: newTabGroup([leaf]), activeLeafId: leaf.id, floats };
}

/** All tabs below a node, in the order in which they stand. */
export function leavesOf(node: LayoutNode): LayoutLeaf[] {
  return node.type === "leaf" ? [node] : (node.children as readonly LayoutNode[]).flatMap(leavesOf);
}

export function tabGroupsOf(node: LayoutNode): LayoutTabGroup[] {
  if (node.type === "leaf") return [];
  return node.type === "tabs" ? [node] : node.children.flatMap(tabGroupsOf);
}

export function findNode(node: LayoutNode, id: string): LayoutNode | null {
  if (node.id === id) return node;
  if (node.type === "leaf") return null;
  for (const child of node.children) {
    const found = findNode(child, id);
    if (found) return found;
  }
  return null;
}

export function findLeaf(root: LayoutNode, id: string): LayoutLeaf | null {
  const node = findNode(root, id);
  return node?.type === "leaf" ? node : null;
}

export function findTabGroup(root: LayoutNode, id: string): LayoutTabGroup | null {
  const node = findNode(root, id);
  return node?.type === "tabs" ? node : null;
}

/** The group that holds a tab. */
export function groupOfLeaf(root: LayoutNode, leafId: string): LayoutTabGroup | null {
  return tabGroupsOf(root).find((group) => group.children.some((leaf) => leaf.id === leafId)) ?? null;
}

/** The tab of a group that is seen. */
export function visibleLeaf(group: LayoutTabGroup): LayoutLeaf | undefined {
  return group.children[group.activeIndex] ?? group.children[0];
}

/** A child's weight for computing lengths: what is no positive number counts as one. */
export function weightOf(size: number | undefined): number {
  return size !== undefined && Number.isFinite(size) && size > 0 ? size : 1;
}

/**
 * Changes the tab groups below a node, keeping every node that doesn't change as it is. `change` answers with
 * what takes the group's place, `null` for nothing. A split that loses a child shares its room among the rest,
 * and a split of one child gives way to it.
 */
export function mapTabGroups(
  node: LayoutRegion,
  change: (group: LayoutTabGroup) => LayoutRegion | null,
): LayoutRegion | null {
  if (node.type === "tabs") {
    const next = change(node);
    return next?.type === "tabs" && next.children.length === 0 ? null : next;
  }
  const kept: { child: LayoutRegion; size: number }[] = [];
  let changed = false;
  node.children.forEach((child, index) => {
    const next = mapTabGroups(child, change);
    if (next !== child) changed = true;
    if (next) kept.push({ child: next, size: weightOf(node.sizes[index]) });
  });
  if (kept.length <= 1) return kept[0]?.child ?? null;
  if (!changed) return node;
  const children = kept.map(({ child }) => child);
  if (kept.length === node.children.length) return { ...node, children };
  const total = kept.reduce((sum, { size }) => sum + size, 0);
  return { ...node, children, sizes: kept.map(({ size }) => size / total) };
}

/**
 * The tree without what may not stand in it: empty tab groups, splits with fewer than two children, sizes for
 * children that are gone. `null` when nothing is left.
 */
export function normalizeLayoutTree(node: LayoutRegion): LayoutRegion | null {
  return mapTabGroups(node, (group) => group);
}

/** Changes one tab, keeping everything around it. An unknown id gives the layout back as it is. */
export function patchLeaf(
  layout: WorkspaceLayout,
  leafId: string,
  patch: Partial<Omit<LayoutLeaf, "type" | "id">>,
): WorkspaceLayout {
  const group = groupOfLeaf(layout.root, leafId);
  if (!group) return layout;
  const children = group.children.map((leaf) => (leaf.id === leafId ? { ...leaf, ...patch } : leaf));
  const root = mapTabGroups(layout.root, (other) => (other === group ? { ...group, children } : other));
  return root ? { ...layout, root } : layout;
}

/** Brings a tab to the front of its group and gives it the focus. */
export function withActiveLeaf(layout: WorkspaceLayout, leafId: string): WorkspaceLayout {
  const group = groupOfLeaf(layout.root, leafId);
  if (!group) return layout;
  const activeIndex = group.children.findIndex((leaf) => leaf.id === leafId);
  if (activeIndex === group.activeIndex && layout.activeLeafId === leafId) return layout;
  const root = mapTabGroups(layout.root, (other) => (other === group ? { ...group, activeIndex } : other));
  return root ? { ...layout, root, activeLeafId: leafId } : layout;
}

/** Changes one floating pane. */
export function patchFloat(
  layout: WorkspaceLayout,
  floatId: string,
  patch: Partial<Omit<FloatingPaneRecord, "id">>,
): WorkspaceLayout {
  if (!layout.floats.some((float) => float.id === floatId)) return layout;
  return { ...layout, floats: layout.floats.map((float) => (float.id === floatId ? { ...float, ...patch } : float)) };
}
