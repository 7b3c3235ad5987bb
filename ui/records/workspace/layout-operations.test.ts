/*
 * Checks how closing, moving, splitting and merging tabs changes a workspace layout, which region
 * stays maximised afterwards, and which group counts as the one to the right. Small helpers build
 * layouts from strings of letters, where a letter is both a tab's id and its label. The operation
 * runs on such a layout, and `draw` turns the result back into a string, so that a case compares
 * structure, visible tabs and focus at once. Sizes, floating panes and maximised regions aren't
 * drawn and are checked by tests of their own.
 */
import { describe, expect, it } from "vitest";
import type { LayoutLeaf, LayoutRegion, LayoutSplit, LayoutTabGroup, WorkspaceLayout } from "./layout";
import { findTabGroupToRight } from "./layout-geometry";
import {
  mergeGroupInto,
  moveGroupToSplit,
  moveLeafToGroup,
  moveLeafToNewSplit,
  reconcileMaximizedNode,
  removeLeavesFromLayout,
  splitGroupWithLeaf,
  toggleMaximizedGroup,
} from "./layout-operations";
import { groupOfLeaf, leavesOf } from "./layout-tree";

const leaf = (id: string): LayoutLeaf => ({ type: "leaf", id, pageId: "notes", params: {}, label: id });

/** `group("ab*c")`: one tab for each letter, the star after the visible one. */
function group(tabs: string): LayoutTabGroup {
  const letters = [...tabs.replace("*", "")];
  // In "ab*c" the star is at 2, which makes b at index 1 the visible tab. Without a star it is the
  // first. The group's id is made from its first letters and stays "of-abc" when tabs leave or
  // join.
  const activeIndex = tabs.includes("*") ? tabs.indexOf("*") - 1 : 0;
  return { type: "tabs", id: `of-${letters.join("")}`, children: letters.map(leaf), activeIndex };
}

/**
 * Ids have to differ between splits, since a maximised region is looked up by its id.
 */
let splits = 0;
const split = (direction: "horizontal" | "vertical", children: LayoutRegion[], sizes: number[]): LayoutSplit => ({
  type: "split",
  id: `split-${splits++}`,
  direction,
  children,
  sizes,
});
/**
 * Sizes are read by the index of a child, so two children use only the first two and get half
 * each.
 */
const row = (...children: LayoutRegion[]) => split("horizontal", children, [1, 1, 1]);
const column = (...children: LayoutRegion[]) => split("vertical", children, [1, 1, 1]);

/**
 * The focus falls on the first tab, not on the starred one; cases with another tab in focus name
 * it.
 */
const layout = (root: LayoutRegion, activeLeafId = leavesOf(root)[0]!.id): WorkspaceLayout => ({
  root,
  activeLeafId,
  floats: [],
});

/** Draws a layout: groups as above, "|" side by side, "/" one above the other, and the active tab. */
function draw({ root, activeLeafId }: WorkspaceLayout): string {
  // A split keeps its brackets even around a single child, so a split that should have dissolved
  // shows up in the comparison.
  const region = (node: LayoutRegion): string =>
    node.type === "tabs"
      ? node.children.map(({ id }, index) => (index === node.activeIndex ? `${id}*` : id)).join("")
      : `(${node.children.map(region).join(node.direction === "horizontal" ? " | " : " / ")})`;
  return `${region(root)} @${activeLeafId}`;
}

describe("closing tabs", () => {
  it.each([
    ["the visible one: its successor is seen", layout(group("ab*c"), "b"), "b", "ac* @c"],
    ["the last one: its neighbour is seen", layout(group("abc*"), "c"), "c", "ab* @b"],
    ["one before the visible one", layout(group("ab*c"), "b"), "a", "b*c @b"],
    ["in a group without the focus", layout(row(group("x*"), group("ab*c")), "x"), "a", "(x* | b*c) @x"],
    [
      "a whole group: what is seen beside it has the focus",
      layout(row(group("x*"), group("ab*"), group("c*")), "c"),
      "c",
      "(x* | ab*) @b",
    ],
    ["a whole group: its neighbour takes the room", layout(row(group("a*"), group("b*c")), "a"), "a", "b*c @b"],
  ])("%s", (_, before, closed, after) => {
    // A string given to `Set` falls apart into its letters, each the id of a tab to close.
    expect(draw(removeLeavesFromLayout(before, new Set(closed)))).toBe(after);
  });

  it("gives the notes page when nothing is left, and keeps the floating panes", () => {
    const float = { id: "f", pageId: "notes", params: {}, title: "", position: null } as never;
    const after = removeLeavesFromLayout({ ...layout(group("a*")), floats: [float] }, new Set("a"));
    // The new tab's id is made during the call, so it can only be compared with the focus.
    expect(leavesOf(after.root)).toMatchObject([{ id: after.activeLeafId, pageId: "notes" }]);
    expect(after.floats).toEqual([float]);
  });

  it("shares the room of a closed pane by the sizes of those that stay", () => {
    const root = split("horizontal", [group("a"), group("b"), group("c")], [0.5, 0.3, 0.2]);
    const after = removeLeavesFromLayout(layout(root), new Set("a")).root as LayoutSplit;
    // 0.3 and 0.2 share what was 1: 0.3 / 0.5 = 0.60 and 0.2 / 0.5 = 0.40. Rounding hides the
    // errors of fractions.
    expect(after.sizes.map((size) => size.toFixed(2))).toEqual(["0.60", "0.40"]);
  });
});

