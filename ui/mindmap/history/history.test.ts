/*
 * Runs the map's history against a body history over a Yjs text and a layout held in a plain
 * variable, both made anew for each test. The helpers stand for the two ways in: typing makes a
 * group in the note's history, which a test must then record by its id, while a move is written
 * and recorded by the map's history itself. The tests then change text or layout behind its back
 * to see which steps are kept, dropped or refused.
 */
import { beforeEach, describe, expect, it } from "vitest";
import * as Y from "yjs";
import { createNoteBodyHistory } from "../../note-session/body-history";
import type { LayoutFieldWrite, MindmapHistory } from "../contracts/history";
import type { MindmapViewState } from "../contracts/view-state";
import { withLayoutFields } from "../view-state/layout-fields";
import { createMindmapHistory } from "./mindmap-history";

describe("the history of a map", () => {
  let text: Y.Text;
  let body: ReturnType<typeof createNoteBodyHistory>;
  let layout: MindmapViewState;
  let history: MindmapHistory;

  beforeEach(() => {
    text = new Y.Doc().getText();
    text.insert(0, "# Plan");
    body = createNoteBodyHistory({
      ytext: text,
      subscribeAuthority: () => () => {},
      subscribePersistence: () => () => {},
    });
    layout = { overrides: {} };
    history = createMindmapHistory({
      bodyHistory: body,
      readLayout: () => layout,
      applyLayout(fields: readonly LayoutFieldWrite[]) {
        layout = withLayoutFields(layout, fields);
      },
    });
  });

  // Only the note's history hears of this typing. Unless the id returned goes to `recordBody`, the
  // map's history knows nothing of the group.
  function type(words: string): string {
    const id = body.beginGroup("Edit heading");
    text.doc!.transact(() => text.insert(text.length, words), body.origin);
    body.endGroup(id);
    return id;
  }

  function move(anchorKey: string, x: number): void {
    history.commitLayout({ id: `move-${anchorKey}`, anchorKey, after: { x, y: 0 } });
  }

  it("undoes text and layout in the order in which they were changed, and redoes them", () => {
    history.recordBody({ id: type(" for spring") });
    move("aims", 40);
    expect(layout.overrides).toEqual({ aims: { x: 40, y: 0 } });

    expect(history.undo()).toMatchObject({ status: "applied", type: "layout" });
    // The move had created `x` and `y`, so undoing it removes both fields; the empty object around
    // them stays.
    expect(layout.overrides).toEqual({ aims: {} });
    expect(history.undo()).toMatchObject({ status: "applied", label: "Edit heading" });
    expect(text.toString()).toBe("# Plan");

    history.redo();
    history.redo();
    expect(text.toString()).toBe("# Plan for spring");
    expect(layout.overrides).toEqual({ aims: { x: 40, y: 0 } });
  });

  it("drops what somebody else has overtaken, and goes on with the step before", () => {
    move("aims", 40);
    const first = type(" A");
    history.recordBody({ id: first });
    // This group now lies on top of the recorded one in the note's history, so the recorded step
    // can't be reached without undoing a stranger's typing.
    type(" B, by another command");
    expect(history.getAvailability().canUndo).toBe(false);
    expect(history.undo()).toMatchObject({ status: "invalidated", reason: "body-history-conflict" });
    expect(history.undo()).toMatchObject({ status: "applied", type: "layout" });
  });

  it("keeps a step whose typing isn't finished", () => {
    history.recordBody({ id: type(" A") });
    const open = body.beginGroup("Edit heading");
    expect(history.undo()).toMatchObject({ status: "failed", reason: "group-open" });
    body.endGroup(open);
    expect(history.undo()).toMatchObject({ status: "applied" });
  });

  it("never writes over a layout that others have changed", () => {
    move("aims", 40);
    // Nobody reports this change: undo has to notice by itself that `x` is 7 where the step left
    // 40.
    layout = { overrides: { aims: { x: 7, y: 0 } } };
    expect(history.undo()).toMatchObject({ status: "invalidated", reason: "layout-conflict" });
    expect(layout.overrides).toEqual({ aims: { x: 7, y: 0 } });

    move("aims", 1);
    move("ways", 2);
    // The path named lies above the fields of the move, which is overlap enough to drop
    // `move-aims`; `move-ways` stays.
    expect(history.notifyLayoutChange({ paths: ["overrides.aims"] })).toMatchObject({ commandIds: ["move-aims"] });
    expect(history.getAvailability()).toMatchObject({ pastCount: 1, undoCommandId: "move-ways" });
  });

  it("refuses to record a change that the host hasn't kept", () => {
    const command = { id: "a", before: { showBlocks: false }, after: { showBlocks: true } };
    // The layout has no `showBlocks: true` yet, so there is nothing true to record.
    expect(history.recordLayout(command)).toMatchObject({ status: "failed", reason: "postcondition-mismatch" });
    layout = { showBlocks: true };
    expect(history.recordLayout(command)).toMatchObject({ status: "committed" });
  });
});
