// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { beforeEach, expect, it, vi } from "vitest";
import { createEditor } from "../../editor/note-editor/create-editor";
import { createPaneFrame } from "../../editor/pane/pane-frame";
import { createStartupTracker } from "../../kit/startup/startup-tracker";
import { buildColumnsRegionText } from "../../note/structure/column-edits";
import type { PageId } from "../../records/workspace/core-pages";
import type { WorkspaceLayout } from "../../records/workspace/layout";
import { newLeaf, newSplit, newTabGroup } from "../../records/workspace/layout-tree";
import { type LastNote, leafOfLastNote, readLastNote, writeLastNote } from "./last-note";
import { LastNotePicture, readableSource } from "./last-note-picture";

/**
 * The page spans 1280 - 9 - 313 = 958 by 800 - 85 - 9 = 706 pixels, and its text begins 85 + 105 =
 * 190 pixels below the window's upper edge.
 */
const note: LastNote = {
  noteId: "n1",
  path: "Plan.md",
  heading: "Plan",
  insets: [85, 9, 9, 313],
  room: [1280, 800],
  headingTop: 16,
  textTop: 105,
  sides: "40px",
  measure: "none",
};

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

// The tests share one document and one store. An editor left over from an earlier test would be
// the first that a later query for `.last-note .cm-editor` finds.
beforeEach(() => {
  localStorage.clear();
  document.body.replaceChildren();
});

// A body comes back only where the id in the file's own properties is the remembered "n1"; the
// path alone proves nothing, since another file may lie there by now. Columns are refused although
// the id fits.
it.each([
  ["the note", "---\nid: n1\ntitle: Plan\n---\nWords.", "Words."],
  ["another note in its place", "---\nid: n2\ntitle: Plan\n---\nWords.", undefined],
  ["a file without an id", "Words.", undefined],
  ["a locked note", "---\nid: n1\ntitle: Plan\nlocked: 1\nlockedKey: k1\n---\nc2VhbGVk", undefined],
  ["columns", `---\nid: n1\ntitle: Plan\n---\n${buildColumnsRegionText()}`, undefined],
])("shows only the note itself, and nothing sealed: %s", (_, text, body) => {
  const source = readableSource(note, new TextEncoder().encode(text));
  expect(source?.body).toBe(body);
});

it("is shown only where the workspace opens with the beginning of that note, in the same place", () => {
  // A lone tab group is the root here, so the remembered room of 1280 by 800 is not compared with
  // the test window. Only the page, the note and the line decide.
  const leafFor = (pageId: PageId, params: Record<string, unknown>) => {
    const leaf = newLeaf(pageId, params, "");
    const layout: WorkspaceLayout = { root: newTabGroup([leaf]), activeLeafId: leaf.id, floats: [] };
    return leafOfLastNote(note, layout) === leaf.id;
  };
  expect(leafFor("notes", { noteId: "n1" })).toBe(true);
  expect(leafFor("notes", { noteId: "n2" })).toBe(false);
  // A line number opens the note further down, while the picture can only show its beginning.
  expect(leafFor("notes", { noteId: "n1", lineNumber: 40 })).toBe(false);
  expect(leafFor("tasks", { noteId: "n1" })).toBe(false);

  // Panes side by side share the window's width, so the remembered insets hold only while the room
  // is exactly the same. The first check takes the room from the test window itself; 100 pixels
  // more in width are enough for null.
  const [plan, other] = [newLeaf("notes", { noteId: "n1" }, ""), newLeaf("notes", { noteId: "n2" }, "")];
  const sideBySide = newSplit("horizontal", [newTabGroup([plan]), newTabGroup([other])]);
  const layout: WorkspaceLayout = { root: sideBySide, activeLeafId: plan.id, floats: [] };
  expect(leafOfLastNote({ ...note, room: [innerWidth, innerHeight] }, layout)).toBe(plan.id);
  expect(leafOfLastNote({ ...note, room: [innerWidth + 100, innerHeight] }, layout)).toBeNull();
});

it("does without a damaged record", () => {
  const ports = { store: localStorage, vaultKey: () => "v" };
  writeLastNote(ports, note);
  expect(readLastNote(ports)).toEqual(note);
  // Writing checks nothing, so the two insets do reach the store. Reading wants four and then
  // drops the whole record instead of filling in the rest.
  writeLastNote(ports, { ...note, insets: [1, 2] as never });
  expect(readLastNote(ports)).toBeNull();
});

