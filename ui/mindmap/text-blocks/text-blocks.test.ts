/*
 * Checks how a note is read into blocks and how those blocks are edited, split, indented, moved
 * and removed. Most tests send a short note through the real parser, run one operation, and
 * compare the whole text that comes out, so a stray blank line or a wrong list number fails too.
 * Where an operation also returns an edit, its range is cut out of the new text to see that it
 * still covers the right words.
 */
import { expect, it } from "vitest";
import type { MindmapBlockEdit, MindmapBlockPlacement, MindmapTextBlock } from "../contracts/text-blocks";
import { withoutAnchors } from "../source/anchors-in-line";
import { parseMindmapSource } from "../source/parse-source";
import {
  convertBlockKind,
  editableBlockText,
  followPrefixChange,
  replaceBlockText,
  retargetBlockEdit,
  shiftListItemIndent,
  splitBlockAtCaret,
} from "./block-edits";
import { mapLinesAfterMove, outermostSelected, planBlockMove, removeLines, writtenLines } from "./block-moves";
import { buildBlockPreviewEvidence } from "./evidence";
import { withMapAnchor } from "./heading-lines";

/**
 * Source and blocks come from the same text, which the block reader insists on. `find` takes the
 * first block that contains the words, so a note needs words that tell its blocks apart. It can
 * return undefined in spite of the `!`, and the move test counts on that.
 */
function read(text: string) {
  const source = parseMindmapSource(text, 1);
  const blocks = buildBlockPreviewEvidence(text, source).records;
  return { source, blocks, find: (words: string) => blocks.find((block) => block.text.includes(words))! };
}

/**
 * Completes a block's stored range to an edit as if the block had just been opened: with the text
 * that is typed into, and not newly created.
 */
function editOf(text: string, words: string): MindmapBlockEdit {
  const edit = read(text).find(words).edit!;
  return { ...edit, text: editableBlockText(text, edit), multiline: edit.multiline ?? false, created: false };
}

/**
 * Must be given the text after the change, since the edit's offsets belong to that one.
 */
const written = (text: string, { from, to }: MindmapBlockEdit) => text.slice(from, to);

/**
 * Lines count from 0, so "# A" is 1 and "last" is 21. The fence holds a blank line and a line like
 * a heading, neither of which may end the block.
 */
const NOTE = [
  "Before",
  "# A",
  "One <!--^=abcdefgh-->",
  "",
  "- item",
  "  - nested",
  "```",
  "# no heading",
  "",
  "code",
  "```",
  "## B",
  "<div>",
  "x",
  "</div>",
  "",
  "> [!tip] Read",
  "> body",
  ">",
  "> more",
  "",
  "last",
].join("\n");

it("reads the text below each heading, wherever it stands", () => {
  const { source, blocks } = read(NOTE);
  // One line per block: its kind, parent, first line's number and first line's text. If the "# no
  // heading" in the code were taken for a heading, "## B" would no longer be `heading:1`.
  const show = ({ kind, parentId, displayRange: { from, to, lineStart } }: MindmapTextBlock) =>
    [kind, parentId, lineStart, NOTE.slice(from, to).split("\n")[0]].join(" ");
  expect(blocks.map(show)).toEqual([
    "paragraph map:root 0 Before",
    "paragraph heading:0 2 One <!--^=abcdefgh-->",
    "list-item heading:0 4 - item",
    `list-item ${blocks[2]!.id} 5   - nested`,
    "code heading:0 6 ```",
    "html heading:1 12 <div>",
    "callout heading:1 16 > [!tip] Read",
    "paragraph heading:1 21 last",
  ]);
  // An edit's range covers just the words, without list sign or anchor. Callouts are left out
  // because their lines have "> " between the words in the note.
  for (const { edit, text, kind } of blocks)
    if (edit && kind !== "callout") expect(withoutAnchors(text)).toBe(NOTE.slice(edit.from, edit.to));
  expect(new Set(blocks.map(({ id }) => id)).size).toBe(blocks.length);

  // A line more above everything moves all that was read before.
  const later = parseMindmapSource(`New\n${NOTE}`, 2);
  const again = buildBlockPreviewEvidence(later.content, later, buildBlockPreviewEvidence(NOTE, source));
  expect(again.records.map(({ displayRange }) => displayRange.lineStart)).toEqual([0, 1, 3, 5, 6, 7, 13, 17, 22]);
  // Ranges would point at the wrong words if the text weren't the one that the source was read
  // from.
  expect(() => buildBlockPreviewEvidence("other", source)).toThrow(TypeError);
});

