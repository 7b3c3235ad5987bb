// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { parseClashBlocks, writeClashMarker } from "../../../records/editor/clash-blocks";
import { protectClashMarkers } from "./clash-markers";
import { clashBlocks, resolveClash } from "./clashes";

/**
 * An empty version leaves no line between its markers, which is how a removed text is written. The
 * last marker gets no line break, so tests can put something right behind it.
 */
const clash = (id: string, first: string, second: string, firstBy = "") =>
  [writeClashMarker("start", id, firstBy), first, writeClashMarker("other", id), second, writeClashMarker("end", id)]
    .filter((line) => line !== "")
    .join("\n");

// Each row holds the choice, the note it leaves, and the note it leaves when the first version is
// empty. Keeping an empty first version leaves only the line above the clash.
it.each([
  ["first", "before\nmine\ntwo\n", "before\n"],
  ["second", "before\ntheirs\n", "before\nalone\n"],
  ["both", "before\nmine\ntwo\ntheirs\n", "before\nalone\n"],
] as const)("keeps %s and nothing else of the clash", (choice, expected, withEmptyFirst) => {
  for (const [first, second, result] of [
    ["mine\ntwo", "theirs", expected],
    ["", "alone", withEmptyFirst],
  ] as const) {
    const doc = `before\n${clash("abc123", first, second)}`;
    const view = new EditorView({ state: EditorState.create({ doc, extensions: clashBlocks }) });
    expect(view.dom.textContent.includes("First version: removed")).toBe(first === "");
    expect(resolveClash(view, "abc123", choice)).toBe(true);
    expect(view.state.doc.toString()).toBe(result);
    // The first call took the clash out, so its id is no longer found.
    expect(resolveClash(view, "abc123", choice)).toBe(false);
    view.destroy();
  }
});

it("shows a clash that arrives while the note is open", () => {
  const view = new EditorView({ state: EditorState.create({ doc: "a\n", extensions: clashBlocks }) });
  // The insertion fills the empty line after "a". The name holds the sign that ends an HTML
  // comment, and it must still come back whole on the button.
  view.dispatch({ changes: { from: 2, insert: clash("abc123", "x", "y", "Ann -->") } });
  expect([...view.dom.querySelectorAll("button")].map((button) => button.textContent)).toEqual([
    "Keep Ann -->’s",
    "Keep second",
    "Keep both",
  ]);
  view.destroy();
});

it("keeps its markers apart from the versions, and lets them go with their text", () => {
  const doc = `a\n${clash("abc123", "x", "y")}\nb`;
  const view = new EditorView({ state: EditorState.create({ doc, extensions: [clashBlocks, protectClashMarkers] }) });
  // An empty `insert` is sent as a backspace and other text as typing, since the filters heed only
  // user events.
  const edit = (from: number, to: number, insert = "") => {
    view.dispatch({ changes: { from, to, insert }, userEvent: insert ? "input.type" : "delete.backward" });
    return view.state.doc.toString();
  };
  // Where the text "x" begins, just behind the line break of the start marker.
  const first = doc.indexOf("\nx") + 1;
  // The first two edits would join "x" to the marker above and to the one below. The third types
  // in front of the start marker.
  expect(edit(first - 1, first)).toBe(doc);
  expect(edit(first + 1, first + 2)).toBe(doc);
  expect(edit(2, 2, "t")).toBe(doc);
  // Typing within a version is an ordinary edit and goes through.
  expect(edit(first, first, "t")).toBe(doc.replace("\nx", "\ntx"));
  // A deletion that takes the markers whole tears none of them, so all but the final "b" goes.
  expect(edit(0, view.state.doc.length - 1)).toBe("b");
  view.destroy();
});

// Either the note ends with the marker, or "below" follows it on the same line.
it.each([
  ["nothing", "", "a\ny\n"],
  ["a line", "below\nmore", "a\ny\nbelow\nmore"],
])("gives the last marker its line break back, where %s stands behind it", (_, behind, chosen) => {
  const text = clash("abc123", "x", "y");
  const open = () => {
    const extensions = [clashBlocks, protectClashMarkers];
    return new EditorView({ state: EditorState.create({ doc: `a\n${text}${behind}`, extensions }) });
  };
  // The 2 counts "a" and its line break, so this is the place right behind the last marker.
  const end = 2 + text.length;
  const [view, other, third] = [open(), open(), open()];
  // Going there is enough to bring the line break back, and the caret ends up behind it.
  view.dispatch({ selection: { anchor: end }, userEvent: "select" });
  expect(view.state.doc.toString()).toBe(`a\n${text}\n${behind}`);
  expect(view.state.selection.main.head).toBe(end + 1);
  // The line break goes in ahead of the typed "t", so the caret stands two further on.
  other.dispatch({ changes: { from: end, insert: "t" }, selection: { anchor: end + 1 }, userEvent: "input.type" });
  expect(other.state.doc.toString()).toBe(`a\n${text}\nt${behind}`);
  expect(other.state.selection.main.head).toBe(end + 2);
  // Resolving needs no mended marker: the text behind it stays, on a line of its own.
  resolveClash(third, "abc123", "second");
  expect(third.state.doc.toString()).toBe(chosen);
  for (const each of [view, other, third]) each.destroy();
});

it("takes markers that belong to no block for ordinary lines", () => {
  const [start, , other, , end] = clash("abc123", "x", "y").split("\n") as [string, string, string, string, string];
  // An end marker with another id closes nothing.
  expect(parseClashBlocks([start, other, writeClashMarker("end", "zzz999")])).toEqual([]);
  expect(parseClashBlocks([end, start, start, "x", other, end])).toMatchObject([{ startLine: 2, endLine: 5 }]);
  const pasted = [writeClashMarker("other", "zzz999"), writeClashMarker("end", "zzz999")];
  expect(parseClashBlocks([start, end, ...pasted, other, other, ...pasted, end])).toMatchObject([
    { startLine: 0, otherLine: 4, endLine: 8 },
  ]);
});
