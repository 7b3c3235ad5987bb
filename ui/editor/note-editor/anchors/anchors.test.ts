/*
 * Runs edits through the editor's transaction filters and compares the text and caret they leave
 * with what a writer should get: anchors stay at the end of their blocks, no id occurs twice, and
 * the application can still remove one. The cases of the first table go through edit, which builds
 * a state, applies one transaction and prints the outcome as a string. Tests that need several
 * steps in a row or other extensions build states of their own. The last test compares two ways of
 * finding anchors on random texts.
 */
import { copyLineDown, copyLineUp } from "@codemirror/commands";
import { EditorState, type TransactionSpec } from "@codemirror/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { scanMarkdownBlocks } from "../../../note/structure/markdown-blocks";
import { structureIndexField } from "../../kit/structure/structure-index";
import { findAnchorRange, listBlockAnchors, typedAnchors } from "./anchor-entries";
import { anchorFollowsBlock } from "./anchor-follows-block";
import {
  keepAnchoredBlocksApart,
  keepAnchorsUnique,
  keepCaretBeforeAnchors,
  protectBlockAnchors,
} from "./anchor-protection";

/**
 * Seventeen characters long, which the offsets below build on; with the blank before it, 18.
 */
const anchor = "<!--^=abcdefgh-->";

/** Applies an edit to a text in which "|" stands for the caret, and shows the result the same way. */
function edit(text: string, change: (caret: number) => TransactionSpec): string {
  // Without a "|" this is -1. The selection then falls back to 0, but the change would still get
  // -1, so a text needs the mark wherever its change uses the argument.
  const caret = text.indexOf("|");
  // Same order as in blockLinks, because filters run from last to first: protectBlockAnchors has
  // its say before the other two look at the edit.
  const state = EditorState.create({
    doc: text.replace("|", ""),
    selection: { anchor: Math.max(caret, 0) },
    extensions: [structureIndexField, anchorFollowsBlock, keepAnchoredBlocksApart, protectBlockAnchors],
  });
  // The filters run inside update, so a refused edit comes out as the same text with the caret
  // where it was.
  const next = state.update(change(caret)).state;
  const { head } = next.selection.main;
  return `${next.sliceDoc(0, head)}|${next.sliceDoc(head)}`;
}

/**
 * The new caret has to be given: one that is merely mapped through an insertion at its own place
 * stays before the inserted text.
 */
const type = (insert: string) => (at: number) => ({
  changes: { from: at, insert },
  selection: { anchor: at + insert.length },
  userEvent: "input.type",
});
/**
 * Counts characters of the document, not those in sight: erase(anchor.length) behind an anchor
 * covers just the hidden part, as a backspace over an atomic range does.
 */
const erase = (length: number) => (at: number) => ({
  changes: { from: at - length, to: at },
  userEvent: "delete.backward",
});