// "- b^2" would be a list item outside the dollar signs. Formulas within a single line stay
// paragraphs, and one that opens behind a list sign stays part of its item, even with "- d"
// inside.
it("keeps a formula whole that stands between two lines of dollar signs", () => {
  const text = "# A\nSo\n$$\na^2\n- b^2\n$$\nand $$x$$\n$$y$$\n- $$\n  c\n  - d\n  $$";
  const { blocks } = read(text);
  expect(blocks.map(({ kind, label, displayRange: { from, to } }) => [kind, label, text.slice(from, to)])).toEqual([
    ["paragraph", "Paragraph", "So"],
    ["math", "a^2 - b^2", "$$\na^2\n- b^2\n$$"],
    ["paragraph", "Paragraph", "and $$x$$"],
    ["paragraph", "Paragraph", "$$y$$"],
    ["list-item", "List item", "- $$\n  c\n  - d\n  $$"],
  ]);
});

it("types into a block, also into one of several lines", () => {
  // A one-line block can't take a line break, so it becomes a space. The anchor stands behind the
  // edit's range and survives.
  const plain = replaceBlockText(NOTE, editOf(NOTE, "One"), "Two\r\nlines");
  expect(plain.content).toContain("Two lines <!--^=abcdefgh-->\n");
  const callout = editOf(NOTE, "body");
  // The quote signs are taken off for typing and put back on each line, also on the empty one. The
  // title isn't part of the edit.
  expect(callout.text).toBe("body\n\nmore");
  const rewritten = replaceBlockText(NOTE, callout, "a\n\nb");
  expect(rewritten.content).toContain("> [!tip] Read\n> a\n> \n> b\n\nlast");
  // The same object comes back when the text still stands where the edit says.
  expect(retargetBlockEdit(rewritten.content, rewritten.edit)).toBe(rewritten.edit);
});

// The columns are the note before, the block's offset in it, the note after, and the offset
// expected then. A whole line has to match, apart from an anchor: "same words" is no match for
// "same". For the empty line at 2, where "c" stands now, the answer is 4.
it.each([
  ["unchanged", "a\nsame\nb", 2, "a\nsame\nb", 2],
  ["moved down", "a\nsame\nb", 2, "x\ny\na\nsame\nb", 6],
  ["of two as near, the first", "\n\nsame", 2, "same\n\n", 0],
  ["with an anchor that it got meanwhile", "same", 0, "x\nsame <!--^=abcdefgh-->", 2],
  ["gone", "same", 0, "same words", null],
  ["an empty line", "a\n\nb", 2, "a\nc\n\nb", 4],
])("finds a block again: %s", (_, before, from, after, expected) => {
  // The edit's text is the rest of the line from the offset on.
  const text = before.slice(from).split("\n")[0]!;
  const edit = { from, to: from + text.length, prefix: "", text, multiline: false, created: false };
  const moved = expected === null ? null : { ...edit, from: expected, to: expected + text.length };
  expect(retargetBlockEdit(after, edit)).toEqual(moved);
});

// "# A" and its line end take 4 characters and the sign "- [ ] " takes 6, so the words begin at
// 10. The end stays at 13.
it("goes on behind the sign of a list that was typed", () => {
  const text = "# A\n- [ ] buy";
  const edit = { from: 4, to: 13, prefix: "", text: "- [ ] buy", multiline: false, created: true };
  expect(followPrefixChange(edit, read(text).blocks)).toEqual({ ...edit, from: 10, prefix: "- [ ] ", text: "buy" });
});

// The starting text is the last column. An item made numbered counts on from the one above, and a
// nested one keeps its indentation.
it.each([
  ["paragraph", "bullet", "- a", "a"],
  ["task", "paragraph", "a", "- [x] a"],
  ["the next number", "numbered", "1. x\n2. a", "1. x\n- a"],
  ["nested", "task", "- x\n  - [ ] a", "- x\n  - a"],
  ["heading", "2", "## a", "- a"],
])("makes another kind of a block: %s", (_, kind, expected, text) => {
  const { content, edit } = convertBlockKind(text, editOf(text, "a"), kind)!;
  expect(content).toBe(expected);
  expect(written(content, edit)).toBe("a");
  // Null stands for nothing to do, as the block is of that kind already, and below for a kind that
  // it can't be given.
  expect(convertBlockKind(content, edit, kind)).toBeNull();
  expect(convertBlockKind(content, edit, "code")).toBeNull();
});

// The caret counts in the block's words and not in the line, so 3 is behind "abc" in each row. An
// anchor stays with the first half, the second half of a done task is open, and later numbers go
// up, even past a blank line. A caret of 9 is beyond the six letters and acts as the end.
it.each([
  ["paragraph", "abcdef ^id\nx", 3, "abc ^id\ndef\nx"],
  ["before all", "abcdef", 0, "\nabcdef"],
  ["task that is done", "- [x] abcdef", 3, "- [x] abc\n- [ ] def"],
  ["number in a list", "1. abcdef\n2. x\n\n3. y", 3, "1. abc\n2. def\n3. x\n\n4. y"],
  ["number, Windows line ends", "1. abcdef\r\n\r\nx", 9, "1. abcdef\r\n2. \r\n\r\nx"],
])("splits a block: %s", (_, text, caret, expected) => {
  const { content, edit } = splitBlockAtCaret(text, editOf(text, "abc"), caret);
  expect(content).toBe(expected);
  // The edit returned is that of the second half, where typing goes on.
  expect(written(content, edit)).toBe("abcdef".slice(caret));
});

