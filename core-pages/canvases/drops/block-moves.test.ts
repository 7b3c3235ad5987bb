/*
 * Checks the exact bodies left by moving a block between two notes or dropping text into one, and
 * the reasons given when a move is refused. Each test keeps its notes in a record that the fake
 * writes change in place, so the same record shows the result. Hooks can change a note in the
 * middle of a write.
 */
import { expect, it } from "vitest";
import { type BlockMoveData, dropTextIntoCanvasNote, moveCanvasBlockBetweenNotes } from "./block-moves";

/** Notes in memory. `meanwhile` runs once, before the first write of a note. */
function notes(bodies: Record<string, string>, meanwhile: Record<string, () => void> = {}) {
  const dataApi = {
    readText: async (id: string) => bodies[id] ?? null,
    carryText: async (text: string) => ({ text, blockIds: [] }),
    applyStructuralBody: async (id: string, change: (body: string) => string) => {
      // The first result is thrown away and `change` runs again on the newest body, so a callback
      // must work out its place afresh on every call.
      change(bodies[id]!);
      meanwhile[id]?.();
      bodies[id] = change(bodies[id]!);
    },
  } as unknown as BlockMoveData;
  return { bodies, dataApi };
}

const SOURCE = "First\nMoved\nLast\n";
/**
 * The end is exclusive and leaves out the line feed: characters 6 to 10 of the source are "Moved".
 */
const MOVED = { from: 6, to: 11 };
const agreed = null;

it.each([
  ["before a line", "One\n\nTwo", "before", 2, "One\n\nMoved\n\nTwo"],
  ["after a line", "One\n\nTwo\n", "after", 0, "One\n\nMoved\n\nTwo\n"],
  ["after the last line without a place", "One\nTwo", "after", null, "One\nTwo\n\nMoved"],
] as const)("moves a block %s of another note", async (_, target, intent, targetLine, expected) => {
  const { bodies, dataApi } = notes({ a: SOURCE, b: target });
  const move = { agreed, dataApi, sourceNoteId: "a", targetNoteId: "b", sourceRange: MOVED, targetLine, intent };
  expect(await moveCanvasBlockBetweenNotes(move)).toEqual({ changed: true });
  expect(bodies).toEqual({ a: "First\nLast\n", b: expected });
});

it("follows both notes when other programs write them meanwhile", async () => {
  const { bodies, dataApi } = notes(
    { a: SOURCE, b: "One\n\nTwo\n" },
    {
      // Four characters go in before the block, so its start has to follow from 6 to 10.
      a: () => (bodies["a"] = `New\n${bodies["a"]}`),
      b: () => (bodies["b"] = `Zero\n${bodies["b"]}`),
    },
  );
  const place = { targetNoteId: "b", targetLine: 2, intent: "before" } as const;
  await moveCanvasBlockBetweenNotes({ agreed, dataApi, sourceNoteId: "a", sourceRange: MOVED, ...place });
  expect(bodies).toEqual({ a: "New\nFirst\nLast\n", b: "Zero\nOne\n\nMoved\n\nTwo\n" });
});

it("leaves a block that was changed meanwhile in its note, and says so", async () => {
  // An empty body still counts as a note; only an absent id reads as null.
  const { bodies, dataApi } = notes(
    { a: SOURCE, b: "" },
    { a: () => (bodies["a"] = bodies["a"]!.replace("Moved", "Moved, and more")) },
  );
  const outcome = await moveCanvasBlockBetweenNotes({
    agreed,
    dataApi,
    sourceNoteId: "a",
    targetNoteId: "b",
    sourceRange: MOVED,
    intent: "after",
  });
  // The target is written first, so when taking the block out of the source throws, it stands in
  // both notes.
  expect(outcome).toMatchObject({ changed: true, partial: true });
  expect(bodies["a"]).toContain("Moved, and more");
});

it.each([
  [{ sourceNoteId: "b" }, "same-note-or-missing"],
  [{ sourceNoteId: "gone" }, "missing-note"],
  [{ sourceRange: { from: 90, to: 99 } }, "invalid-source"],
  [{ intent: "child" }, "target-cannot-have-child"],
  [{ dataApi: null }, "unavailable"],
] as const)("refuses %o", async (given, reason) => {
  const { bodies, dataApi } = notes({ a: SOURCE, b: "One" });
  const move = { agreed, dataApi, sourceNoteId: "a", targetNoteId: "b", sourceRange: MOVED, intent: "after" } as const;
  expect(await moveCanvasBlockBetweenNotes({ ...move, ...given })).toEqual({ changed: false, reason });
  expect(bodies).toEqual({ a: SOURCE, b: "One" });
});

it.each([
  ["an item that is numbered anew", "1. One\n2. Two", "1. New", "1. One\n2. New\n3. Two"],
  ["lines of a program of Windows", "One", "New\r\nLines", "One\n\nNew\nLines"],
])("takes a dropped text into a note: %s", async (_, target, sourceText, expected) => {
  const { bodies, dataApi } = notes({ b: target });
  const drop = { dataApi, targetNoteId: "b", sourceText, targetLine: 0, intent: "after" } as const;
  // The drop makes line feeds of "\r\n" before it inserts, so no carriage return reaches the body.
  expect(await dropTextIntoCanvasNote(drop)).toEqual({ changed: true });
  expect(bodies["b"]).toBe(expected);
});
