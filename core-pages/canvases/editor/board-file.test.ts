/*
 * Tries out how a board is saved while other panes or other programs write the same canvas file.
 * Each test opens a vault that holds one canvas, opens one or two panes on it, changes a pane's
 * nodes or the file, and then compares results, boards and stored file. A pane's nodes change in
 * two ways: by its own helpers, and by `onForeignChange`, through which `BoardFile` hands over
 * what others wrote. Two panes share nothing but the vault, so each has its own `base` and learns
 * of the other's work only when it saves.
 */
import { expect, it, vi } from "vitest";
import { canvasNodesToFlow } from "../../../ui/records/canvas/flow";
import type { CanvasDocument, CanvasNode } from "../../../ui/records/canvas/types";
import { noteText, openTestVault, type TestVault } from "../../../ui/vault/data-layer/test-vault";
import type { CanvasNodeList } from "../contracts/editor";
import { BoardFile } from "./board-file";
import { placeFlowNode } from "./node-forms";
import { mapChanged, withProps } from "./node-operations";
import { takeInForeignChange } from "./take-in";

const text = (id: string, x = 0, words = id): CanvasNode => ({
  id,
  type: "annotation",
  x,
  y: 0,
  width: 200,
  height: 50,
  props: { text: words, fontFamily: "sans", fontSize: 16 },
});
/**
 * The edges and the theme belong to no card. They are here so that a test can see them survive a
 * save that only changes nodes.
 */
const START = { version: 1, nodes: [text("x"), text("y", 300)], edges: [{ id: "e" }], theme: "night" };
const make = (nodes: readonly CanvasNode[]) => canvasNodesToFlow(nodes) as unknown as CanvasNodeList;

async function openVault(canvas: unknown = START) {
  const body = typeof canvas === "string" ? canvas : JSON.stringify(canvas);
  const vault = await openTestVault({
    "Board.md": noteText("b", "Board", "", "type: canvas\n"),
    "Board.canvas.json": body,
  });
  // Reads the file again at each call, so a test sees what was really written and not what a pane
  // believes.
  const stored = async () => JSON.parse((await vault.text("Board.canvas.json"))!) as CanvasDocument;
  return { ...vault, stored };
}

/** One pane that shows the canvas. */
async function openPane({ data }: Pick<TestVault, "data">, actor: string) {
  const onContested = vi.fn();
  const pane = {
    nodes: [] as CanvasNodeList,
    onContested,
    file: new BoardFile({
      canvasId: "b",
      data,
      layoutActor: () => actor,
      // Takes `pane.nodes` as they are when the change arrives, not as they were when the save
      // began. Otherwise whatever a test changes during a save would be lost here.
      onForeignChange: (change) => {
        pane.nodes = takeInForeignChange(pane.nodes, change, make);
      },
      onContested,
    }),
    // `save` turns the nodes into a document before it first waits. What a test changes after the
    // call, but before awaiting it, is therefore not part of that save.
    save: async (allowEmpty = false) => (await pane.file.save(pane.nodes, { allowEmpty })).status,
    move(id: string, x: number) {
      pane.nodes = mapChanged(pane.nodes, (node) => (node.id === id ? placeFlowNode(node, { x }) : node));
    },
    write(id: string, words: string) {
      pane.nodes = mapChanged(pane.nodes, (node) =>
        node.id === id ? withProps(node, { ...node.data.props, text: words }) : node,
      );
    },
    size(id: string, fontSize: number) {
      pane.nodes = mapChanged(pane.nodes, (node) =>
        node.id === id ? withProps(node, { ...node.data.props, fontSize }) : node,
      );
    },
    add(...nodes: CanvasNode[]) {
      pane.nodes = [...pane.nodes, ...make(nodes)];
    },
    places: () => Object.fromEntries(pane.nodes.map((node) => [node.id, node.position.x])),
  };
  const { canvas } = await pane.file.read();
  // `read` doesn't set the base itself. Without this line it would stay the empty canvas, and the
  // stored cards would look as if they had been added since.
  pane.file.base = canvas;
  pane.nodes = make(canvas.nodes);
  return pane;
}

