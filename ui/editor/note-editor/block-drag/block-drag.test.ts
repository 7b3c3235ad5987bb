// @vitest-environment happy-dom
import { codeFolding, foldEffect } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { describe, expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import { type BlockMoveIntent, planBlockMove } from "../../kit/commands/block-move";
import { listFoldedRanges } from "../../kit/hidden-ranges";
import { editorNotePart, editorSourceNoteId, editorVault } from "../../kit/state-values";
import { openMarkedEditor } from "../../kit/test-editor";
import { CanvasDrop } from "./canvas-drop";
import { insertMarkdownDrop, readMarkdownDragText } from "./markdown-drop";
import { type DraggedBlock, type DropPlan, moveToOtherNote, moveWithinNote, takeBlock } from "./move-blocks";

/**
 * Finds the block by the first occurrence of its words, so they must not stand earlier in the
 * note.
 */
const take = (view: EditorView, text: string): DraggedBlock => {
  const from = view.state.doc.toString().indexOf(text);
  return takeBlock(view, { from, to: from + text.length });
};

/**
 * Plans the drop against both states as they are now and keeps the target's document with the
 * plan, so a test can change the target afterwards and see what becomes of an outdated plan. The
 * target is the first occurrence of the given words, which have to stand at the start of a line.
 */
const plan = (dragged: DraggedBlock, view: EditorView, line: string, intent: BlockMoveIntent): DropPlan => ({
  view,
  doc: view.state.doc,
  plan: planBlockMove({
    sourceState: dragged.view.state,
    targetState: view.state,
    sourceRange: dragged.range,
    targetLineFrom: view.state.doc.toString().indexOf(line),
    intent,
    sameDocument: view === dragged.view,
  }),
});

const textOf = (view: EditorView) => view.state.doc.toString();

describe("a dragged block", () => {
  it("moves within its note, with what was folded in it", () => {
    const view = openMarkedEditor("- one\n  - deep\n- two\n", codeFolding());
    // From the end of "- one" at 5 to the end of "  - deep" at 14, so the nested item is hidden
    // when the block is taken.
    view.dispatch({ effects: foldEffect.of({ from: 5, to: 14 }) });
    const dragged = take(view, "- one\n  - deep");
    expect(moveWithinNote(dragged, plan(dragged, view, "- two", "after"))).toBe(true);
    expect(textOf(view)).toBe("- two\n- one\n  - deep\n");
    // The move replaces text, which alone would lose the fold; that one is left shows it was
    // carried over.
    expect(listFoldedRanges(view.state)).toHaveLength(1);
  });

  it("moves into another note", async () => {
    const source = openMarkedEditor("One\nTwo\nThree");
    const target = openMarkedEditor("- a\n- b");
    const dragged = take(source, "Two");
    expect(await moveToOtherNote(dragged, plan(dragged, target, "- b", "before"))).toBe(true);
    // The source loses the line together with its break, while the paragraph gets blank lines
    // around it so that it doesn't become part of the item above.
    expect([textOf(source), textOf(target)]).toEqual(["One\nThree", "- a\n\nTwo\n\n- b"]);
  });

  it("brings its footnote along, which stands at the other note's end", async () => {
    const source = openMarkedEditor("- One[^1]\n- Two\n\n[^1]: Mine");
    const target = openMarkedEditor("- a[^1]\n- b\n\n[^1]: Theirs\n");
    const dragged = take(source, "- One[^1]");
    expect(await moveToOtherNote(dragged, plan(dragged, target, "- b", "before"))).toBe(true);
    // The name 1 is taken in the other note, so the reference and its definition both become 1-2.
    // The definition goes to the end and not to the place of the drop.
    expect(textOf(target)).toBe("- a[^1]\n- One[^1-2]\n- b\n\n[^1]: Theirs\n\n[^1-2]: Mine\n");
  });

  it("leads to the same files from a note in another folder", async () => {
    const { data } = await openTestVault({
      "home/Plan.md": noteText("n", "Plan"),
      "home/map.png": "",
      "home/Other.md": noteText("o", "Other"),
      "trips/Rome.md": noteText("r", "Rome"),
    });
    // Three kinds of link, each depending on where the note is: an image and a file path relative
    // to its folder, and a heading within the note itself.
    const block = "![](map.png) and [more](Other.md) of [[#Goals]]";
    const source = openMarkedEditor(`${block}\n\n# Goals`, editorSourceNoteId.of("n"));
    const target = openMarkedEditor("a", editorSourceNoteId.of("r"), editorVault.of(data));
    const dragged = take(source, block);
    await moveToOtherNote(dragged, plan(dragged, target, "a", "after"));
    // Both paths now lead out of "trips" and into "home", and the heading link gets the name of
    // the note it came from, as it would otherwise point into the new one.
    expect(textOf(target)).toBe("a\n\n![](../home/map.png) and [more](../home/Other.md) of [[Plan#Goals]]");
  });

  it("stays in a private note unless the person lets others read it", async () => {
    const { data } = await openTestVault({
      "Diary.md": noteText("d", "Diary", "", "private: true\n"),
      "Plan.md": noteText("p", "Plan"),
    });
    // The first button of the dialog declines and the second agrees. Each round has fresh editors,
    // since an agreed move changes both texts.
    for (const [button, moved] of [
      [0, false],
      [1, true],
    ] as const) {
      const source = openMarkedEditor("One\nTwo", editorSourceNoteId.of("d"));
      const target = openMarkedEditor("a", editorSourceNoteId.of("p"), editorVault.of(data));
      const dragged = take(source, "Two");
      const moving = moveToOtherNote(dragged, plan(dragged, target, "a", "after"));
      // The move is still pending here, waiting for an answer, so it must not be awaited before a
      // button is clicked.
      const dialog = await vi.waitUntil(() => document.querySelector('[role="dialog"]'));
      expect(dialog.textContent).toContain("the assistant and plug-ins can read these words");
      dialog.querySelectorAll<HTMLElement>(".auth-modal-footer button")[button]!.click();
      expect([await moving, textOf(target).includes("Two")]).toEqual([moved, moved]);
    }
  });

  it("stays in its note too when that note refuses to lose it", async () => {
    // An empty list from a transaction filter cancels the edit. Just the removal from the source
    // is caught, as the target has no such filter.
    const refuses = EditorState.transactionFilter.of((edit) => (edit.isUserEvent("move.drag") ? [] : edit));
    const source = openMarkedEditor("One\nTwo", refuses);
    const target = openMarkedEditor("a");
    const dragged = take(source, "Two");
    // Still true, because the words did arrive; the outcome is a copy in both notes and a message,
    // not a loss.
    expect(await moveToOtherNote(dragged, plan(dragged, target, "a", "after"))).toBe(true);
    expect([textOf(source), textOf(target)]).toEqual(["One\nTwo", "a\n\nTwo"]);
    expect(document.body.textContent).toContain("the original could not be removed");
  });

  // The third column is what happens to the target between the start of the move and its end.
  it.each([
    ["has changed", "new a", (view: EditorView) => view.dispatch({ changes: { from: 0, insert: "new " } })],
    ["was closed", "a", (view: EditorView) => view.destroy()],
  ])("moves nothing once the other note %s", async (_, expected, happen) => {
    const source = openMarkedEditor("One\nTwo");
    const target = openMarkedEditor("a");
    const dragged = take(source, "Two");
    const moving = moveToOtherNote(dragged, plan(dragged, target, "a", "after"));
    // Comes before the await on purpose: the plan was made for the earlier target, and the move
    // has to notice that when it goes on.
    happen(target);
    expect(await moving).toBe(false);
    expect([textOf(source), textOf(target)]).toEqual(["One\nTwo", expected]);
  });
});

// Blank lines are added between blocks but not at the edges of the note: "New" before a lone "a"
// gives "New", a blank line and "a".
it.each([
  ["before", "a\n\nb", "b", "a\n\nNew\n\nb"],
  ["after", "a\n\nb", "b", "a\n\nb\n\nNew"],
  ["before", "a", "a", "New\n\na"],
] as const)("puts Markdown from elsewhere %s a block of %j", (intent, text, line, expected) => {
  const view = openMarkedEditor(text);
  // This editor serves just to make a plan; the drop itself happens in the other one.
  const source = openMarkedEditor("New");
  const drop = plan(take(source, "New"), view, line, intent);
  expect(insertMarkdownDrop(drop)).toBe(true);
  expect(textOf(view)).toBe(expected);
  // The same plan works once, because the first insertion has changed the document it was made
  // for.
  expect(insertMarkdownDrop(drop)).toBe(false);
});

// Markdown is taken whatever the drag allows. Plain text is taken when the drag may only copy;
// where a move is possible too, the result is empty.
it.each([
  ["the application's own", { "text/markdown": "*a*", "text/plain": "a" }, "all", "*a*"],
  ["text that is only copied", { "text/plain": "a" }, "copy", "a"],
  ["text that may be moved", { "text/plain": "a" }, "copyMove", ""],
])("reads Markdown of a drag: %s", (_, data: Record<string, string>, effectAllowed, expected) => {
  // Offers just the types, the allowed effect and getData, so reading anything else from the drag
  // would yield undefined here.
  const dataTransfer = { types: Object.keys(data), effectAllowed, getData: (type: string) => data[type] ?? "" };
  expect(readMarkdownDragText({ dataTransfer: dataTransfer as unknown as DataTransfer })).toBe(expected);
});

// A list item is such a block, so move reports false.
it("tells a canvas nothing of blocks that have no cards", () => {
  const dragged = take(openMarkedEditor("- item"), "- item");
  expect(new CanvasDrop(dragged).move({ x: 0, y: 0 })).toBe(false);
});

it("tells a canvas where a block of a column stands in the whole note", () => {
  const note = "Intro\n\nLeft\n\nRight";
  const part = { text: () => note, undo: null, from: () => note.indexOf("Left") };
  const column = openMarkedEditor("Left\n\nRight|", [editorSourceNoteId.of("a"), editorNotePart.of(part)]);
  const surface = document.body.appendChild(document.createElement("div"));
  surface.className = "canvas-flow";
  // Without a real layout no element is found at a point, so the surface is handed out for any
  // position.
  const found = vi.spyOn(document, "elementFromPoint").mockReturnValue(surface);
  const heard = vi.fn();
  surface.addEventListener("quimbel:canvas-block-drop", (event) => heard((event as CustomEvent).detail));
  const canvas = new CanvasDrop(take(column, "Right"));
  // Follows the order of a real drag, in which the pointer moves over the canvas before it lets
  // go.
  canvas.move({ x: 0, y: 0 });
  canvas.drop({ x: 0, y: 0 });
  const [{ sourceRange, block }] = heard.mock.calls[0]!;
  // Cutting the whole note at the reported range shows that it isn't an offset within the column.
  expect([note.slice(sourceRange.from, sourceRange.to), block.lineStart]).toEqual(["Right", 4]);
  // The replaced method and the surface live on the shared document and would otherwise reach into
  // later tests.
  found.mockRestore();
  surface.remove();
});
