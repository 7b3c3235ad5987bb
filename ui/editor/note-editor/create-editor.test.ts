// @vitest-environment happy-dom
import { undo } from "@codemirror/commands";
import { foldEffect, foldedRanges } from "@codemirror/language";
import { EditorView, runScopeHandlers } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { Doc } from "yjs";
import { CALENDAR_MANAGED_END_MARKER, CALENDAR_MANAGED_START_MARKER } from "../../../shared/calendar/constants";
import { caretPosition } from "../kit/caret";
import type { PropertyPort } from "../kit/contracts/property-port";
import { STRUCTURE_LEVEL_OFF } from "../kit/contracts/view-modes";
import { propertySchemaRevision, structureLevelReader } from "../kit/state-values";
import { headingFoldRange } from "../kit/structure/heading-fold-range";
import { readAhead } from "../kit/structure/read-ahead";
import { setStructureLevel } from "../kit/view-effects";
import type { CreateEditorOptions, NoteEditorView } from "./contracts";
import { createEditor } from "./create-editor";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

/**
 * The editor opened last, which the helpers below act on. A test that opens several destroys the
 * earlier ones itself.
 */
let editor: NoteEditorView;

/**
 * The options come last, so a test can replace the element or the missing vault.
 */
function open(options: Partial<CreateEditorOptions>): NoteEditorView {
  const el = document.createElement("div");
  document.body.append(el);
  editor = createEditor({ el, vault: null, ...options });
  return editor;
}

/**
 * Sends one transaction for each letter, as keys do, and moves the caret behind it. Positions grow
 * by one, so the text must consist of characters of a single 16-bit unit. Without `from` it goes
 * on at the caret, wherever the editor has put that.
 */
function type(text: string, from = editor.getSelectionPositions().head): void {
  const view = editor.getView();
  for (const [index, letter] of Array.from(text).entries()) {
    const at = from + index;
    view.dispatch({ changes: { from: at, insert: letter }, selection: { anchor: at + 1 }, userEvent: "input.type" });
  }
}

/**
 * Gives the numbers, from 1, of the lines in which folds begin. A heading's fold starts in the
 * heading's own line, so this is the line of the heading.
 */
function foldedLines(): number[] {
  const { state } = editor.getView();
  const lines: number[] = [];
  foldedRanges(state).between(0, state.doc.length, (from) => void lines.push(state.doc.lineAt(from).number));
  return lines;
}

// Some tests have destroyed their editor already, so a second destroy must do no harm.
afterEach(() => {
  editor.destroy();
  document.body.replaceChildren();
});

it("tells about each change but those that came from the note's own file", () => {
  // Answers from within the callback, so the second change begins while the first is still being
  // told. "answer" itself sets nothing, which ends the round.
  const onChange = vi.fn((text: string) => {
    if (text === "typed") editor.setContent("answer");
  });
  open({ content: "", onChange });
  editor.setContent("from disk", { suppressOnChange: true });
  expect(onChange).not.toHaveBeenCalled();
  editor.setContent("typed");
  expect(onChange.mock.calls).toEqual([["typed"], ["answer"]]);
  // The text is the same as before, so no line differs and nobody is told.
  editor.setContent("answer", { minimalChange: true });
  expect(onChange).toHaveBeenCalledTimes(2);
});

it("keeps headings folded when their text moves, and tells twins apart", () => {
  open({ content: "# A\none\n# A\ntwo" });
  const { state } = editor.getView();
  editor.getView().dispatch({ effects: foldEffect.of(headingFoldRange(state, state.doc.line(3).from)!) });
  editor.setContent("intro\n\n# A\none\n# A\ntwo\nthree", { preserveHeadingFolds: true });
  // Two lines came above, so the folded heading moves from 3 to 5. A 3 here would mean that the
  // fold had jumped to the twin.
  expect(foldedLines()).toEqual([5]);
});