it("lets two panes move the same cards and add others, and refuses neither", async () => {
  const vault = await openVault();
  const [one, two] = [await openPane(vault, "one"), await openPane(vault, "two")];
  one.move("x", 10);
  one.add(text("from-one"));
  expect(await one.save()).toBe("saved");
  // The base of this pane still has x at 0, while the file has it at 10. Only y was moved here, so
  // both moves fit together.
  two.move("y", 310);
  expect(await two.save()).toBe("saved");
  // What the first pane did is on the second one's board by now.
  expect(two.places()).toEqual({ x: 10, y: 310, "from-one": 0 });
  two.move("x", 20);
  two.add(text("from-two"));
  expect(await two.save()).toBe("saved");
  // Here both panes moved the same card: from 10, the file went to 20 and this pane to 30. A place
  // is not contested; the later save gets its way, so 30 is stored.
  one.move("x", 30);
  expect(await one.save()).toBe("saved");
  const { nodes, ...others } = await vault.stored();
  expect(Object.fromEntries(nodes.map(({ id, x }) => [id, x]))).toEqual({
    x: 30,
    y: 310,
    "from-one": 0,
    "from-two": 0,
  });
  expect(others).toEqual({ version: 1, edges: START.edges, theme: "night" });
});

it("keeps what the person goes on changing while a save brings in another change of the same card", async () => {
  const vault = await openVault();
  const [one, two] = [await openPane(vault, "one"), await openPane(vault, "two")];
  one.move("x", 10);
  await one.save();
  two.move("y", 310);
  // Not awaited on purpose: this save carries y at 310 and x still at 0, and the next line moves x
  // while it is under way.
  const saving = two.save();
  two.move("x", 99);
  await saving;
  // The save brought in x at 10 from the other pane, but the person had moved the card on to 99 by
  // then, and that stays.
  expect(two.places()).toMatchObject({ x: 99, y: 310 });
  expect(await two.save()).toBe("saved");
  expect((await vault.stored()).nodes.map(({ x }) => x)).toEqual([99, 310]);
});

it("takes in what others wrote on a card that the person moves during the save", async () => {
  const vault = await openVault();
  const [one, two] = [await openPane(vault, "one"), await openPane(vault, "two")];
  one.write("x", "theirs");
  one.move("y", 310);
  await one.save();
  two.add(text("new"));
  const saving = two.save();
  two.move("x", 99);
  two.write("y", "mine");
  await saving;
  // Words and place of one card are taken in separately: x gets the other pane's text and keeps
  // the place 99 it was given meanwhile, and y gets the place 310 and keeps "mine".
  expect(two.nodes.map(({ data, position }) => [data.props["text"], position.x])).toEqual([
    ["theirs", 99],
    ["mine", 310],
    ["new", 0],
  ]);
  expect(await two.save()).toBe("saved");
  expect((await vault.stored()).nodes.map(({ x, props }) => [props["text"], x])).toEqual([
    ["theirs", 99],
    ["mine", 310],
    ["new", 0],
  ]);
});

it.each([
  ["deleted", (vault: TestVault) => vault.fs.delete("Board.canvas.json")],
  ["emptied", (vault: TestVault) => vault.fs.write("Board.canvas.json", new Uint8Array())],
])("writes the whole board when its file was %s", async (_, lose) => {
  const vault = await openVault();
  const pane = await openPane(vault, "one");
  await lose(vault);
  // A lost file must neither clear the board nor change the base. The save after it then writes x
  // and y along with the new card, though only the latter was added.
  await pane.file.refresh(() => pane.nodes);
  pane.add(text("new"));
  expect(await pane.save()).toBe("saved");
  expect((await vault.stored()).nodes.map(({ id }) => id)).toEqual(["x", "y", "new"]);
});

it("takes in what another program writes at the last moment", async () => {
  const vault = await openVault();
  const pane = await openPane(vault, "one");
  let isFirst = true;
  // Puts the other program's file in place just before the save's own rename, when the merge has
  // already been made from the older contents. `isFirst` lets this happen once, so that the next
  // try can succeed.
  vault.fs.beforeStep = ({ operation, path }) => {
    if (operation !== "rename" || !path.includes("Board.canvas.json") || !isFirst) return;
    isFirst = false;
    vault.fs.put("Board.canvas.json", JSON.stringify({ ...START, nodes: [...START.nodes, text("theirs")] }));
  };
  pane.move("x", 5);
  expect(await pane.save()).toBe("saved");
  expect(isFirst).toBe(false);
  expect((await vault.stored()).nodes.map(({ id, x }) => [id, x])).toEqual([
    ["x", 5],
    ["y", 300],
    ["theirs", 0],
  ]);
});

it("loses nothing that another program writes while the assistant changes a canvas", async () => {
  const vault = await openVault();
  let isFirst = true;
  vault.fs.beforeStep = ({ operation, path }) => {
    if (operation !== "rename" || !path.includes("Board.canvas.json") || !isFirst) return;
    isFirst = false;
    vault.fs.put("Board.canvas.json", JSON.stringify({ ...START, nodes: [...START.nodes, text("theirs")] }));
  };
  // Builds on the `stored` it is handed and on nothing remembered, because it may be called again
  // with newer contents. That "theirs" comes before "ai" in the result shows that it was.
  const add = (stored: unknown) => ({
    ...(stored as object),
    nodes: [...(stored as CanvasDocument).nodes, text("ai")],
  });
  await vault.data.reviseCanvas("b", add, { source: "ai-1" });
  expect((await vault.stored()).nodes.map(({ id }) => id)).toEqual(["x", "y", "theirs", "ai"]);
});

