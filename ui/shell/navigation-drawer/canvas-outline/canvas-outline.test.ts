// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { FileTree } from "../file-tree";
import type { MarkdownItem } from "../panel-items";
import { TestPanelVault } from "../test-panel-vault";
import { CANVAS_OUTLINE_MAX_ROWS, flattenCanvasOutline, projectCanvasOutline } from "./project-outline";

/**
 * All nodes lie at the same point, so no expected order can come from their places.
 */
const node = (id: string, type: string, props: object = {}) => ({ id, type, x: 0, y: 0, props });
const note = (id: string) => ({ target: { kind: "meta", id } });

it("lists the frames with what they hold, then everything else, each by what it shows", () => {
  // Both frames claim "plan", and it is listed under the later one, "f2". That frame is itself a
  // child of "f1", but stays at the top level.
  const canvas = {
    nodes: [
      node("text", "annotation", { text: "  a\n\n b  " }),
      node("blank", "annotation", { text: " " }),
      node("gone", "item-card", note("x")),
      node("link", "link-card", { url: "https://a.test/" }),
      node("sum", "aggregate-widget", { aggregate: { metrics: [{ label: "Total" }, {}] } }),
      node("arrow", "arrow"),
      node("f1", "frame", { title: "One", childIds: ["plan", "f2", "arrow"] }),
      node("f2", "frame", { title: "", childIds: ["plan", "block"] }),
      node("plan", "item-card", note("plan")),
      node("block", "block-card", {
        target: { kind: "block", id: "plan", blockId: "b" },
        lastKnownText: "w".repeat(200),
      }),
      node("later", "holo-gram", { title: 4 }),
    ],
  };
  // Only "plan" has a title, so the card of "x" becomes an unavailable item.
  const outline = projectCanvasOutline(canvas, { notes: new Map([["plan", "Plan"]]) });
  const lines = flattenCanvasOutline(outline, new Set(["f1", "f2"]));
  // The blank annotation and the arrow have no line. The second "Plan" is the block card, labelled
  // by its note. An empty frame title gives "Frame", and a type without a usable title shows its
  // own name with a space for the hyphen.
  expect(lines.map(({ depth, label, unavailable }) => [depth, label, unavailable])).toEqual([
    [0, "One", false],
    [0, "Frame", false],
    [1, "Plan", false],
    [1, "Plan", false],
    [0, "a b", false],
    [0, "Unavailable item", true],
    [0, "https://a.test/", false],
    [0, "Aggregate", false],
    [0, "holo gram", false],
  ]);
  // The 200 characters are cut to 119 and an ellipsis, 120 in all.
  expect(lines.find(({ nodeId }) => nodeId === "block")?.summary).toBe(`${"w".repeat(119)}…`);
  // Without a set of unfolded frames the two lines inside "f2" are missing: nine less two.
  expect(flattenCanvasOutline(outline).length).toBe(7);
});

it("stops at a limit, and says so", () => {
  const nodes = Array.from({ length: CANVAS_OUTLINE_MAX_ROWS + 9 }, (_, at) =>
    node(`n${at}`, "annotation", { text: "x" }),
  );
  const { rows, total, truncated } = projectCanvasOutline({ nodes });
  // The total stops at the limit too and leaves out the nine nodes beyond it. The one row more is
  // the notice.
  expect([total, truncated, rows.length]).toEqual([CANVAS_OUTLINE_MAX_ROWS, true, CANVAS_OUTLINE_MAX_ROWS + 1]);
  expect(rows.at(-1)).toMatchObject({ kind: "status", type: "truncated" });
});

let tree: FileTree;
/**
 * What `getCanvas` gives at its next call. An Error makes that call fail.
 */
let canvas: object | Error;
/**
 * Listeners on the canvas file. Their number tells whether the tree still follows it.
 */
const changes = new Set<() => void>();
/**
 * The texts of all rows from top to bottom, with those of an outline and its status among them.
 */
const shown = () => [...tree.element.querySelectorAll(".fp-row")].map((row) => row.textContent);
/**
 * Looked up at each call, and narrowed to a note, which the outline methods take.
 */
const board = () => {
  const item = tree.tree!.file("meta:Board")!;
  if (item.kind !== "note") throw new Error();
  return item;
};

