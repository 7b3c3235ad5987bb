import { createEmptyInkSheet, encodeInkDocument } from "../../ui/records/ink/ink-document";
import { firstText, type Memory } from "./judge";

/** Notes that are text and nothing else. */
export const TEXTS = ["Alpha", "Beta", "Gamma"] as const;
const PATHS = {
  Alpha: "Alpha.md",
  Beta: "Work/Beta.md",
  Gamma: "Home/Gamma.md",
  Task: "Task.md",
  Habit: "Home/Habit.md",
  Board: "Work/Board.md",
  Paper: "Home/Paper.md",
};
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
};
const CARDS = [
  { id: "left", note: "Alpha", x: 0 },
  { id: "right", note: "Beta", x: 300 },
];

/** The files of a vault that holds something of every kind. */
export function firstFiles(): Record<string, string | Uint8Array> {
  const notes = Object.entries(PATHS).map(([id, path]) => [path, firstText(id, HEADERS[id])]);
  const nodes = CARDS.map(({ id, note, x }) => ({
    id,
    type: "item-card",
    x,
    y: 0,
    width: 200,
    height: 120,
    props: { target: { kind: "meta", id: note }, displayMode: "preview" },
  }));
  return {
    ...Object.fromEntries(notes),
    "Work/Board.canvas.json": JSON.stringify({ version: 1, nodes, edges: [] }),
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