it("leaves a contested card to whoever saved first, keeps the other version, and goes on saving", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const vault = await openVault();
  const [one, two] = [await openPane(vault, "one"), await openPane(vault, "two")];
  one.size("x", 20);
  await one.save();
  two.size("x", 30);
  two.add(text("new"));
  // Unlike a place, a font size that both sides changed is contested: from 16, the file went to 20
  // and this pane to 30.
  expect(await two.save()).toBe("contested");
  expect(two.onContested).toHaveBeenCalledOnce();
  // The card x takes the 20 of whoever saved first, while the new card, which nobody contests,
  // stays on the board. The 30 is found among the versions.
  expect(two.nodes.map((node) => node.data.props["fontSize"])).toEqual([20, 16, 16]);
  expect((await vault.versions("b")).some((version) => /"fontSize": ?30/.test(version))).toBe(true);
  // The settled board has become the base, so going from 20 to 40 is a change on one side only and
  // saves as usual.
  two.size("x", 40);
  expect(await two.save()).toBe("saved");
  expect((await vault.stored()).nodes.map(({ props }) => props["fontSize"])).toEqual([40, 16, 16]);
  warn.mockRestore();
});

it("leaves the words of both in a text that is written on two sides, also while somebody goes on", async () => {
  const vault = await openVault();
  const [one, two] = [await openPane(vault, "one"), await openPane(vault, "two")];
  const words = async () => (await vault.stored()).nodes[0]!.props["text"];
  one.write("x", "theirs");
  await one.save();
  two.write("x", "mine");
  const saving = two.save();
  two.write("x", "mine and more");
  expect(await saving).toBe("saved");
  // Both began with "x". The words of the file come first and those of this pane after them, and
  // what was typed during the save waits for the next one.
  expect(await words()).toBe("theirs mine");
  expect(await two.save()).toBe("saved");
  expect(await words()).toBe("theirs mine and more");
  expect(two.onContested).not.toHaveBeenCalled();
});

it("writes an empty board only when the last card was removed", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const vault = await openVault();
  const pane = await openPane(vault, "one");
  pane.nodes = [];
  // The base and the file both have two cards, so a board with none is taken for a mistake unless
  // the caller allows it.
  expect(await pane.save()).toBe("empty");
  expect((await vault.stored()).nodes).toHaveLength(2);
  expect(await pane.save(true)).toBe("saved");
  expect((await vault.stored()).nodes).toEqual([]);
  warn.mockRestore();
});

it("never writes over a file that can't be read", async () => {
  const vault = await openVault();
  const pane = await openPane(vault, "one");
  vault.fs.put("Board.canvas.json", "{ half");
  pane.move("x", 5);
  await expect(pane.save()).rejects.toThrow("can't be read");
  // The text must be the same to the last sign: a file that can't be parsed is left as it is, and
  // the save fails instead.
  expect(await vault.text("Board.canvas.json")).toBe("{ half");
});

it("keeps the board once while a newer version's file refuses it, however often that is tried", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const vault = await openVault();
  const pane = await openPane(vault, "one");
  const newer = JSON.stringify({ ...START, version: 99 });
  vault.fs.put("Board.canvas.json", newer);
  const save = async () => expect(pane.save()).rejects.toThrow("newer version");
  pane.write("x", "mine");
  // The board is kept as a version before the refusal is thrown, and remembered. The second and
  // third try have the same board and add no version.
  for (let tries = 0; tries < 3; tries += 1) await save();
  const kept = () => vault.versions("b");
  expect(await kept()).toEqual([expect.stringContaining('"mine"')]);
  // Other words make another board than the one that was kept, so this try adds a second version.
  pane.write("x", "more");
  await save();
  expect(await kept()).toHaveLength(2);
  expect(await vault.text("Board.canvas.json")).toBe(newer);
  warn.mockRestore();
});

// The null entry is dropped and x still shows, but the problem is reported as well, so that the
// caller knows the file is not whole.
it("reads the cards beside one that is null", async () => {
  const { file } = await openPane(await openVault({ ...START, nodes: [null, text("x")] }), "a");
  const { canvas, problem } = await file.read();
  expect([canvas.nodes.map(({ id }) => id), problem]).toEqual([["x"], expect.stringContaining("no id")]);
});
