/*
 * Tests the canvas tools against a vault in memory: what the check refuses, what survives an
 * update, and which notes an answer names. `canvasVault` keeps the stored canvas in an object that
 * the tests may change between planning and writing, which stands for an edit from elsewhere. The
 * tools themselves run unmocked; only the data layer is replaced.
 */
import { expect, it } from "vitest";
import type { AssistantData, AssistantToolContext, NoteLines } from "../../../ui/ai/assistant/contracts";
import { validateToolCanvas } from "./canvas-check";
import { readableCanvas } from "./canvas-reading";
import { updateCanvas } from "./canvas-tool";
import { READ_TOOLS } from "./read-tools";

/**
 * Valid as it is, so that each case breaks one rule. `props` is spread last and can replace the
 * points too.
 */
const arrow = (props: object) => ({
  id: "a",
  type: "arrow",
  props: {
    points: [
      { x: 0, y: 0 },
      { x: 9, y: 9 },
    ],
    ...props,
  },
});
const to = (nodeId: string) => ({ bindings: { start: { nodeId, side: "top", ratio: 0.5 }, end: null } });

it.each([
  [{ nodes: [] }, "Canvas edges must be supplied as an empty array."],
  [{ nodes: [], edges: [{}] }, "Canvas edges are not supported in v1."],
  [{ nodes: [arrow({}), arrow({})], edges: [] }, "Duplicate node id: a"],
  [{ nodes: [{ id: "f", type: "frame" }], edges: [] }, 'Invalid node.type "frame"'],
  [{ nodes: [{ id: "n", type: "note-card" }], edges: [] }, "requires props.noteId"],
  [{ nodes: [arrow({ points: [{ x: 0, y: 0 }] })], edges: [] }, "at least two relative finite points"],
  [{ nodes: [arrow(to("gone"))], edges: [] }, 'targets missing node "gone"'],
  [{ nodes: [arrow(to("a"))], edges: [] }, 'cannot target arrow node "a"'],
  [{ nodes: [arrow({ strokeWidth: 3 })], edges: [] }, "must be 2, 4, or 8"],
  [{ nodes: [arrow({ labelTextColor: "#abc" })], edges: [] }, "must be a six-digit hex colour"],
])("tells the model what is wrong with a canvas: %j", (canvas, message) => {
  // `toThrow` with a text asks only that the message contains it, so the cases give just the
  // telling part.
  expect(() => validateToolCanvas(canvas)).toThrow(message);
});

const card = (id: string, target: object, more = {}) => ({
  id,
  type: "item-card",
  x: 0,
  y: 0,
  width: 320,
  height: 220,
  props: { target, displayMode: "preview" },
  ...more,
});
const note = (id: string) => ({ kind: "meta", id });
/**
 * Has a node of each sort that matters: a frame and a file's card, which the model can't write, a
 * card of a hidden note, and a note's card and an annotation, which it can. The `later` members
 * are unknown to the code and show whether such members survive.
 */
const board = {
  version: 1,
  nodes: [
    { id: "frame", type: "frame", x: 0, y: 0, width: 600, height: 400, props: { title: "Ideas", childIds: ["plan"] } },
    card("plan", note("plan"), { later: 1 }),
    card("file", { kind: "asset", path: "a.pdf" }),
    card("secret", note("diary")),
    { id: "words", type: "annotation", x: 0, y: 500, width: 240, height: 48, props: { text: "Secretly" } },
  ],
  edges: [],
  later: true,
};

function canvasVault(stored: unknown) {
  const vault = { stored };
  const data = {
    get: async (id: string) => ({ id, title: "Board", type: "canvas" }),
    // "diary" plays the note that isn't there for the assistant; any other id is found.
    getMetaById: (id: string) => (id === "diary" ? null : { id }),
    getCanvas: async () => vault.stored,
    assertMayChange() {},
    async putCanvas(_: string, revise: (stored: unknown) => unknown) {
      // `revise` gets what is stored at the time of the call, not at planning. The way through
      // JSON makes a copy, so later changes to the tool's objects can't reach the vault.
      vault.stored = JSON.parse(JSON.stringify(revise(vault.stored)));
    },
  } as unknown as AssistantData;
  // Has no `lastRead`, so unless a test adds one, an update takes the stored canvas as its base.
  const context: AssistantToolContext = { data, workspaceContext: { kind: "personal" }, sessionId: "tab" };
  return { vault, data, context };
}

