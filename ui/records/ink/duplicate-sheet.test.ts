/*
 * Builds one small sheet and checks that copying it renames identities consistently and rejects
 * unusable ones. Both tests allocate the new identities first and then hand them to the copy,
 * since the copy makes none itself. The first test follows references through the result; the
 * second alters one set of identities before the call and expects the error.
 */
import { expect, it } from "vitest";
import { allocateInkDuplicateIds, duplicateInkSheet } from "./duplicate-sheet";
import { createEmptyInkSheet } from "./ink-document";
import { inkSheetOrder } from "./sheet-order";
import type { InkSheet } from "./types";

/** Two words whose order only their ids tell, one of them linked to a bookmark on the other. */
function sampleSheet(): InkSheet {
  const word = (id: string) => ({
    id,
    kind: "word" as const,
    paragraphId: "p",
    orderKey: "A",
    gapBefore: 10,
    box: { start: 0, end: 40 },
    baselineOffset: 0,
  });
  // Both strokes name the same session and gesture, so each of those needs only one new identity.
  const stroke = (id: string) => ({
    id,
    channels: "xypt" as const,
    points: [0, 0, 512, 0],
    capture: { sessionId: "session", gestureId: "gesture", device: "pen" },
  });
  // A placement has the id of its stroke: `x` places stroke `x` in word `a`, and `y` places stroke
  // `y` in word `b`.
  const placement = (id: string, owner: string) => ({
    id,
    orderKey: "A",
    owner: { kind: "word" as const, id: owner },
    styleId: "s",
    tool: "pen" as const,
    translation: { x: 0, y: 0 },
  });
  return {
    ...createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "s" }),
    items: { b: word("b"), a: word("a") },
    strokes: { x: stroke("x"), y: stroke("y") },
    placements: { x: placement("x", "a"), y: placement("y", "b") },
    links: { l: { id: "l", strokeIds: ["x"], target: { kind: "bookmark", id: "m" } } },
    bookmarks: { m: { id: "m", name: "Here", orderKey: "A", strokeIds: ["y"] } },
  };
}

it("copies a sheet under new identities, with every reference inside the copy", () => {
  const source = sampleSheet();
  // Later ids come first, so that the order can't follow from them.
  let left = 1000;
  const ids = allocateInkDuplicateIds(source, () => `n${left--}`);
  const copy = duplicateInkSheet(source, { sheetId: "copy", ...ids });
  const idOf = (id: string) => ids.ids[id]!;
  expect(
    inkSheetOrder(copy)
      .items(idOf("p"))
      .map(({ id }) => id),
  ).toEqual([idOf("a"), idOf("b")]);
  expect(copy.links![idOf("l")]).toMatchObject({ strokeIds: [idOf("x")], target: { id: idOf("m") } });
  // Placements have no identities of their own in `ids`; the new id of stroke `y` finds its
  // placement too.
  expect(copy.placements[idOf("y")]!.owner.id).toBe(idOf("b"));
  expect(copy.strokes[idOf("x")]!.capture).toEqual({
    sessionId: ids.captureSessionIds["session"],
    gestureId: ids.gestureIds["gesture"],
    device: "pen",
  });
});

it.each([
  ["one id too few", { x: undefined }, "Duplication needs exact preallocated identities"],
  ["an id of the source", { x: "a" }, "Duplication identities must be fresh and distinct"],
  ["one id twice", { x: "same", y: "same" }, "Duplication identities must be fresh and distinct"],
])("refuses %s", (_, change, message) => {
  const source = sampleSheet();
  const { ids, ...rest } = allocateInkDuplicateIds(source, () => crypto.randomUUID());
  // An `undefined` in the change removes that entry, which leaves the map one short of the sheet's
  // records.
  const given = Object.fromEntries(Object.entries({ ...ids, ...change }).filter(([, id]) => id !== undefined));
  expect(() => duplicateInkSheet(source, { sheetId: "copy", ids: given as typeof ids, ...rest })).toThrow(message);
});
