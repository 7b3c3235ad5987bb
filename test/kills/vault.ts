/*
 * Builds a small vault as a map from path to content, together with the memory that describes its
 * starting state. Both come from the same tables of paths and cards, so that the two agree on ids
 * and card positions.
 */
import { createEmptyInkSheet, encodeInkDocument } from "../../ui/records/ink/ink-document";
import { savedViewsFile } from "../e2e/saved-views-file";
import { firstText, type Memory } from "./judge";

/** Notes that are text and nothing else. */
export const TEXTS = ["Alpha", "Beta", "Gamma"] as const;
/**
 * The keys serve as note ids, also in the cards' targets. Files that belong to Board, Paper and
 * Sketch have their paths spelled out in `firstFiles` and must move along.
 */
const PATHS = {
  Alpha: "Alpha.md",
  Beta: "Work/Beta.md",
  Gamma: "Home/Gamma.md",
  Task: "Task.md",
  Habit: "Home/Habit.md",
  Board: "Work/Board.md",
  Paper: "Home/Paper.md",
  Sheet: "Sheet.md",
  Sketch: "Sketch.md",
};
/**
 * Alpha, Beta and Gamma have no entry, so `firstText` gets undefined for them.
 */
const HEADERS: Readonly<Record<string, string>> = {
  Task: "type: task\nstatus: todo\n",
  Habit: `type: habit\nstatus: active\nhabitSchedule: ${JSON.stringify({
    version: 1,
    kind: "daily",
    timezone: "UTC",
    start: "2020-01-01",
    pausedUntil: null,
  })}\n`,
  Board: "type: canvas\n",
  Paper: "type: ink\n",
  Sheet: "type: idea\nauthor: somebody\nplace: here\n",
  Sketch: "type: drawing\n",
};
const CARDS = [
  { id: "left", note: "Alpha", x: 0 },
  { id: "right", note: "Beta", x: 300 },
];

/** The files of a vault that holds something of every kind. */
export function firstFiles(): Record<string, string | Uint8Array> {
  // The blank line ends the table: text right after it would count as another row.
  const table = "| One | Two |\n| --- | --- |\n| first | second |\n\n";
  const notes = Object.entries(PATHS).map(([id, path]) => [
    path,
    firstText(id, HEADERS[id], id === "Sheet" ? table : ""),
  ]);
  const nodes = CARDS.map(({ id, note, x }) => ({
    id,
    type: "item-card",
    x,
    y: 0,
    width: 200,
    height: 120,
    props: { target: { kind: "meta", id: note }, displayMode: "preview" },
  }));
  // Not among `CARDS`, so `firstMemory` holds no place for it.
  const written = { id: "written", type: "annotation", x: 0, y: 200, width: 500, height: 60, props: { text: "Text" } };
  const columns = ["title", "place"].map((key) => ({ key }));
  return {
    ...Object.fromEntries(notes),
    "Work/Board.canvas.json": JSON.stringify({ version: 1, nodes: [...nodes, written], edges: [] }),
    "Sketch.excalidraw": JSON.stringify({ type: "excalidraw", version: 2, elements: [], appState: {} }),
    ".quimbel/saved-views.json": savedViewsFile("Ideas", "type:idea", { type: "table", columns }),
    "Home/Paper.ink.json": encodeInkDocument(createEmptyInkSheet({ id: "Paper", paragraphId: "p", styleId: "pen" })),
  };
}

export function firstMemory(): Memory {
  const places = CARDS.map(({ id, x }) => [`the place of ${id}`, `${x} 0`] as const);
  const settings = new Map([["the status of Task", "todo"] as const, ...places]);
  return {
    noteIds: Object.keys(PATHS),
    words: new Map(),
    settings: new Map([...settings].map(([what, value]) => [what, [{ value, at: 0 }]])),
    count: 0,
  };
}
