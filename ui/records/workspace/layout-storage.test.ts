/*
 * Runs stored text through `parseWorkspaceLayout` in three ways: a sound layout comes back equal,
 * text without a usable tree or with uncertain ids gives `null`, and a partly damaged layout loses
 * only its damaged parts. The helpers build nodes in their stored form, so each case spells out
 * just what differs.
 */
import { expect, it } from "vitest";
import { parseWorkspaceLayout } from "./layout-storage";
import { newLayoutId } from "./layout-tree";

const leaf = (id: string, more: object = {}) => ({ type: "leaf", id, pageId: "notes", params: {}, label: id, ...more });
const tabs = (id: string, ...children: object[]) => ({ type: "tabs", id, children, activeIndex: 0 });
const stored = (root: object, more: object = {}) => JSON.stringify({ root, activeLeafId: "leaf-1-a", ...more });

it("reads what was stored, and keeps new ids apart from it", () => {
  const layout = {
    root: {
      type: "split",
      id: "split-3-a",
      direction: "vertical",
      children: [tabs("tg-2-a", leaf("leaf-1-a", { pinned: true })), tabs("tg-4-a", leaf("leaf-90041-a"))],
      sizes: [0.25, 0.75],
    },
    activeLeafId: "leaf-90041-a",
    floats: [],
    maximizedNodeId: null,
  };
  expect(parseWorkspaceLayout(JSON.stringify(layout))).toEqual(layout);
  // Reading moved the shared counter past 90041, the highest stored number, so the next id carries
  // at least 90042.
  expect(Number(newLayoutId("leaf").split("-")[1])).toBeGreaterThan(90041);
});

it.each([
  ["no JSON", "{"],
  ["another value", "[]"],
  ["no tree", "{}"],
  ["a tree without tabs", stored(tabs("tg-1-a"))],
  ["an id that is no text", stored(tabs("tg-1-a", leaf(7 as never)))],
  ["an id that occurs twice", stored(tabs("tg-1-a", leaf("leaf-1-a"), leaf("leaf-1-a")))],
])("refuses %s", (_, text) => {
  expect(parseWorkspaceLayout(text)).toBeNull();
});

it("leaves out what is damaged and keeps the rest usable", () => {
  let deep: unknown = 1;
  for (let level = 0; level < 40; level++) deep = [deep];
  const root = {
    type: "split",
    id: "split-1-a",
    children: [
      null,
      tabs("tg-1-a", { type: "leaf" }, leaf("leaf-2-a", { params: { noteId: "n", pluginViewState: deep } })),
    ],
    sizes: ["wide"],
  };
  const layout = parseWorkspaceLayout(stored(root, { floats: [{ id: "float-1-a" }, 5] }));
  // The split is left with one child and gives way to it. `leaf-1-a`, the stored focus, isn't in
  // the tree, so the first group's visible tab gets it.
  expect(layout).toMatchObject({ root: { type: "tabs", id: "tg-1-a" }, activeLeafId: "leaf-2-a", floats: [] });
  expect(layout?.root.children[0]).toMatchObject({ params: { noteId: "n" } });
  expect(JSON.stringify(layout)).not.toContain("pluginViewState");
});
