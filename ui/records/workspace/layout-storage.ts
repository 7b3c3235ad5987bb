/*
 * Turns stored text into a layout whose nodes all have distinct ids and whose focus lies on a
 * visible tab. Small readers check each node and answer `null` for one that can be dropped, which
 * their callers filter out. A bad id instead throws through all of them and refuses the whole
 * layout. The tree is read first, then normalized, then the floating panes are read; one set of
 * ids runs through all of it.
 */
import { checkJsonBounds } from "../../../shared/json/bounds";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "../plugin-api/limits";
import { storedPageId } from "./core-pages";
import type { FloatingPaneRecord, LayoutLeaf, LayoutRegion, PageParams, PaneRect, WorkspaceLayout } from "./layout";
import { groupOfLeaf, normalizeLayoutTree, reserveLayoutIds, tabGroupsOf, visibleLeaf, weightOf } from "./layout-tree";

/** What a plug-in view may keep in the layout: plain JSON of this size, in bytes and levels. */
export const VIEW_STATE_BOUNDS = { maxBytes: PLUGIN_LIMITS.viewStateBytes, maxDepth: PLUGIN_LIMITS.viewStateDepth };

/** A tree deeper than this is damaged; nobody splits that often. */
const MAX_DEPTH = 64;

/**
 * Reads a stored layout. What is damaged is left out where the rest can stand without it; `null` when the text
 * is no layout at all. Ids made from here on differ from the stored ones.
 */
export function parseWorkspaceLayout(text: string): WorkspaceLayout | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isPlainObject(value) || !isPlainObject(value.root)) return null;
  const ids = new Set<string>();
  try {
    const parsed = readRegion(value.root, ids, 0);
    const root = parsed && normalizeLayoutTree(parsed);
    // Normalizing removed the empty groups, so the first group has a tab and `visibleLeaf` below
    // finds one.
    const first = root && tabGroupsOf(root)[0];
    if (!root || !first) return null;
    const floats = (Array.isArray(value.floats) ? value.floats : []).flatMap((float) => readFloat(float, ids) ?? []);
    // Has to follow the floating panes, whose ids are in the set only now.
    reserveLayoutIds(ids);
    // Only the group is taken from the stored focus; the tab is the one that group shows.
    const active = typeof value.activeLeafId === "string" ? groupOfLeaf(root, value.activeLeafId) : null;
    const region = typeof value.maximizedNodeId === "string" ? value.maximizedNodeId : null;
    return { root, activeLeafId: visibleLeaf(active ?? first)!.id, floats, maximizedNodeId: region };
  } catch (error) {
    if (error instanceof DamagedLayout) return null;
    throw error;
  }
}

/**
 * Lets `readId` give up from any depth, while other errors still reach the caller.
 */
class DamagedLayout extends Error {}

/** Ids lead to mounted pages and elements: without one, or with one twice, nothing in the tree is certain. */
function readId(node: PlainObject, ids: Set<string>): string {
  if (typeof node.id !== "string" || !node.id || ids.has(node.id)) throw new DamagedLayout();
  ids.add(node.id);
  return node.id;
}

function readRegion(node: unknown, ids: Set<string>, depth: number): LayoutRegion | null {
  // The root has depth 0. A branch beyond the limit is dropped, not refused.
  if (!isPlainObject(node) || !Array.isArray(node.children) || depth > MAX_DEPTH) return null;
  if (node.type === "tabs") {
    const id = readId(node, ids);
    const children = node.children.flatMap((child) => readLeaf(child, ids) ?? []);
    // Tabs may have been dropped, so the index is clamped: 5 with two tabs left becomes 1, and an
    // empty group gets 0.
    const stored = Number.isInteger(node.activeIndex) ? (node.activeIndex as number) : 0;
    return { type: "tabs", id, children, activeIndex: Math.max(0, Math.min(stored, children.length - 1)) };
  }
  if (node.type !== "split") return null;
  const id = readId(node, ids);
  const sizes: unknown[] = Array.isArray(node.sizes) ? node.sizes : [];
  // Weights are looked up by the stored position, before gaps close: `[null, tabs]` with `[0.2,
  // 0.8]` keeps 0.8.
  const kept = node.children.flatMap((child, index) => {
    const region = readRegion(child, ids, depth + 1);
    return region ? [{ region, size: weightOf(sizes[index] as number) }] : [];
  });
  return {
    type: "split",
    id,
    direction: node.direction === "vertical" ? "vertical" : "horizontal",
    children: kept.map(({ region }) => region),
    sizes: kept.map(({ size }) => size),
  };
}

function readLeaf(node: unknown, ids: Set<string>): LayoutLeaf | null {
  // Checked before the id is read, so that something that is no tab is dropped without refusing
  // the layout.
  if (!isPlainObject(node) || node.type !== "leaf" || typeof node.pageId !== "string") return null;
  return {
    type: "leaf",
    id: readId(node, ids),
    pageId: storedPageId(node.pageId),
    params: readParams(node.params),
    label: typeof node.label === "string" ? node.label : "",
    ...(node.pinned === true && { pinned: true }),
  };
}

/**
 * A missing `pinned` counts as pinned, whereas `maximized` and `hover` need a stored `true`.
 */
function readFloat(value: unknown, ids: Set<string>): FloatingPaneRecord | null {
  if (!isPlainObject(value) || typeof value.pageId !== "string") return null;
  const restorePosition = readRect(value.restorePosition);
  return {
    id: readId(value, ids),
    pageId: storedPageId(value.pageId),
    params: readParams(value.params),
    title: typeof value.title === "string" ? value.title : "",
    position: readRect(value.position),
    ...(restorePosition && { restorePosition }),
    maximized: value.maximized === true,
    pinned: value.pinned !== false,
    hover: value.hover === true,
  };
}

function readParams(value: unknown): PageParams {
  if (!isPlainObject(value)) return {};
  // Only the plug-in's state is measured; the other params pass as they are.
  if (!Object.hasOwn(value, "pluginViewState") || checkJsonBounds(value.pluginViewState, VIEW_STATE_BOUNDS).ok)
    return value;
  const { pluginViewState: _, ...rest } = value;
  return rest;
}

function readRect(value: unknown): PaneRect | null {
  if (!isPlainObject(value)) return null;
  const { x, y, width, height } = value;
  const numbers = [x, y, width, height];
  // `Number.isFinite` converts nothing, so one missing or textual number voids the rectangle.
  return numbers.every((number) => Number.isFinite(number)) ? ({ x, y, width, height } as PaneRect) : null;
}