describe("moving", () => {
  const two = () => layout(row(group("ab*"), group("c*d")), "b");
  // The operations run while this table is built, so one that throws stops the collecting of tests
  // instead of failing its own case. In the merge, b was at 1 and lands behind two tabs, at 2 + 1
  // = 3.
  it.each([
    ["a tab to the end of another group", moveLeafToGroup(two(), "a", "of-cd"), "(b* | cda*) @a"],
    ["a tab within its group", moveLeafToGroup(layout(group("a*bc")), "a", "of-abc", 2), "bca* @a"],
    ["the only tab of a group away", moveLeafToGroup(layout(row(group("a"), group("bc"))), "a", "of-bc", 0), "a*bc @a"],
    [
      "a tab to the edge of its own group",
      moveLeafToNewSplit(two(), "a", "of-ab", "vertical", "before"),
      "((a* / b*) | c*d) @a",
    ],
    [
      "a tab to another group's edge",
      moveLeafToNewSplit(two(), "b", "of-cd", "horizontal", "after"),
      "(a* | (c*d | b*)) @b",
    ],
    ["a group beside another", moveGroupToSplit(two(), "of-ab", "of-cd", "vertical", "after"), "(c*d / ab*) @b"],
    ["a group's tabs into another, the active one in sight", mergeGroupInto(two(), "of-ab", "of-cd"), "cdab* @b"],
    ["a new tab beside its group", splitGroupWithLeaf(two(), "a", "vertical", leaf("n")), "((ab* / n*) | c*d) @n"],
  ])("%s", (_, after, expected) => {
    expect(draw(after)).toBe(expected);
  });

  // `toBe` compares identity; an equal copy would fail here.
  it("answers with the very layout when nothing can be done", () => {
    const one = layout(group("a"));
    expect(moveLeafToNewSplit(one, "a", "of-a", "horizontal", "after")).toBe(one);
    expect(mergeGroupInto(one, "of-a", "of-a")).toBe(one);
    expect(moveGroupToSplit(one, "of-a", "of-a", "vertical", "before")).toBe(one);
    expect(moveLeafToGroup(one, "a", "gone")).toBe(one);
    expect(removeLeavesFromLayout(one, new Set("z"))).toBe(one);
    expect(toggleMaximizedGroup(one, "of-a")).toBe(one);
  });
});

describe("a maximised pane", () => {
  const before = toggleMaximizedGroup(layout(row(group("a*b"), group("c"), group("d"))), "of-ab");
  const regionAfter = (next: WorkspaceLayout) => {
    const { root, maximizedNodeId } = reconcileMaximizedNode(before, next);
    const find = (node: LayoutRegion): LayoutRegion | undefined =>
      node.id === maximizedNodeId ? node : node.type === "split" ? node.children.map(find).find(Boolean) : undefined;
    const region = find(root);
    return region
      ? leavesOf(region)
          .map(({ id }) => id)
          .join("")
      : null;
  };

  it("grows, moves and ends with its tabs", () => {
    expect(regionAfter(removeLeavesFromLayout(before, new Set("a")))).toBe("b");
    // The new tab n was unknown before, so it counts as part of the region, which becomes the
    // split that holds both groups.
    expect(regionAfter(splitGroupWithLeaf(before, "a", "vertical", leaf("n")))).toBe("abn");
    expect(regionAfter(removeLeavesFromLayout(before, new Set("ab")))).toBeNull();
  });

  it("gives way whichever group asks", () => {
    expect(toggleMaximizedGroup(before, "of-c").maximizedNodeId).toBeNull();
  });
});

it("finds the pane to the right, the one beside it rather than one above or below", () => {
  const root = row(group("a"), column(group("b"), group("c")));
  // x covers the height from 0.5 to 1, b from 0 to 0.8 and c from 0.8 to 1. b shares 0.3 with x
  // and c only 0.2, so b wins although c's middle is nearer.
  const low = row(column(group("a"), group("x")), split("vertical", [group("b"), group("c")], [4, 1]));
  // b and c tie in distance and overlap here, and the stable sort keeps the order of the tree.
  expect(findTabGroupToRight(root, "a")?.id).toBe("of-b");
  expect(findTabGroupToRight(low, "x")?.id).toBe("of-b");
  expect(findTabGroupToRight(root, "b")).toBeNull();
  expect(groupOfLeaf(root, "c")?.id).toBe("of-c");
});