it("shows a long text that was read ahead as one that it reads itself, and what came to the text since", async () => {
  const blocks = [
    "# A",
    "[[b#c]] and [d](e)",
    "|a|b|\n|-|-|\n|1|2|",
    "```js\n|-|\n```",
    "https://youtu.be/abcdef12345",
  ];
  const data = `![](data:image/png;base64,${"x".repeat(6000)})`;
  // Repeats the five kinds of blocks in turn, 15,000 more of them, with blank lines between so
  // that each stays a block of its own.
  const body = [...blocks, data, ...Array.from({ length: 15_000 }, (_, at) => blocks[at % 5]!)].join("\n\n");
  const ytext = new Doc().getText();
  ytext.insert(0, body);
  // Compares what is drawn as well as the text, since a reading ahead that went wrong would show
  // only in the elements.
  const look = () => [editor.getContent(), editor.getView().contentDOM.innerHTML];
  const ahead = await readAhead(body);
  expect(ahead?.text).toBe(body);

  // From the second time on, the size of a picture is known.
  open({ ytext }).destroy();
  open({ ytext });
  const expected = look();
  editor.destroy();
  open({ ytext, textAhead: ahead });
  expect(look()).toEqual(expected);
  editor.destroy();
  // What was read ahead no longer fits the text, so the editor must go by the text itself.
  ytext.insert(0, "New ");
  open({ ytext, textAhead: ahead });
  expect(editor.getContent()).toBe(`New ${body}`);
});

it("changes no text while it is read-only, whoever asks, but shows what arrives", () => {
  const text = new Doc().getText();
  text.insert(0, "Hello");
  open({ ytext: text, initialReadOnly: true });
  const view = editor.getView();
  view.dispatch({ changes: { from: 0, insert: "x" }, userEvent: "input.type" });
  // Without a user event, as a program would change it. This is refused just like typing.
  view.dispatch({ changes: { from: 0, to: 5 } });
  expect(editor.insertAtCursor("x")).toBe(false);
  expect(text.toString()).toBe("Hello");
  // Comes through the shared text and not through the editor, so being read-only doesn't hold it
  // back.
  text.insert(5, " world");
  expect(editor.getContent()).toBe("Hello world");
  editor.setReadOnly(false);
  type("!", 11);
  expect(text.toString()).toBe("Hello world!");
});

