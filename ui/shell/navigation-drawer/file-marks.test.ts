// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { tellCanvasCards } from "../canvas-cards";
import { FileTree } from "./file-tree";
import { type PanelActionPorts, PanelActions } from "./panel-actions";
import { TestPanelVault } from "./test-panel-vault";
import { listenToTree, type TreeInputPorts } from "./tree-input";

/**
 * The object matters as well as its id: a copy of it stands for a second pane that shows the same
 * canvas.
 */
const BOARD = { canvasId: "board" };
/**
 * Plan lies on the board twice, as the nodes a and b.
 */
const CARDS = new Map([["meta:Plan", ["a", "b"]]]);
let vault: TestPanelVault;
let tree: FileTree;
const navigate = vi.fn();

const rowOf = (name: string) => tree.rows.elementOf(`meta:${name}`)!;
/**
 * One pair for each file, in a fixed order: what its row is described as, and how many markers it
 * has.
 */
const marks = () =>
  ["Plan", "Road", "Sea"].map((name) => [
    rowOf(name).getAttribute("aria-description"),
    rowOf(name).querySelectorAll(".fp-canvas-presence-marker, .fp-note-link-presence-marker").length,
  ]);
const NONE = [null, 0];
const ON_CANVAS = ["On active canvas", 1];
const LINKED = ["Linked from active note", 1];

// The fake clock must run before the tree opens, or its timers would be real ones. Advancing by
// nothing lets pending promises settle, so that the rows are there.
beforeEach(async () => {
  vi.useFakeTimers();
  localStorage.clear();
  vault = new TestPanelVault(["Plan.md", "Road.md", "Sea.md"]);
  tree = new FileTree({ canOpen: () => true, search: () => null, onRendered() {} });
  document.body.replaceChildren(tree.element);
  tree.open(vault.port, "vault");
  await vi.advanceTimersByTimeAsync(0);
});

// Cards are told to a module and not to the tree, so they would outlast the test if they weren't
// taken back.
afterEach(() => {
  tellCanvasCards(BOARD, null);
  tree.open(null);
  navigate.mockClear();
  vi.useRealTimers();
});

it("marks what the open note links to, also once it links elsewhere", async () => {
  vault.links = { noteIds: ["Road"], paths: [] };
  tree.marks.follow({ noteId: "Plan" });
  await vi.advanceTimersByTimeAsync(0);
  expect(marks()).toEqual([NONE, LINKED, NONE]);
  vault.links = { noteIds: ["Sea"], paths: [] };
  vault.tell();
  // A change in the vault is read only after this delay. Any sooner, Road would still be marked.
  await vi.advanceTimersByTimeAsync(200);
  expect(marks()).toEqual([NONE, NONE, LINKED]);

  // Holds the answer back until the test gives it. By then following nothing has begun a newer
  // reading, so the links of Road must be thrown away.
  let answer = () => {};
  vault.port.getOutgoingLinkTargets = () => new Promise((resolve) => (answer = () => resolve(vault.links)));
  tree.marks.follow({ noteId: "Road" });
  tree.marks.follow({});
  answer();
  await vi.advanceTimersByTimeAsync(0);
  expect(marks(), "An answer about a note that was left").toEqual([NONE, NONE, NONE]);
});

it("marks what lies on the open canvas alone, for as long as it does", () => {
  // Cards of a canvas that isn't followed mark nothing.
  tellCanvasCards({ canvasId: "another" }, new Map([["meta:Road", ["c"]]]));
  tree.marks.follow({ canvasId: "board" });
  expect(marks()).toEqual([NONE, NONE, NONE]);
  tellCanvasCards(BOARD, CARDS);
  expect(marks()).toEqual([ON_CANVAS, NONE, NONE]);
  // Equal in content, but another object. Taking back the cards of the first leaves those of the
  // second.
  const again = { ...BOARD };
  tellCanvasCards(again, CARDS);
  tellCanvasCards(BOARD, null);
  expect(marks(), "It is open in another pane, too").toEqual([ON_CANVAS, NONE, NONE]);
  tellCanvasCards(again, null);
  expect(marks()).toEqual([NONE, NONE, NONE]);
});

it("finds a file on the canvas by one click, and opens it by two, unless the clicks select", () => {
  const shell = { shellNavigate: navigate };
  const ports = { tree, shell, vault: () => vault.port, hasPage: () => true, closeTemporary() {} };
  const actions = new PanelActions({ ...ports, pickFolder: async () => null } as unknown as PanelActionPorts);
  const stop = listenToTree({ tree, actions, listFolder: () => false, focusPage() {} } as unknown as TreeInputPorts);
  tellCanvasCards(BOARD, CARDS);
  tree.marks.follow({ canvasId: "board" });
  // Clears the earlier calls first, so that what comes back belongs to this click alone.
  const click = (name: string, init: MouseEventInit) => {
    navigate.mockClear();
    rowOf(name).dispatchEvent(new MouseEvent("click", { bubbles: true, ...init }));
    return navigate.mock.calls;
  };
  // Plan is on the canvas, so one click goes to both of its nodes and the second opens the note.
  // Road isn't, so its first click opens it and the second has nothing left to do.
  expect(click("Plan", { detail: 1 })).toEqual([["canvases", { canvasId: "board", canvasNodeId: ["a", "b"] }]]);
  expect(click("Plan", { detail: 2 })).toEqual([["notes", { noteId: "Plan" }]]);
  expect(click("Road", { detail: 1 })).toEqual([["notes", { noteId: "Road" }]]);
  expect(click("Road", { detail: 2 })).toEqual([]);
  // Adds Plan to Road, which the clicks before left selected, and opens nothing.
  expect(click("Plan", { detail: 1, ctrlKey: true })).toEqual([]);
  expect([...tree.view.selectedFiles]).toEqual(["meta:Road", "meta:Plan"]);
  // While selecting, a plain click toggles: Road was selected, so it drops out and Plan stays.
  tree.isSelecting = true;
  expect(click("Road", { detail: 1 })).toEqual([]);
  expect([...tree.view.selectedFiles]).toEqual(["meta:Plan"]);
  stop();
});