beforeEach(async () => {
  localStorage.clear();
  changes.clear();
  const vault = new TestPanelVault(["Board.md", "Plan.md"]);
  // Only a note of the type "canvas" has an outline to unfold, so Board is made one.
  vault.notes = vault.notes.map((each) => (each.id === "Board" ? { ...each, type: "canvas" } : each));
  canvas = { nodes: [node("f", "frame", { title: "Ideas", childIds: ["c"] }), node("c", "item-card", note("Plan"))] };
  const port = {
    ...vault.port,
    getFile: (id: string) => vault.notes.find((each) => each.id === id) ?? null,
    getCanvas: async () => {
      if (canvas instanceof Error) throw canvas;
      return canvas;
    },
    // Just the canvas file is watched through `changes`, so a test can report a change of it by
    // hand. Other paths go to the vault's own port.
    onVaultFileChange(path: string, listener: () => void) {
      if (path !== "Board.canvas.json") return vault.port.onVaultFileChange(path, listener);
      changes.add(listener);
      return () => changes.delete(listener);
    },
  };
  tree = new FileTree({ canOpen: () => true, search: () => null, onRendered() {} });
  document.body.replaceChildren(tree.element);
  tree.open(port, "vault");
  // The tree lists its files some time after `open`, and `board` needs the row to be there.
  await vi.waitFor(() => expect(shown()).toEqual(["Board", "Plan"]));
});
afterEach(() => tree.open(null));

it("unfolds a canvas in the tree, and follows its file until it is folded", async () => {
  tree.outlines.toggle(board());
  // The loading row is there at once, before `getCanvas` has answered.
  expect(shown()).toEqual(["Board", "Loading outline…", "Plan"]);
  await vi.waitFor(() => expect(shown()).toEqual(["Board", "Ideas", "Plan"]));
  // A frame starts folded. Unfolded, it shows its card "Plan" above the file of the same name,
  // hence the two equal rows.
  tree.outlines.toggleFrame(tree.outlines.itemsOf(board())[0]!);
  expect(shown()).toEqual(["Board", "Ideas", "Plan", "Plan"]);
  // The new content has to be in place before the listeners run, as they make the tree read it
  // again.
  canvas = { nodes: [node("t", "annotation", { text: "New" })] };
  for (const listener of changes) listener();
  await vi.waitFor(() => expect(shown()).toEqual(["Board", "New", "Plan"]));
  tree.outlines.toggle(board());
  // Folding removes the rows and the listener as well.
  expect([shown(), changes.size]).toEqual([["Board", "Plan"], 0]);
});

it("says when a canvas can't be read, and tries again when asked", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const whole = canvas;
  canvas = new Error("no");
  tree.outlines.toggle(board());
  await vi.waitFor(() => expect(shown()[1]).toBe("Outline unavailable. Retry"));
  canvas = whole;
  // Awaiting the load itself makes the rows ready for the check without further waiting.
  await tree.outlines.load("Board");
  expect(shown()).toEqual(["Board", "Ideas", "Plan"]);
});

it("unfolds a canvas of another program, and goes on when it gets an id", async () => {
  const { data } = await openTestVault({
    "Map.md": "---\ntype: canvas\n---\n",
    "Map.canvas.json": JSON.stringify({ version: 1, nodes: [node("c", "item-card", note("bare:Theirs.md"))] }),
    "Theirs.md": "Text",
  });
  // Takes the place of the vault that `beforeEach` opened.
  tree.open(data, "theirs");
  await vi.waitFor(() => expect(shown()).toEqual(["Map", "Theirs"]));
  const canvas = tree.tree!.file("bare:Map.md")!;
  tree.outlines.toggle(canvas as MarkdownItem);
  // The second of the two equal rows is the card, whose target is the file "Theirs.md" by its bare
  // key.
  await vi.waitFor(() => expect(shown()).toEqual(["Map", "Theirs", "Theirs"]));
  // The update gives the file an id, so its key changes from "bare:Map.md" to "meta:id-1". The
  // outline has to stay unfolded under the new key.
  await data.update("bare:Map.md", { rating: 1 });
  await vi.waitFor(() => expect(tree.tree!.file("meta:id-1")).not.toBeNull());
  expect(shown()).toEqual(["Map", "Theirs", "Theirs"]);
});