it("keeps all of a canvas that the model has no words for, and what was moved meanwhile", async () => {
  const { vault, context } = canvasVault(board);
  const input = {
    id: "board",
    nodes: [{ id: "plan", type: "note-card", x: 50, props: { noteId: "plan" } }],
    edges: [],
  };
  const preparation = await updateCanvas.prepare!(input, context);
  const moved = board.nodes.map((node) => (node.id === "file" ? { ...node, x: 700 } : node));
  // Happens after the plan was made, so only the merge at the time of writing can bring this move
  // and the model's together.
  vault.stored = { ...board, nodes: moved };
  await updateCanvas.execute(input, context, preparation);
  expect(vault.stored).toMatchObject({
    later: true,
    nodes: [
      board.nodes[0],
      { id: "plan", x: 50, later: 1, props: { displayMode: "preview" } },
      { id: "file", x: 700 },
      board.nodes[3],
    ],
  });
  // One of five nodes goes: "words" is an annotation, which the model can write and left out.
  // "secret" wasn't named either, but stays because the model can't see its note.
  expect((vault.stored as typeof board).nodes).toHaveLength(4);
});

it("keeps a card that was added between two canvases that the model made from the same reading", async () => {
  const { vault, context } = canvasVault(board);
  // Both rounds below share this object, and the first one puts its own canvas into `canvases`.
  // The second thus starts from there and not from `board`.
  const reading = {
    ...context,
    lastRead: { bodies: new Map(), canvases: new Map<string, unknown>([["board", board]]) },
  };
  // Added after the reading, so neither of the model's lists can name "mine". It must not be taken
  // for a card that the model removed.
  vault.stored = { ...board, nodes: [...board.nodes, card("mine", note("garden"))] };
  for (const x of [50, 90]) {
    const plan = { id: "plan", type: "note-card", x, props: { noteId: "plan" } };
    // Runs without a preparation, so each round plans anew against what the one before it stored.
    await updateCanvas.execute({ id: "board", nodes: [plan], edges: [] }, reading);
  }
  const places = (vault.stored as typeof board).nodes.map(({ id, x }) => [id, x]);
  // Checks places without regard to order. The x of 90 shows that the second list took effect, and
  // "mine" that it outlived both.
  expect(places).toEqual(
    expect.arrayContaining([
      ["plan", 90],
      ["mine", 0],
    ]),
  );
});

it("writes over no canvas of a later version", async () => {
  const { context } = canvasVault({ ...board, version: 2 });
  // The refusal comes from planning already, before the user would be asked.
  await expect(updateCanvas.prepare!({ id: "board", nodes: [], edges: [] }, context)).rejects.toThrow("newer version");
});

it("names the notes that a canvas quotes, for when they become private", async () => {
  const props = { target: { kind: "block", id: "plan", blockId: "b1" }, lastKnownText: "Words of the plan" };
  const quote = { id: "quote", type: "block-card", x: 0, y: 0, width: 320, height: 220, props };
  const { context } = canvasVault({ version: 1, nodes: [quote], edges: [] });
  const getCanvas = READ_TOOLS.find(({ name }) => name === "get_canvas")!;
  const [told] = (await getCanvas.execute({ id: "board" }, context)) as readonly NoteLines[];
  expect(told?.text).toContain("Words of the plan");
  const [written] = (await updateCanvas.execute(
    { id: "board", nodes: [quote], edges: [] },
    context,
  )) as (typeof told)[];
  // Reading and writing must both name the quoted note beside the canvas's own, since the text of
  // "plan" reaches the model through the card.
  expect([told?.ids, written?.ids]).toEqual([
    ["board", "plan"],
    ["board", "plan"],
  ]);
});

it("says nothing to the model about cards of private notes", () => {
  const { data } = canvasVault(board);
  // The card's own id, "secret", may appear, as the model is told that a node is kept there. The
  // id of the note behind it may not.
  expect(JSON.stringify(readableCanvas(board, data))).not.toContain("diary");
});
