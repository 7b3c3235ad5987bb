// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { openMarkedEditor } from "../../../ui/editor/kit/test-editor";
import type { NoteScene } from "../contracts";
import { createNoteViews } from "./note-views";

it("shows by command what can be done with the block at the caret", () => {
  const view = openMarkedEditor("# Plan\nWo|rds");
  const nothing = () => {};
  const scene = {
    noteId: "plan",
    ctx: {},
    data: { getFile: () => null, onFileChange: () => nothing, getViewState: async () => ({}) },
    pane: {
      getMainEl: () => document.createElement("div"),
      getEditor: () => ({ getView: () => view }),
      canPresentOutline: () => true,
      onReadOnlyChange: () => nothing,
    },
  } as unknown as NoteScene;
  const views = createNoteViews(scene);
  // With noteView and cycleNoteView absent, receive falls through to the block actions. These need
  // the text to be showing and getView() to give an editor. The controller starts in "text", so
  // the menu can be opened at once, without waiting for a stored view.
  views.receive?.({ outlineActions: true });
  expect(document.querySelector('[role="menu"]')?.getAttribute("aria-label")).toBe("Paragraph under Plan");
  views.dispose();
});