it("follows the note's reading mode", () => {
  const listeners = new Set<() => void>();
  let isReading = true;
  const readingMode = {
    get: () => isReading,
    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  open({ content: "a", followReadingMode: true, readingMode });
  expect(editor.getView().state.readOnly).toBe(true);
  isReading = false;
  // The flag only tells that something changed; the editor has to ask `get` again.
  for (const listener of listeners) listener();
  expect(editor.getView().state.readOnly).toBe(false);
  editor.destroy();
  expect(listeners.size).toBe(0);
});

it("undoes a command alone, not the words typed right before it", () => {
  const text = new Doc().getText();
  open({ ytext: text });
  type("word");
  const view = editor.getView();
  // Puts two characters before "word", so its end moves from 4 to 6, where the typing goes on.
  view.dispatch({ changes: { from: 0, insert: "# " }, userEvent: "input.format" });
  type(" more", 6);
  const undoKey = new KeyboardEvent("keydown", { key: "z", code: "KeyZ", ctrlKey: true });
  // Each press takes back one step: first " more", then the heading sign, then "word". Steps that
  // had run together would give fewer different texts.
  const steps = [0, 1, 2].map(() => {
    // Hands the key straight to the editor's key bindings, which needs no focus.
    runScopeHandlers(view, undoKey, "editor");
    return text.toString();
  });
  expect(steps).toEqual(["# word", "word", ""]);
});

it("undoes words to the last letter that were deleted, brought back and changed since", () => {
  const text = new Doc().getText();
  open({ content: "", ytext: text });
  const view = editor.getView();
  const cut = (from: number, to: number) => view.dispatch({ changes: { from, to }, userEvent: "delete.cut" });
  const pressUndo = () => {
    const key = new KeyboardEvent("keydown", { key: "z", code: "KeyZ", ctrlKey: true });
    runScopeHandlers(view, key, "editor");
    return text.toString();
  };
  view.dispatch({ changes: { from: 0, insert: "one two three" }, userEvent: "input.paste" });
  cut(0, 13);
  expect(pressUndo()).toBe("one two three");
  // Takes " two" out of letters that an undo has just brought back.
  cut(3, 7);
  expect(pressUndo()).toBe("one two three");
  // The paste is the only step left. Undoing it must also remove the letters that came back since,
  // or some would remain.
  expect(pressUndo()).toBe("");
});

it("undoes a long text that was typed without a pause a few words at a time", () => {
  const text = new Doc().getText();
  open({ ytext: text });
  type("the quick brown fox jumps over the lazy dog and runs away from all the others");
  const undoKey = new KeyboardEvent("keydown", { key: "z", code: "KeyZ", ctrlKey: true });
  runScopeHandlers(editor.getView(), undoKey, "editor");
  // One press takes away the last 33 of 77 letters. The step begins behind a space, so no word is
  // torn apart.
  expect(text.toString()).toBe("the quick brown fox jumps over the lazy dog ");
});

it("undoes and redoes what was typed before the note was left", () => {
  const text = new Doc().getText();
  // Looks up `editor` at each press, so it reaches the one that is open by then.
  const press = (key: string) => {
    const event = new KeyboardEvent("keydown", { key, code: `Key${key.toUpperCase()}`, ctrlKey: true });
    runScopeHandlers(editor.getView(), event, "editor");
    return text.toString();
  };
  open({ ytext: text });
  type("word");
  // The editors share nothing but the text, so the history has to outlive each of them. The second
  // round starts from the "word" that the first one has redone.
  for (let round = 0; round < 2; round += 1) {
    editor.destroy();
    open({ ytext: text });
    editor.setSelectionPositions({ anchor: 0, head: 0 });
    type("New ");
    // Takes back "New " from this editor, then "word" from an earlier one. The third press finds
    // nothing more.
    expect([press("z"), press("z"), press("z")]).toEqual(["word", "", ""]);
    editor.destroy();
    open({ ytext: text });
    expect(press("y")).toBe("word");
  }
});

it("pastes lines of another system as the note's own, with the block ids that other programs write", () => {
  const text = new Doc().getText();
  open({ ytext: text });
  const paste = new Event("paste", { bubbles: true, cancelable: true });
  // Only plain text is on offer; each other type, such as HTML, comes back empty.
  const getData = (type: string) => (type === "text/plain" ? "one ^block-one\r\ntwo" : "");
  // The plain event carries no clipboard, so one is attached to it.
  editor.getView().contentDOM.dispatchEvent(Object.assign(paste, { clipboardData: { getData, files: [], items: [] } }));
  expect(text.toString()).toBe("one <!--^=block-one-->\ntwo");
});

it("keeps carriage returns of a shared text where they are", () => {
  const text = new Doc().getText();
  text.insert(0, "a\r\nb\r\nc");
  open({ ytext: text });
  expect(editor.getContent()).toBe("a\r\nb\r\nc");
  // Position 6 lies before "c" only if each carriage return counts as a character. With breaks of
  // one character the text would end at 5, and positions would no longer match those of the shared
  // text.
  type("x", 6);
  expect(text.toString()).toBe("a\r\nb\r\nxc");
});

it("tells fields in the text when a property's definition changes, until it is closed", async () => {
  const listeners = new Set<() => void>();
  const propertyPort = {
    authority: () => "writable",
    // Stays at 4 even after the change is told, so the 5 expected below must come from the
    // editor's own counting.
    schemaRevision: () => 4,
    subscribeSchema: (listener: () => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } as unknown as PropertyPort;
  open({ content: "a", propertyPort });
  for (const listener of listeners) listener();
  // Gives work that the listener has queued as a microtask its turn before the state is read.
  await Promise.resolve();
  expect(editor.getView().state.facet(propertySchemaRevision)).toBe(5);
  editor.destroy();
  expect(listeners.size).toBe(0);
});

it("refuses positions that are none", () => {
  open({ content: "abc\ndef" });
  expect(editor.setSelectionPositions({ anchor: Number.NaN, head: 0 })).toBe(false);
  // The text has 7 characters, so 99 is drawn back to 7, while a position that is no number is
  // refused altogether.
  expect(editor.setSelectionPositions({ anchor: 2, head: 99 })).toBe(true);
  expect(editor.getSelectionPositions()).toEqual({ anchor: 2, head: 7 });
  expect(editor.scrollToLine(Number.POSITIVE_INFINITY)).toBe(false);
  expect(editor.insertAtCursor("")).toBe(false);
  // None of the calls above may leave a step to undo.
  expect(undo(editor.getView())).toBe(false);
});

it("gives back folds and the structure level when the last filter is gone", () => {
  open({ content: "# A\none #x\n## B\ntwo\n# C\nthree #y" });
  const view = editor.getView();
  view.dispatch({
    effects: [setStructureLevel.of(1), foldEffect.of(headingFoldRange(view.state, view.state.doc.line(5).from)!)],
  });
  expect(editor.setContentFilter({ kind: "tag", tag: "x" })).toMatchObject({ active: true, matchCount: 1 });
  expect(view.state.facet(structureLevelReader)(view.state)).toBe(STRUCTURE_LEVEL_OFF);
  expect(foldedLines()).toEqual([]);
  // Goes from one filter to the next without clearing. The state to give back is the one before
  // the first filter, not the unfolded one that the first filter made.
  editor.setContentFilter({ kind: "tag", tag: "y" });
  expect(editor.clearContentFilter().active).toBe(false);
  expect(view.state.facet(structureLevelReader)(view.state)).toBe(1);
  expect(foldedLines()).toEqual([5]);
});

it.each([false, true])(
  "marks what was found where a link leads, and shows the link again after that",
  (initialReadOnly) => {
    open({ content: "go [there](https://x.org/find) now", initialReadOnly });
    vi.spyOn(editor.getView(), "focus").mockReturnValue();
    const { contentDOM } = editor.getView();
    editor.setFindQuery("find");
    // "find" occurs only in the link's address, which is hidden while the link is drawn. Without
    // showing the source there would be nothing to mark.
    editor.revealBodyFindRange(editor.findBodyMatches("find")[0]!);
    expect(contentDOM.querySelector(".cm-find-in-file-match--active")?.textContent).toBe("find");
    editor.clearFindQuery();
    expect(contentDOM.textContent).toBe("go there now");
  },
);

it("draws what its note got from others in a line once the word that is composed there is finished", async () => {
  const onChange = vi.fn();
  open({ content: "Hello my friend\nLast", onChange });
  const view = editor.getView();
  const take = (text: string) => editor.setContent(text, { suppressOnChange: true, minimalChange: true });
  // Pretends that an input method is at work, until the value is set to false below.
  const composing = vi.spyOn(view, "composing", "get").mockReturnValue(true);
  view.dispatch({ changes: { from: 15, insert: "に" }, selection: { anchor: 16 } });
  // Arrives in the very line that is being composed. Redrawing it now could break off the
  // composition.
  take("Well, hello my friendに\nLast");
  expect(view.state.doc.line(1).text).toBe("Hello my friendに");
  // The positions are those of the line as it is still drawn, without "Well, ". The editor must
  // carry them over to the note's text, which is 6 characters ahead.
  view.dispatch({ changes: { from: 15, to: 16, insert: "日本" }, selection: { anchor: 17 } });
  expect(onChange).toHaveBeenLastCalledWith("Well, hello my friend日本\nLast");
  // Until the composition ends, the content and the view's document differ, so callers must ask
  // the editor and not the view for the text.
  expect(editor.getContent()).toBe("Well, hello my friend日本\nLast");
  composing.mockReturnValue(false);
  view.contentDOM.dispatchEvent(new Event("compositionend"));
  // Waits, as the view may catch up some time after the event.
  await expect.poll(() => view.state.doc.toString()).toBe("Well, hello my friend日本\nLast");
  // The caret stood at 17 and moves by the 6 characters of "Well, " to 23, behind the composed
  // word.
  expect(view.state.selection.main.head).toBe("Well, hello my friend日本".length);
});

it("finds and marks letters however a computer has put them together", () => {
  // Holds "ü" as a letter with a separate mark and a Korean syllable in three parts.
  const content = "Mu\u0308ller u\u0308bt. \u1112\u1161\u11ab. MÜLLER";
  open({ content });
  const found = (query: string) => {
    editor.setFindQuery(query);
    const marked = [...editor.getView().contentDOM.querySelectorAll(".cm-find-in-file-match")];
    // The ranges must fit the text as it is stored, not a copy with joined letters, whose offsets
    // would be smaller. Only the comparison below joins them.
    const texts = editor.findBodyMatches(query).map(({ from, to }) => content.slice(from, to));
    expect(marked.map(({ textContent }) => textContent)).toEqual(texts);
    return texts.map((text) => text.normalize("NFC"));
  };
  expect(found("müller")).toEqual(["Müller", "MÜLLER"]);
  expect(found("u\u0308bt")).toEqual(["übt"]);
  expect(found("한")).toEqual(["한"]);
  // Each "u" here carries a mark, and a plain one is another letter.
  expect(found("u")).toEqual([]);
});

it("reveals what was found inside a fold", () => {
  open({ content: "# A\nfind me" });
  // This document reports each selection at once, in the middle of the editor's update.
  vi.spyOn(editor.getView(), "focus").mockReturnValue();
  editor.getView().dispatch({ effects: foldEffect.of(headingFoldRange(editor.getView().state, 0)!) });
  const [match] = editor.findBodyMatches("FIND");
  editor.revealBodyFindRange(match!);
  // The match lies in the folded line, so revealing it has to open the fold.
  expect(foldedLines()).toEqual([]);
  expect(editor.getSelectedTextForFind()).toBe("find");
  editor.clearFindSelection();
  // The selection from 4 to 8 shrinks to its beginning.
  expect(editor.getSelectionPositions()).toEqual({ anchor: 4, head: 4 });
});

// A bar shows where a typed letter should land: the first right after opening, the second after
// going to the second line. Two bars together mean that the first line has no text to write in, so
// the caret starts in the second.
it.each([
  ["a task and an item", "- [ ] |one\n- |two"],
  ["headings", "# |one\n## |two"],
  ["a quote and a number", "> |one\n1. |two"],
  ["a callout with a title", "> [!note] |one\n> |two"],
  ["a callout without one", "> [!note]\n> ||two"],
  ["code", "```sh\n||# two\n```"],
  ["a text below a rule", "---\n## ||two"],
  ["a text below a picture", "![[sea.png]]\n||two"],
])("begins to write in the text of %s, not beside its signs", (_, wanted) => {
  open({ content: wanted.replaceAll("|", "") });
  const view = editor.getView();
  // Runs by hand what the editor does when it gets the focus, and leaves out handlers that give no
  // effect.
  view.dispatch({ effects: view.state.facet(EditorView.focusChangeEffect).flatMap((f) => f(view.state, true) ?? []) });
  expect(caretPosition(view.state), "A note that was only opened is drawn to be read").toBe(-1);
  type("|");
  // Lines count from 0 here, so this is the second line.
  editor.scrollToLine(1);
  type("|");
  expect(editor.getContent()).toBe(wanted);
});

// The methods are taken off the editor, so they must work without `this`.
it("makes room above the text once, however often the title is confirmed", () => {
  const { insertBlankLineAtStart, getContent } = open({ content: "text" });
  insertBlankLineAtStart();
  insertBlankLineAtStart();
  expect(getContent()).toBe("\ntext");
});

it("keeps an emoji whole of which only a half changes, as when an input method offers another", () => {
  const ytext = new Doc().getText();
  ytext.insert(0, "a😀b");
  open({ ytext });
  const view = editor.getView();
  // The two emoji differ only in their second half, at 2 to 3. The shared text must still end up
  // with a whole emoji, and so must the undo.
  view.dispatch({ changes: { from: 2, to: 3, insert: "😃"[1]! }, userEvent: "input.type.compose" });
  expect([editor.getContent(), ytext.toString()]).toEqual(["a😃b", "a😃b"]);
  runScopeHandlers(view, new KeyboardEvent("keydown", { key: "z", ctrlKey: true }), "editor");
  expect([editor.getContent(), ytext.toString()]).toEqual(["a😀b", "a😀b"]);
});

it("goes on in the line where the caret stands when others add lines above it", () => {
  const ytext = new Doc().getText();
  ytext.insert(0, "a\n");
  open({ ytext });
  editor.getView().dispatch({ selection: { anchor: 2 } });
  // Inserts exactly where the caret stands, so it could stay before the new line or move behind
  // it. Staying would give "a\ncb\n".
  ytext.insert(2, "b\n");
  type("c");
  expect(ytext.toString()).toBe("a\nb\nc");
});

it("leaves the lines of a calendar as they are, and puts words typed at their edges above and below", () => {
  const block = `${CALENDAR_MANAGED_START_MARKER}\nTime: x\n\nDescription:\nNone\n${CALENDAR_MANAGED_END_MARKER}`;
  open({ content: `${block}\n\n## Notes\n` });
  const view = editor.getView();
  // Finds the end of a text's first occurrence anew each time, as the edits move everything below
  // them.
  const at = (text: string) => view.state.doc.toString().indexOf(text) + text.length;
  type("no", at("Description:"));
  // Would delete both line breaks behind the block and pull "## Notes" up into the line of its end
  // marker.
  view.dispatch({ changes: { from: at(block), to: at(block) + 2 }, userEvent: "delete.forward" });
  expect(editor.getContent()).toBe(`${block}\n\n## Notes\n`);
  // At the block's edge the first letter gets a line of its own. The rest is typed from the caret,
  // which must have followed that letter over the added line break.
  type("B", at(block));
  type("elow");
  type("A", 0);
  type("bove");
  expect(editor.getContent()).toBe(`Above\n${block}\nBelow\n\n## Notes\n`);
  // Set by the program, not typed, so the block's own lines may change.
  editor.setContent(`Above\n${block.replace("None", "Tea")}\n`);
  expect(editor.getContent()).toContain("Tea");
  type("!", at("Tea"));
  expect(editor.getContent()).not.toContain("!\n");
  // Replacing the whole note takes the block with it, and typing is free again.
  view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: "Mine" }, userEvent: "input.paste" });
  type("!", 4);
  expect(editor.getContent()).toBe("Mine!");
});