// The new indentation depends on the sign of the item above: two columns under "- ", three under
// "1. ". Numbers close up behind the item that left, so "3. d" becomes "2. d". The tab inside the
// code is content and stays.
it.each([
  ["with an item", "- a\n- b\n  - c\n- d", "- a\n  - b\n    - c\n- d"],
  ["in a list of tabs", "- a\n\t- x\n\t- b\n\t\t- c\n- d", "- a\n\t- x\n\t  - b\n\t\t  - c\n- d"],
  ["in a list of numbers", "1. a\n2. b\n3. d", "1. a\n   1. b\n2. d"],
  ["with code", "- a\n- b\n  ```\n  \tc\n  ```\n- d", "- a\n  - b\n    ```\n    \tc\n    ```\n- d"],
])("indents an item with all below it, and takes it back: %s", (_, text, expected) => {
  const { blocks } = read(text);
  const deeper = shiftListItemIndent(text, blocks, editOf(text, "b"), "indent")!;
  expect(deeper.content).toBe(expected);
  expect(written(deeper.content, deeper.edit)).toBe("b");
  // The blocks are read again, because the old ones have the offsets of the text before.
  const back = shiftListItemIndent(deeper.content, read(deeper.content).blocks, deeper.edit, "outdent")!;
  expect(back.content).toBe(text);
  // The first item has none above it to go into, and one at the outer level has nothing to leave.
  expect(shiftListItemIndent(text, blocks, editOf(text, "a"), "indent")).toBeNull();
  expect(shiftListItemIndent(text, blocks, editOf(text, "d"), "outdent")).toBeNull();
});

type Move = [name: string, text: string, moved: string, to: string, placement: MindmapBlockPlacement, expected: string];

// The last column is the new note, or the reason for a refusal. Blank lines come in where the
// moved block would otherwise merge with a neighbour. Numbers are counted anew: when "4. a" goes
// behind "6. y", the items become 4, 5 and 6, while the nested "1. q" keeps its own. A list that
// has 1 everywhere stays so.
it.each<Move>([
  ["item after another", "- a\n  - x\n- b\n- c", "a", "b", "after", "- b\n- a\n  - x\n- c"],
  ["into an item", "- a\n- b", "a", "b", "child-last", "- b\n  - a"],
  ["out of an item", "- a\n  - b\n  - c", "c", "a", "before", "- c\n- a\n  - b"],
  ["beside one that a tab indents", "- a\n\t- x\n- b", "b", "x", "before", "- a\n    - b\n\t- x"],
  ["a paragraph stays one", "a\n\nb\n\nc\n", "a", "b", "after", "b\n\na\n\nc\n"],
  ["also the one above a list", "a\n- x\n\nb", "a", "b", "after", "- x\n\nb\n\na"],
  ["and into an item", "a\n- x\n- y", "a", "x", "child-last", "- x\n\n  a\n- y"],
  ["to the end", "a\n\nb\n\nc", "a", "c", "after", "b\n\nc\n\na"],
  ["behind a quote, which would swallow it", "> q\n\nb\na", "a", "q", "after", "> q\n\na\n\nb"],
  ["behind an item, which it isn't part of", "a\nb\n- x", "a", "x", "after", "b\n- x\n\na"],
  ["below what belongs to an item", "a\n- x\n  y", "a", "y", "child-last", "- x\n  y\n\n    a"],
  ["behind what belongs to an item", "a\nb\n- x\n  y", "a", "y", "after", "b\n- x\n  y\n  a"],
  ["before words that aren't the item's", "- a\n- b\n\nx\ny", "a", "y", "before", "- b\n\nx\n- a\n\ny"],
  ["a number up its list", "1. x\n2. y\n3. a\n4. z", "a", "x", "before", "1. a\n2. x\n3. y\n4. z"],
  ["a number down its list", "4. a\n5. x\n   1. q\n6. y", "a", "y", "after", "4. x\n   1. q\n5. y\n6. a"],
  ["a number into an item", "1. x\n2. a\n3. y", "a", "x", "child-last", "1. x\n   1. a\n2. y"],
  ["the same number as all", "1. x\n1. y\n1. a", "a", "x", "before", "1. a\n1. x\n1. y"],
  ["a number below words", "1. x\n2. a\n\nb\n\n3. y", "a", "y", "before", "1. x\n\nb\n\n3. a\n4. y"],
  ["to a heading", "# A\na\n# B\nb\n", "a", "# B", "child-last", "# A\n# B\nb\n\na\n"],
  ["to an empty heading", "# A\n\na\n\n# B\n\n# C", "a", "# B", "child-last", "# A\n\n# B\na\n\n# C"],
  ["Windows line ends", "a\r\n\r\nb\r\n\r\nc", "a", "c", "after", "b\r\n\r\nc\r\n\r\na"],
  ["indented code at the end", "b\n\n    a\n", "a", "b", "before", "    a\n\nb\n\n"],
  ["behind indented code at the end", "a\n\nb\n\n    x\n", "a", "x", "after", "b\n\n    x\n\na\n"],
  ["from between two quotes, which stay two", "> q\n- a\n> r\n\nb", "a", "b", "after", "> q\n\n> r\n\nb\n- a"],
  ["beside itself", "a\n\nb", "a", "a", "after", "target-inside-source"],
  ["where it is", "a\nb", "a", "b", "before", "no-change"],
  ["into itself", "- a\n  - b", "a", "b", "after", "target-inside-source"],
  ["into code", "a\n```\nq\n```", "a", "```", "child-last", "invalid-target"],
  ["before a heading", "a\n# B", "a", "# B", "before", "invalid-placement"],
])("moves a block: %s", (_, text, moved, to, placement, expected) => {
  const { blocks, source, find } = read(text);
  // Words that no block's text contains, such as a fence, stand for the first code block.
  const blockOf = (words: string) => find(words) ?? blocks.find(({ kind }) => kind === "code")!;
  const target = to.startsWith("# ") ? source.headings.find((heading) => heading.text === to.slice(2))! : blockOf(to);
  const move = planBlockMove(text, blocks, blockOf(moved), target, placement);
  expect("reason" in move ? move.reason : move.content).toBe(expected);
  // The result is read again, since text that looks right may parse as something else, such as a
  // paragraph swallowed by a quote. The block at the reported line must have its old kind, and
  // hold the moved words behind at most a list sign.
  if ("line" in move) {
    const { kind } = blockOf(moved);
    const now = read(move.content).blocks.find(({ displayRange }) => displayRange.lineStart === move.line);
    expect(now?.kind).toBe(kind);
    expect(move.content.split(/\r?\n/)[move.line]!.trim()).toMatch(new RegExp(`^((-|\\d\\.) )?${moved}$`));
  }
});