// Each row has a name, the text with its caret, the edit and the outcome. Offsets refer to the
// text before the edit. In the numbered list the caret is at 4, the blank from 4 to 5 makes way
// for the new item, and 4 + 17 + 2 = 23 is the "2" that becomes "3". In the deleted line, 4 to 12
// is "two ^id" with its line break, and 13 + 17 = 30 is the length of both blocks together.
it.each([
  ["a letter at the end goes before the anchor", `one ${anchor}|`, type("x"), `onex| ${anchor}`],
  ["a new line goes after it", `one ${anchor}|`, type("\n"), `one ${anchor}\n|`],
  ["a new line typed before it, too", `one| ${anchor}`, type("\n- "), `one ${anchor}\n- |`],
  [
    "and an item that shifts the numbers below",
    `1. a| ${anchor}\n2. b`,
    (at: number) => ({
      changes: [
        { from: at, to: at + 1, insert: "\n2. " },
        { from: at + anchor.length + 2, to: at + anchor.length + 3, insert: "3" },
      ],
      userEvent: "input",
    }),
    `1. a ${anchor}\n2. |\n3. b`,
  ],
  ["a backspace takes the last letter seen", `one👍 ${anchor}|`, erase(anchor.length), `one| ${anchor}`],
  ["an anchor alone on its line stays", `${anchor}|`, erase(anchor.length), `${anchor}|`],
  ["a plain anchor keeps its blank", "one ^id|", type("x"), "onex| ^id"],
  ["words typed right before a plain anchor", "one |^id", type("x"), "one x| ^id"],
  ["its blank can't be deleted", "one |^id", erase(1), "one |^id"],
  ["a word and the blank after it can", "one two |^id", erase(4), "one |^id"],
  ["a cut into an anchor is refused", `one ${anchor}|`, erase(4), `one ${anchor}|`],
  ["it goes along when its paragraph goes on", `one ${anchor}\n|\n\nnext`, type("x"), `one\nx| ${anchor}\n\nnext`],
  ["to the end of what was joined", `one ^id\n|\ntwo`, type("x"), "one\nx|\ntwo ^id"],
  ["not before it is known what the line will be", `one ${anchor}\n|`, type("`"), `one ${anchor}\n\`|`],
  ["a list below is another block", `one ${anchor}\n|`, type("- x"), `one ${anchor}\n- x|`],
  ["a list item's anchor stays with it", `- one ${anchor}\n|`, type("x"), `- one ${anchor}\nx|`],
  ["in code nothing moves", `\`\`\`\none ${anchor}\n|`, type("x"), `\`\`\`\none ${anchor}\nx|`],
  ["a joined line goes before it", `one ${anchor}\n|two`, erase(1), `one|two ${anchor}`],
  ["a joined item doesn't become part of a plain one", "- one ^id\n- |two", erase(3), "- one|two ^id"],
  ["two items with anchors stay apart", `- one ${anchor}\n|two ^id`, erase(1), `- one ${anchor}\n|two ^id`],
  ["so do two paragraphs", "one ^a\n\n|two\nmore ^b", erase(1), "one ^a\n\n|two\nmore ^b"],
  ["also from the empty line between them", "one ^a\n|\ntwo ^b", erase(1), "one ^a\n|\ntwo ^b"],
  ["a second empty line between them goes", "one ^a\n\n\n|two ^b", erase(1), "one ^a\n\n|two ^b"],
  ["and the one between two items", "- one ^a\n\n|- two ^b", erase(1), "- one ^a\n|- two ^b"],
  ["one of them can go as a whole", "one ^a\n\ntwo ^b|", erase(8), "one ^a|"],
  ["an empty line just goes", `one ${anchor}\n|`, erase(1), `one| ${anchor}`],
  ["a whole block goes with its anchor", `one ${anchor}|`, erase(anchor.length + 4), "|"],
  [
    "and stays when one types over all of it",
    `|one ${anchor}\n\ntwo ^id`,
    () => ({ changes: { from: 0, to: 4 + anchor.length, insert: "x" }, userEvent: "input.type" }),
    `|x ${anchor}\n\ntwo ^id`,
  ],
  [
    "but not when one types over several",
    `|one ${anchor}\n\ntwo ^id`,
    () => ({ changes: { from: 0, to: 13 + anchor.length, insert: "x" }, userEvent: "input.type" }),
    "|x",
  ],
  [
    "a format around the whole block",
    "|one ^id",
    () => ({
      changes: [
        { from: 0, insert: "**" },
        { from: 7, insert: "**" },
      ],
      userEvent: "input",
    }),
    "**|one** ^id",
  ],
  [
    "the last line of a paragraph is deleted",
    "one\ntwo| ^id\n\nnext",
    () => ({ changes: { from: 4, to: 12 }, userEvent: "delete.line" }),
    "one| ^id\n\nnext",
  ],
  [
    "words are written over the end of one block and the start of the next",
    "one two| ^id\n\nthree four",
    () => ({ changes: { from: 4, to: 18, insert: "x" }, userEvent: "input.type" }),
    "one x| four ^id",
  ],
  [
    "a paragraph moves above the rule that it stood right below",
    `---\none ${anchor}|`,
    (at: number) => ({
      changes: [
        { from: 0, insert: `one ${anchor}\n\n` },
        { from: 3, to: at },
      ],
      userEvent: "move.line",
    }),
    `one ${anchor}\n\n---|`,
  ],
])("guards anchors while typing: %s", (_, before, change, after) => {
  // One comparison covers text and caret; rows whose second and last columns are equal expect the
  // edit to have no effect.
  expect(edit(before, change)).toBe(after);
});

// Just keepAnchorsUnique is at work here. An id that the note already has is dropped from the
// pasted text together with its blank, while ^2, which is new to the note, comes through, and so
// does ^id in an empty note.
it("gives a pasted copy of a block no second anchor of the same name", () => {
  const paste = (doc: string, insert: string) => {
    const state = EditorState.create({ doc, extensions: [structureIndexField, keepAnchorsUnique] });
    return state.update({ changes: { from: doc.length, insert }, userEvent: "input.paste" }).newDoc.toString();
  };
  expect(paste(`one ${anchor}\n\n`, `one ${anchor}\nx ^2\n`)).toBe(`one ${anchor}\n\none\nx ^2\n`);
  expect(paste("two ^id\n\n", "two ^id")).toBe("two ^id\n\ntwo");
  expect(paste("", "two ^id")).toBe("two ^id");
});

it("goes on behind the first letter that is typed over the end of an anchored block", () => {
  const doc = `one two ${anchor}\n\nthree four`;
  // Reaches from "two" across the anchor to the end of "three" in the next paragraph.
  const selection = { anchor: 4, head: doc.indexOf(" four") };
  let state = EditorState.create({ doc, selection, extensions: [structureIndexField, protectBlockAnchors] });
  // Each letter goes where the one before left the caret, so a caret that ended up behind " four"
  // would tear "xyz" apart.
  for (const letter of "xyz") state = state.update(state.replaceSelection(letter), { userEvent: "input.type" }).state;
  expect(state.doc.toString()).toBe(`one xyz four ${anchor}`);
});

