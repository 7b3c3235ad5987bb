/*
 * Draws the same 2,000 cards and 500 arrows either in our CanvasBoard or as bare nodes in
 * ReactFlow, and puts functions on the global object that show, drag and save them. showBoard
 * comes first, since the others look for its card in the document or use the editor that it leaves
 * behind. A drag is pressCard, then dragStep with growing steps, then releaseCard with the last of
 * them. Saving needs the board of our own, as the bare one has no editor.
 */
import { type Node, ReactFlow, useNodesState } from "@xyflow/react";
import { createRoot, type Root } from "react-dom/client";
import { CanvasBoard } from "../../../core-pages/canvases/board/canvas-board";
import { CanvasEditor } from "../../../core-pages/canvases/editor/canvas-editor";
import { fitArrowToPoints } from "../../../ui/records/canvas/arrows";
import { noteText, openTestVault } from "../../../ui/vault/data-layer/test-vault";
import "../../../core-pages/canvases/canvases.css";

declare global {
  function showBoard(which: "ours" | "bare"): Promise<void>;
  function pressCard(): void;
  function dragStep(step: number): Promise<void>;
  function releaseCard(step: number): void;
  function saveBoard(): Promise<number>;
}

const CARDS = 2000;
const ARROWS = 500;
const COLUMNS = 50;
const SIZE = { width: 320, height: 220 };
/**
 * Fifty cards make a row: card 51 is in column 1 of row 1, at x 400 and y 300. With cards of 320
 * by 220 that leaves gaps of 80 both ways.
 */
const at = (index: number) => ({ x: (index % COLUMNS) * 400, y: Math.floor(index / COLUMNS) * 300 });

const cards = Array.from({ length: CARDS }, (_, index) => ({
  id: `card-${index}`,
  type: "item-card",
  ...at(index),
  ...SIZE,
  props: {
    target: { kind: "meta", id: `n${index % 100}` },
    displayMode: "card",
    cardProperties: [],
    previewParagraphs: 1,
  },
}));

/** Each arrow leads from a card to its neighbour. */
const arrows = Array.from({ length: ARROWS }, (_, index) => {
  // Starting at every third card keeps the last arrow, 499, between cards 1497 and 1498. Where a
  // row ends the neighbour is in the next one: arrow 33 runs from card 99, in column 49, back to
  // card 100 in column 0.
  const from = index * 3;
  const [start, end] = [at(from), at(from + 1)];
  const { points, ...box } = fitArrowToPoints([
    { x: start.x + SIZE.width, y: start.y + SIZE.height / 2 },
    { x: end.x, y: end.y + SIZE.height / 2 },
  ]);
  const bindings = {
    start: { nodeId: `card-${from}`, side: "right", ratio: 0.5 },
    end: { nodeId: `card-${from + 1}`, side: "left", ratio: 0.5 },
  };
  return { id: `arrow-${index}`, type: "arrow", ...box, props: { points, bindings } };
});

/**
 * The cards take their targets from these by index % 100, so 20 cards share each note.
 */
const notes = Array.from({ length: 100 }, (_, index) => [
  `Note ${index}.md`,
  noteText(`n${index}`, `Note ${index}`, "A few words about this.\n\nAnd a second paragraph.\n"),
]);
const canvas = JSON.stringify({ version: 1, nodes: [...cards, ...arrows], edges: [] });

let root: Root | null = null;
let editor: ReturnType<typeof CanvasEditor.create> | null = null;

globalThis.showBoard = async (which) => {
  // The old tree goes before its editor, so no mounted component is left with an editor that was
  // disposed of.
  root?.unmount();
  editor?.dispose();
  const host = document.createElement("div");
  host.style.cssText = "position: fixed; inset: 0";
  document.body.replaceChildren(host);
  root = createRoot(host);
  if (which === "bare") {
    root.render(<BareBoard />);
  } else {
    const files = {
      ...Object.fromEntries(notes),
      "Board.md": noteText("board", "Board", ""),
      "Board.canvas.json": canvas,
    };
    const { data } = await openTestVault(files, { now: Date.now });
    const page = { navigate() {}, setTitle() {}, setContext() {}, onNavigate: () => () => {} };
    editor = CanvasEditor.create({ canvasId: "board", page, data, onDeleted() {} });
    await editor.loadCanvasIntoEditor();
    root.render(<CanvasBoard editor={editor} />);
    // React may draw after render has returned, so the element has to be waited for before the
    // viewport can be set.
    while (!editor.element()) await frame();
    // The view of the whole board comes first.
    await settle();
    // At this viewport card 0 covers the window from 0,0 to 320,220, so a press at 100,100 falls
    // on it.
    editor.setViewport({ x: 0, y: 0, zoom: 1 });
  }
  await settle();
};

/** The component alone, with as many nodes in the same places. */
function BareBoard() {
  // Sizes are given as measured too, so the nodes needn't be measured first. Arrows become plain
  // nodes here, which makes 2,500 in total.
  const [nodes, , onNodesChange] = useNodesState<Node>(
    [...cards, ...arrows].map(({ id, x, y, width, height }) => ({
      id,
      position: { x, y },
      width,
      height,
      measured: { width, height },
      handles: [],
      data: { label: id },
    })),
  );
  return <ReactFlow nodes={nodes} onNodesChange={onNodesChange} onlyRenderVisibleElements />;
}

function sendMouse(target: EventTarget, type: string, step: number): void {
  // Two pixels right and one down for a step: step 10 is at 120,110.
  const place = { clientX: 100 + step * 2, clientY: 100 + step };
  target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, view: window, buttons: 1, ...place }));
}

const card = () => document.querySelector<HTMLElement>('.react-flow__node[data-id="card-0"]')!;

// Our board has an inner element that takes the press; the bare one lacks it, and the node itself
// is pressed.
globalThis.pressCard = () => sendMouse(card().querySelector(".generic-canvas-node") ?? card(), "mousedown", 0);

/** Moves the pointer once, and ends when the card is drawn at its new place. */
globalThis.dragStep = async (step) => {
  sendMouse(window, "mousemove", step);
  // The first callback still runs before its frame is painted. The second comes in the next frame,
  // when the picture with the move is done.
  await frame();
  await frame();
};

globalThis.releaseCard = (step) => {
  sendMouse(window, "mouseup", step);
  // The pointer went 2 * step to the right, and half of that is enough: after step 30 the card has
  // moved by about 60 and must be at 30 or beyond.
  if (card().getBoundingClientRect().left < step) throw new Error("The card didn't follow the pointer.");
};

globalThis.saveBoard = async () => {
  const start = performance.now();
  await editor!.guardedCanvasSave(editor!.nodes());
  return performance.now() - start;
};

async function settle(): Promise<void> {
  for (let count = 0; count < 30; count += 1) await frame();
}

function frame(): Promise<unknown> {
  return new Promise((resolve) => requestAnimationFrame(resolve));
}
