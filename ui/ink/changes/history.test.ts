/*
 * Checks the undo history with real edits made by applyInkCommands on a small test sheet. Each
 * edit sets the gap before one item, and its change goes to the history while the test carries the
 * sheet along by hand. The cases cover gestures, edits overtaken from elsewhere, and the limits on
 * entries and bytes.
 */
import { describe, expect, it } from "vitest";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import { testSheet } from "../layout/test-sheet";
import { createInkHistory } from "./history";
import { estimateRetainedBytes } from "./retained-bytes";

const base = testSheet({ a: [100, 100], b: [100] });
const setGap = (sheet: InkSheet, id: string, gapBefore: number) =>
  applyInkCommands(sheet, { expected: sheet, actions: [{ kind: "setGap", id, gapBefore }] });
/**
 * Without an id the key is left out altogether, so that record falls back to null and the edit
 * stands alone.
 */
const local = (gestureId?: string) => ({ source: "local", ...(gestureId && { gestureId }) }) as const;

describe("undo and redo", () => {
  it("take the changes of one gesture together", () => {
    const history = createInkHistory({ sheetId: "note" });
    let sheet = base;
    for (const gap of [30, 40, 50]) {
      const result = setGap(sheet, "a1", gap);
      history.record(result.change, local("g"));
      sheet = result.sheet;
    }
    expect(history.state()).toMatchObject({ undoEntries: 1, canRedo: false });
    const undone = history.undo(sheet);
    expect(undone).toMatchObject({ status: "applied", canUndo: false, canRedo: true });
    expect(undone.sheet).toEqual(base);
    expect(history.redo(undone.sheet).sheet).toEqual(sheet);
    // The gesture went on after it was taken back: nothing of it is recorded any more.
    expect(history.record(setGap(sheet, "a1", 60).change, local("g"))).toEqual({
      recorded: false,
      reason: "gesture-omitted",
    });
    // The entry expects the gap of 50 that the gesture ended with, which the base sheet doesn't
    // have.
    expect(history.undo(base).status).toBe("skipped");
  });

  it("skip what a change from elsewhere has overtaken", () => {
    const history = createInkHistory({ sheetId: "note" });
    const first = setGap(base, "b0", 70);
    const second = setGap(first.sheet, "a1", 30);
    history.record(first.change, local());
    history.record(second.change, local());
    const remote = setGap(second.sheet, "a1", 99);
    expect(history.record(remote.change, { source: "remote" })).toMatchObject({ reason: "remote" });
    // The newest entry expects a gap of 30 at a1 but finds 99, so it is dropped. The same call
    // goes on to the older entry, which takes b0 from 70 back to 20.
    const undone = history.undo(remote.sheet);
    expect(undone).toMatchObject({ status: "applied", skipped: [{ gestureId: null, reason: "stale-proof" }] });
    expect(undone.sheet.items).toMatchObject({ a1: { gapBefore: 99 }, b0: { gapBefore: 20 } });
    expect(history.undo(undone.sheet)).toMatchObject({ status: "empty", reservedBytes: expect.any(Number) });
  });

  it("keep within their limits", () => {
    const changes = [30, 40, 50].map((gap) => setGap(base, "a1", gap).change!);
    const few = createInkHistory({ sheetId: "note", maxEntries: 2 });
    for (const change of changes) few.record(change, local());
    expect(few.state().undoEntries).toBe(2);
    const none = createInkHistory({ sheetId: "note", maxEntries: 0 });
    expect(none.record(changes[0]!, local())).toMatchObject({ reason: "entry-limit" });
    // Just enough for one change. A second one in the same gesture makes the joined entry too
    // large, and the part already recorded goes with it.
    const maxBytes = estimateRetainedBytes(changes.slice(0, 1));
    const small = createInkHistory({ sheetId: "note", maxBytes });
    expect(small.record(changes[0]!, local("g")).recorded).toBe(true);
    expect(small.record(changes[1]!, local("g"))).toMatchObject({ reason: "byte-limit" });
    expect(small.state()).toMatchObject({ undoEntries: 0, reservedBytes: 0 });
    expect(small.record(changes[2]!, local("g"))).toMatchObject({ reason: "gesture-omitted" });
    // Another gesture lifts the omission and fits again, as the history is empty by then.
    expect(small.record(changes[2]!, local("h")).recorded).toBe(true);
  });
});
