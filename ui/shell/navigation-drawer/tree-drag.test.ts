// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { VAULT_DRAG_TYPE, type VaultDragItem } from "../../records/navigation/vault-drag";
import { FileTree } from "./file-tree";
import { TestPanelVault } from "./test-panel-vault";
import { listenToDrags, startFilePanelDrag, type TreeDragPorts } from "./tree-drag";

/** A vault with one Collection and a shortcut beside it, in a tree that tells what drops ask for. */
async function openTree() {
  // Takes the calls of the stubs below in the order in which they come, so a test can check order
  // and content at once.
  const done: unknown[] = [];
  const parent = { kind: "folder", path: "" };
  const target = { kind: "note", id: "a/Deep" };
  const port = {
    ...new TestPanelVault(["Plan.md", "Road.md", "a/Deep.md"]).port,
    getFilePlacements: async () => ({
      collections: [{ kind: "collection", id: "c", name: "Reading", parent }],
      links: [{ kind: "link", id: "l", parent, target }],
      tops: [],
    }),
    listSavedViews: async () => [],
    onFilePlacementsChange: () => () => {},
    onSavedViewsChange: () => () => {},
    addFileLinks: async (targets: unknown) => void done.push(["add", targets]),
    moveFileLinks: async (ids: unknown) => void done.push(["move", ids]),
  };
  const tree = new FileTree({ canOpen: () => true, search: () => null, onRendered() {} });
  document.body.replaceChildren(tree.element);
  tree.open(port, "vault");
  // The placements arrive asynchronously. Without this wait a test could drop on rows that aren't
  // there yet.
  await vi.waitFor(() => expect(tree.rows.elementOf("link:l")).not.toBeNull());
  const stop = listenToDrags({
    tree,
    actions: { move: async (items: { name: string }[]) => void done.push(items.map(({ name }) => name)) },
    placements: { isAvailable: true, attempt: (_: string, work: (vault: object) => Promise<void>) => work(port) },
  } as unknown as TreeDragPorts);
  // The listeners go before the tree is closed, since ending them still looks up rows in it.
  onTestFinished(() => {
    stop();
    tree.open(null);
  });
  return { rows: tree.rows, done };
}

/**
 * A plain Event carries the data, so altKey is undefined and counts as not held. It has to bubble,
 * because the listeners sit on the tree and the document.
 */
function drag(type: string, element: Element | null, dataTransfer: object): void {
  element?.dispatchEvent(Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer }));
}

/**
 * Without items the payload is an empty list, which a dragstart handler then replaces through
 * setData.
 */
function transfer(...items: readonly VaultDragItem[]) {
  const data = new Map([[VAULT_DRAG_TYPE, JSON.stringify({ version: 1, items })]]);
  return {
    types: [VAULT_DRAG_TYPE],
    getData: (type: string) => data.get(type) ?? "",
    setData: (type: string, value: string) => void data.set(type, value),
  };
}

it("moves what is dragged now, not what a drag has left whose end nobody heard of", async () => {
  const { rows, done } = await openTree();
  // No dragend follows, as when the row has left the document during its drag.
  drag("dragstart", rows.elementOf("meta:Plan"), transfer());
  const list = document.body.appendChild(document.createElement("div"));
  // This list lies outside the tree, so the tree learns of Road only by reading the payload at the
  // drop.
  list.addEventListener("dragstart", (event) => startFilePanelDrag(event as DragEvent, ["meta:Road"]));
  const carried = transfer();
  drag("dragstart", list, carried);
  drag("drop", rows.elementOf("folder:a"), carried);
  // No wait is needed: with nothing to link, the move is called before the first await.
  expect(done).toEqual([["Road"]]);
});

it("takes a shortcut along to a Collection, where a note beside it only gets one", async () => {
  const { rows, done } = await openTree();
  const carried = transfer({ kind: "note", id: "Plan" }, { kind: "link", id: "l" });
  drag("drop", rows.elementOf("collection:c"), carried);
  // The two calls are parted by an await, so the second comes after the drop event has returned.
  await vi.waitFor(() => expect(done).toHaveLength(2));
  expect(done).toEqual([
    ["add", [{ kind: "note", id: "Plan" }]],
    ["move", ["l"]],
  ]);
});