// Copying down expects the id on the upper of the two lines, copying up on the lower one.
it.each([
  ["down", copyLineDown, "one ^id\n\ntwo", "one ^id\none\n\ntwo"],
  ["up", copyLineUp, `- one ${anchor}`, `- one\n- one ${anchor}`],
] as const)("copies a line %s without its anchor", (_, command, doc, expected) => {
  let state = EditorState.create({ doc, extensions: [structureIndexField, keepAnchorsUnique, protectBlockAnchors] });
  // These commands need no more than a state and a dispatch function, so no view is built.
  command({ state, dispatch: (transaction) => (state = transaction.state) });
  expect(state.doc.toString()).toBe(expected);
});

it("leaves what is typed like an anchor where it is typed, until the note is opened again", () => {
  const extensions = [structureIndexField, anchorFollowsBlock, protectBlockAnchors, keepCaretBeforeAnchors];
  // typedAnchors is in this state but not in the one built later, and that difference is what the
  // test is about.
  let state = EditorState.create({ doc: "", extensions: [typedAnchors, extensions] });
  const press = (keys: string) => {
    // Reads the caret anew for each key, so each letter is a transaction of its own, as in real
    // typing.
    for (const key of keys) state = state.update(type(key)(state.selection.main.head)).state;
  };
  press("x ^2^ + y ^up");
  state = state.update(erase(1)(state.selection.main.head)).state;
  press("n\nnext");
  expect(state.doc.toString()).toBe("x ^2^ + y ^un\nnext");
  press("\n\ny ^2");
  // Here "^2" ends the last paragraph just as it does after opening again, yet it counts as text
  // because it was typed in this state.
  expect(listBlockAnchors(state)).toEqual([]);

  // The same text in a new state has no memory of the typing, so "^2" is an anchor now and "!"
  // goes before its blank. "^un" is none, as "next" follows it in the same paragraph.
  state = EditorState.create({ doc: state.doc, selection: { anchor: state.doc.length }, extensions });
  expect(listBlockAnchors(state)).toMatchObject([{ anchorId: "2" }]);
  press("!");
  expect(state.doc.toString()).toMatch(/\ny! \^2$/);
});

it.each([
  ["the last words", 4, "two"],
  ["the whole block", 0, `one two ${anchor}`],
])("selects an anchor only with its block: %s", (_, from, selected) => {
  const state = EditorState.create({ doc: `one two ${anchor}`, extensions: keepCaretBeforeAnchors });
  // Both selections end behind the anchor. From 4 they cover part of the block, so the end is
  // pulled back to 7, before the blank; from 0 they cover all of it and the anchor stays in.
  const { main } = state.update({
    selection: { anchor: from, head: state.doc.length },
    userEvent: "select",
  }).newSelection;
  expect(state.sliceDoc(main.from, main.to)).toBe(selected);
});

it("lets the application remove an anchor", () => {
  // Unlike the edits in the table this one has no userEvent, and the same filters let it delete 3
  // to 21, the blank and the anchor.
  expect(edit(`|one ${anchor}`, () => ({ changes: { from: 3, to: 4 + anchor.length } }))).toBe("|one");
});

it("finds the anchors that links find, line by line", () => {
  const line = fc.constantFrom("text", "- item", "> quote", "# Head", "", "```", "  more");
  const end = fc.constantFrom("", ` ${anchor}`, " ^plain-id", " <!--mm:ab12-->");
  const text = fc
    .array(fc.tuple(line, end), { maxLength: 9 })
    .map((lines) => lines.map((parts) => parts.join("")).join("\n"));
  fc.assert(
    fc.property(text, (body) => {
      const lines = body.split("\n");
      // Offset at which each line starts: for "ab" and "c" these are 0 and 2 + 1 = 3. The one
      // added is the line break before the line, which the first line lacks.
      const starts = lines.map((_, index) => lines.slice(0, index).join("\n").length + (index > 0 ? 1 : 0));
      // Blocks come with line numbers, which are turned into offsets here; the anchor is looked
      // for on the last line of its block.
      const expected = scanMarkdownBlocks(body).flatMap(({ anchorId, lineStart, lineEnd }) =>
        anchorId === null
          ? []
          : [{ anchorId, blockFrom: starts[lineStart], ...findAnchorRange(lines[lineEnd]!, starts[lineEnd]!) }],
      );
      // No structure field is installed in this state, so the listing has to manage without it.
      const found = listBlockAnchors(EditorState.create({ doc: body })).flatMap(({ anchorId, blockFrom, from, to }) =>
        anchorId === null ? [] : [{ anchorId, blockFrom, from, to }],
      );
      expect(found).toEqual(expected);
    }),
    { numRuns: 2000 },
  );
});