// The ends of both ranges are exclusive. The blank line at 1 has gone and gives null; the one at 2
// in the new text is not taken for it.
it("tells where lines went", () => {
  const after = mapLinesAfterMove(["a", "", "b", "c"], ["b", "c", "", "a"], { start: 0, end: 1 }, { start: 3, end: 4 });
  expect([0, 1, 2, 3].map(after)).toEqual([3, null, 0, 1]);
});

// The line counts from 0, and one line goes unless a last column says more. A gap is closed where
// the neighbours can stand together and opened where they can't, as between two tables. "3. c"
// moves up to 2, but "7. d" didn't count on from it and keeps its number.
it.each([
  ["a new paragraph at the end", "a\n\n", 2, "a"],
  ["before a heading", "a\n\n\n# B", 2, "a\n# B"],
  ["between paragraphs", "a\n\nx\n\nc", 2, "a\n\nc"],
  ["in a list", "- a\n- x\n- c", 1, "- a\n- c"],
  ["in a list of numbers", "1. a\n2. x\n3. c\n\n7. d", 1, "1. a\n2. c\n\n7. d"],
  ["at the top", "x\n\na\n", 0, "a\n"],
  ["between two tables", "| a |\r\n---\r\n| b |\r\n", 1, "| a |\r\n\r\n| b |\r\n"],
  ["Windows line ends", "a\r\nb", 1, "a"],
  ["with the lines to the note's end", "a\nx\n", 1, "a\n", 2],
])(
  "takes a line out, and leaves no more of a gap than its neighbours need: %s",
  (_, text, line, expected, count = 1) => {
    expect(removeLines(text, [writtenLines(text.split("\n"), line, line + count)])).toBe(expected);
  },
);

// "b" isn't selected, yet "c" is dropped: any selected block further up counts, not just the
// direct parent.
it("finds the selected blocks that are nested in no other", () => {
  const { blocks, find } = read("- a\n  - b\n    - c\n- d");
  expect(outermostSelected(blocks, [find("c"), find("a"), find("d")]).map(({ text }) => text)).toEqual(["a", "d"]);
});

// Signs close a heading only at the end of its line, so an anchor behind them would turn them into
// words of the heading.
it("leaves a heading its name that is closed by signs", () => {
  expect(withMapAnchor("## Closed ##", "ab12")).toBe("## Closed <!--mm:ab12--> ##");
});
