/*
 * Checks how a map's state is merged into the view state of its note, using a record in memory in
 * place of the vault. Each call of open gives another state on the same record, which is how two
 * panes or a reopened note are played. The error to throw sits beside the record, so a test can
 * let writes fail and work again midway.
 */
import { expect, it } from "vitest";
import type { ViewState } from "../../../ui/vault/data-layer/operations/sidecars";
import { createMindmapPaneState } from "./pane-state";

function setUp(stored: ViewState = {}) {
  const file = { record: stored, writes: 0, error: null as Error | null };
  const data = {
    getViewState: async () => file.record,
    async updateViewState(_: string, updater: (record: ViewState) => ViewState) {
      // Waiting a turn lets several updates start before the first is stored. The updater itself
      // runs without a pause on the latest record, so overlapping writes don't lose each other's
      // fields.
      await Promise.resolve();
      // Throws before counting, so writes tells how many updates got as far as the record.
      if (file.error) throw file.error;
      file.writes += 1;
      file.record = updater(file.record);
      return file.record;
    },
  };
  const errors: unknown[] = [];
  const open = () =>
    createMindmapPaneState({ data, noteId: "n", viewportSaveDelay: 1, onWriteError: (error) => errors.push(error) });
  return { file, errors, open };
}

it("keeps how a map is drawn beside what others keep of the note, whatever its anchors are called", async () => {
  const { file, open } = setUp({ searchNodes: { a: 1 }, mindmap: { mode: "mindmap", layout: { direction: "odd" } } });
  const state = open();
  // The unknown direction "odd" is replaced in what is read; loading writes nothing back.
  expect(await state.load()).toMatchObject({ mode: "mindmap", layout: { direction: "balanced" } });
  const writes = [
    state.update({ overrides: { constructor: { x: 1, y: 2 } } as never }),
    state.update({ layout: { connector: "elbow" } }),
    state.update({ collapsed: ["anchor:a"] }),
  ];
  // All three changes are in the state before the first updater runs, yet each write stores only
  // the fields it was asked for.
  expect(await Promise.all(writes)).toEqual([true, true, true]);
  expect(file.record).toMatchObject({
    searchNodes: { a: 1 },
    mindmap: { mode: "mindmap", layout: { connector: "elbow" }, collapsed: ["anchor:a"] },
  });
  const again = open();
  await again.load();
  // Every object inherits something called "constructor", so an anchor of that name is kept only
  // if own keys are compared.
  expect(Object.entries(again.getState().overrides)).toEqual([["constructor", { x: 1, y: 2 }]]);
});

it("takes away again what undo takes away", async () => {
  const { file, open } = setUp();
  const state = open();
  await state.load();
  await state.update({ layout: { showAllText: true, connector: "elbow" } });
  // With exists false the key is removed, not set to undefined or to its former value.
  state.applyFields([{ path: "layout.showAllText", before: true, exists: false }]);
  expect(state.getState().layout).toEqual({ rootX: 0, rootY: 0, direction: "balanced", connector: "elbow" });
  // applyFields returns nothing to wait for; flush waits for the write it has started.
  await state.flush();
  expect(file.record).toMatchObject({ mindmap: { layout: { connector: "elbow" } } });
  expect(file.record).not.toHaveProperty("mindmap.layout.showAllText");
});

it("leaves alone what another pane, or a later version, has written", async () => {
  const { file, open } = setUp({
    mindmap: { overrides: { a: { x: 1, y: 1 }, b: { x: 1, y: 1 } }, layout: { grid: 8 } },
  });
  const [one, two] = [open(), open()];
  await Promise.all([one.load(), two.load()]);
  await one.update({ overrides: { a: { x: 5, y: 5 }, b: { x: 1, y: 1 } }, layout: { connector: "elbow" } });
  // For this pane, a is still { x: 1, y: 1 } as it was loaded, so a is unchanged and isn't
  // written. Only b is missing from the new overrides, so the write just removes b, and the other
  // pane's { x: 5, y: 5 } survives.
  await two.update({ overrides: { a: { x: 1, y: 1 } } });
  expect(file.record).toMatchObject({
    mindmap: { overrides: { a: { x: 5, y: 5 } }, layout: { grid: 8, connector: "elbow" } },
  });
  expect(file.record).not.toHaveProperty("mindmap.overrides.b");
});

it("writes the viewport once the map rests, and at the latest when the note is closed", async () => {
  const { file, open } = setUp();
  const state = open();
  await state.load();
  expect(state.hasSavedViewport()).toBe(false);
  const frame = { width: 900, height: 600 };
  // Each update restarts the timer and settles without writing. No timer can fire between these
  // awaits, so the count is still 0 after the loop.
  for (const x of [1, 2, 3]) await state.update({ viewport: { x, y: 0, zoom: 1 }, frame });
  expect(file.writes).toBe(0);
  // Closing flushes the waiting viewport first, which makes one write with the last x, 3. Later
  // updates are refused with false.
  await state.close();
  expect(file).toMatchObject({ writes: 1, record: { mindmap: { viewport: { x: 3 }, frame } } });
  expect(await open().load()).toMatchObject({ viewport: { x: 3 }, frame });
  expect(await state.update({ showBlocks: true })).toBe(false);
  expect(file.writes).toBe(1);
});

it("says once that nothing can be kept, and writes again as soon as that works", async () => {
  const { file, errors, open } = setUp();
  const state = open();
  await state.load();
  // Somebody who may only read the note looks at its map.
  file.error = Object.assign(new Error("read-only"), { name: "WorkspacePolicyError" });
  // A policy error is passed over in silence for fields such as mode. For layout, overrides or
  // showBlocks it would be reported.
  expect([await state.update({ mode: "mindmap" }), errors]).toEqual([false, []]);
  file.error = new Error("disk full");
  expect(await state.update({ showBlocks: true })).toBe(false);
  expect(await state.update({ showBlocks: false })).toBe(false);
  expect(errors).toEqual([file.error]);
  file.error = null;
  // Having failed only silences further reports; each update still tries to write.
  expect(await state.update({ showBlocks: true })).toBe(true);
  expect(file.record).toMatchObject({ mindmap: { showBlocks: true } });
});