/** What is typed ahead, and the note's own text by the time it opens. */
it.each([
  ["the same text", "Some words.\n\nThe end.", "Some words.\n\nThe end, typed."],
  ["changed elsewhere", "New. Some words.\n\nThe end.", "New. Some words.\n\nThe end, typed."],
  ["with other line ends", "Some words.\r\n\r\nThe end.", "Some words.\n\nThe end, typed."],
])("gives words and caret to the note's own editor: %s", async (_, content, expected) => {
  const startup = createStartupTracker();
  const { root: page, text } = createPaneFrame({ noteId: "n1" });
  // The Windows line ends matter: the editor counts each break as one character, so positions in
  // it differ from those in the file.
  const file = "---\nid: n1\ntitle: Plan\n---\nSome words.\r\n\r\nThe end.";
  const source = readableSource(note, new TextEncoder().encode(file))!;
  const kept = { keep: vi.fn(), takenOver: vi.fn(async () => {}), putIn: vi.fn(), forget: vi.fn() };
  const leaf = document.createElement("div");
  leaf.append(page);
  document.body.append(leaf);
  const shown = new LastNotePicture(note, source, { startup, findPage: () => leaf, kept });
  const ahead = EditorView.findFromDOM(document.querySelector<HTMLElement>(".last-note .cm-editor")!)!;
  // The place before the last full stop. The text has 21 characters, so `end` is 20, and the 7
  // inserted ones put the caret at 27.
  const end = ahead.state.doc.length - 1;
  ahead.dispatch({ changes: { from: end, insert: ", typed" }, selection: { anchor: end + 7 } });
  ahead.focus();

  // The pane's editor starts from `content`, the note's text by now, and knows nothing of the
  // typed words until the handover brings them.
  const own = createEditor({ el: text, vault: null, content });
  startup.finish();
  // The handover ends asynchronously; without waiting, the picture could still be there and the
  // words not yet in the other editor.
  await shown.whenHandedOver();
  expect(document.querySelector(".last-note")).toBeNull();
  expect(own.getContent()).toBe(expected);
  expect(kept.takenOver).toHaveBeenCalledOnce();
  // The caret stays before the full stop even where text was put in ahead of it: "New. " moves it
  // from 27 to 32.
  expect(own.getSelectionPositions().head).toBe(expected.length - 1);
  expect(own.getView().contentDOM).toBe(document.activeElement);
  own.destroy();
});

it("gives nothing to another note that was opened in the same place", async () => {
  const startup = createStartupTracker();
  // The pane holds "n2" while the picture shows "n1", so the typed words must go to their note
  // through `putIn` and not into the editor that stands here.
  const { root: page, text } = createPaneFrame({ noteId: "n2" });
  const leaf = document.createElement("div");
  leaf.append(page);
  document.body.append(leaf);
  const source = readableSource(note, new TextEncoder().encode("---\nid: n1\ntitle: Plan\n---\nWords."))!;
  const kept = { keep: vi.fn(), takenOver: vi.fn(), putIn: vi.fn(async () => {}), forget: vi.fn() };
  const shown = new LastNotePicture(note, source, { startup, findPage: () => leaf, kept });
  const ahead = EditorView.findFromDOM(document.querySelector<HTMLElement>(".last-note .cm-editor")!)!;
  ahead.dispatch({ changes: { from: 0, insert: "Typed. " } });
  const other = createEditor({ el: text, vault: null, content: "Other." });
  startup.finish();
  await shown.whenHandedOver();
  expect(other.getContent()).toBe("Other.");
  // The text before typing goes along with the typed one, so that both are known when the words
  // are put into the note.
  expect(kept.keep).toHaveBeenLastCalledWith("Words.", "Typed. Words.");
  expect(kept.putIn).toHaveBeenCalledOnce();
  other.destroy();
});

it("makes way at once for another page that was opened in the same place", async () => {
  // Timers are replaced before the picture is made, so that those it sets are under the test's
  // control too.
  vi.useFakeTimers();
  const startup = createStartupTracker();
  const leaf = document.createElement("div");
  leaf.dataset["page"] = "ink";
  const source = readableSource(note, new TextEncoder().encode("---\nid: n1\ntitle: Plan\n---\nWords."))!;
  const kept = { keep: vi.fn(), takenOver: vi.fn(), putIn: vi.fn(), forget: vi.fn(async () => {}) };
  new LastNotePicture(note, source, { startup, findPage: () => leaf, kept });
  startup.finish();
  // The async variant also lets promises settle between timers. The 100 milliseconds are the bound
  // for "at once".
  await vi.advanceTimersByTimeAsync(100);
  // Comes before the check, since a failing one would leave the replaced timers to later tests.
  vi.useRealTimers();
  expect(document.querySelector(".last-note")).toBeNull();
});
