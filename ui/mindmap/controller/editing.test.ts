/*
 * Types into headings and blocks as an editor would, and checks the note's exact text, the open
 * edit in the snapshot and the history of undo. The usual path opens an edit with createBlock or
 * beginBlockEdit, changes it with setBlockText or the operation of a key, and closes it with
 * endBlockEdit. Each change is written to the note at once, so the text can be checked while the
 * edit is still open. Closing matters for undo and for what was left empty.
 */
import { expect, it } from "vitest";
import { openTestMap } from "./test-map";

const BODY = "# Aims <!--mm:aims-->\nWhy we go.\n\n- Sea\n  - Salt\n\n# Ways <!--mm:ways-->\n## Train\n";
const AIMS = "anchor:aims";

it("writes a paragraph below a heading, and one undo takes it back", async () => {
  const { map, text, labels, journal } = await openTestMap(BODY);
  expect(map.createBlock(AIMS)).toMatchObject({ status: "applied" });
  const { blockEdit, selectedId } = map.getSnapshot();
  expect(blockEdit).toMatchObject({ text: "", created: true, caret: "end", id: selectedId });
  expect(map.getSnapshot().model.nodes.find(({ id }) => id === selectedId)).toMatchObject({ parentId: AIMS });

  for (const typed of ["S", "So", "So.\nYes"]) expect(map.setBlockText(typed)).toMatchObject({ status: "applied" });
  // The paragraph goes behind the last text of Aims with a blank line between. A line break typed
  // into it becomes a space, so "So." and "Yes" share a line.
  expect(text()).toBe(BODY.replace("  - Salt\n", "  - Salt\n\nSo. Yes\n"));
  expect(labels()).toContain("So. Yes");
  // The session number stays the same while the person types, so the same editor goes on, and the
  // selection keeps to the block.
  expect(map.getSnapshot().blockEdit).toMatchObject({ session: blockEdit!.session, id: map.getSnapshot().selectedId });
  expect(map.endBlockEdit()).toMatchObject({ status: "applied" });
  expect(journal.getAvailability().undoLabel).toBe("Add text");
  map.undo();
  expect(text()).toBe(BODY);
});

it.each([
  ["with text", BODY],
  ["without", "# Aims <!--mm:aims-->\n## B\n"],
  ["at the end of the note", "# Aims <!--mm:aims-->"],
  ["before blank lines", "# Aims <!--mm:aims-->\nx\n\n\n"],
])("leaves no trace of a paragraph that stayed empty: below a heading %s", async (_, body) => {
  const { map, text, journal } = await openTestMap(body);
  map.createBlock(AIMS);
  // Room for the paragraph is made in the note at once, which is why ending it empty has to take
  // something out again.
  expect(text()).not.toBe(body);
  map.setBlockText("x");
  map.setBlockText("");
  map.endBlockEdit();
  expect(text()).toBe(body);
  // No step may stay behind either, or the next undo would seem to do nothing.
  expect(journal.getAvailability().pastCount).toBe(0);
});

it("writes below a heading in its own column", async () => {
  const [start, first, second, end] = [
    "<!-- quimbel:columns-start v=1 id=r min=240 -->",
    "<!-- quimbel:column id=a width=1 -->",
    "<!-- quimbel:column id=b width=1 -->",
    "<!-- quimbel:columns-end id=r -->",
  ];
  const body = `${start}\n${first}\n# Aims <!--mm:aims-->\n\nleft\n${second}\n# Ways\n${end}\n`;
  const { map, text, idOf } = await openTestMap(body);
  map.createBlock(AIMS);
  map.setBlockText("new");
  // Opening a block below Ways ends the one below Aims, so no endBlockEdit is needed between them.
  map.createBlock(idOf("Ways"));
  map.setBlockText("new");
  map.endBlockEdit();
  // Behind "left" a blank line comes first, while right below the heading Ways one line break is
  // enough. Both texts stay before the marker that ends their column.
  expect(text()).toBe(body.replace("left\n", "left\n\nnew\n").replace("# Ways\n", "# Ways\nnew\n"));
});

it("makes a list as it is typed, item by item", async () => {
  const { map, text } = await openTestMap("# Aims <!--mm:aims-->\n");
  map.createBlock(AIMS);
  map.setBlockText("- ");
  // The sign of the item has moved out of the edited text, which leaves nothing in it yet.
  expect(map.getSnapshot().blockEdit!.text).toBe("");
  map.setBlockText("one two");
  const { session } = map.getSnapshot().blockEdit!;
  // Offset 4 lies behind the space, so the first item keeps "one " and the second begins with
  // "two".
  map.splitBlock(4);
  expect(map.getSnapshot().blockEdit).toMatchObject({ text: "two", caret: "start", session: session + 1 });
  expect(map.indentBlock()).toMatchObject({ status: "applied" });
  expect(text()).toBe("# Aims <!--mm:aims-->\n- one \n  - two\n");
  // The item is already one level below the only item before it, so it can't go deeper.
  expect(map.indentBlock()).toMatchObject({ status: "noop", reason: "not-available" });
  expect(map.setBlockKind("task")).toMatchObject({ status: "applied", text: "two" });
  map.setBlockText("");
  // Removing the empty item puts the caret at the end of the one before, and the edit goes on
  // there.
  expect(map.removeEmptyBlock()).toMatchObject({ status: "applied", caret: "end" });
  expect(map.getSnapshot().blockEdit!.text).toBe("one ");
  map.setBlockText("one");
  map.endBlockEdit();
  expect(text()).toBe("# Aims <!--mm:aims-->\n- one\n");
  map.undo();
  // Splitting, indenting and removing all went on in the step that createBlock opened, so one undo
  // takes back everything.
  expect(text()).toBe("# Aims <!--mm:aims-->\n");
});

it("makes code of a fence that is typed in a text, and of nothing that stands below it", async () => {
  const { map, text, labels } = await openTestMap(BODY);
  // Gives the lines between Salt and Ways, which is what was typed, without the blank lines around
  // it.
  const written = () => /Salt\n\n([\s\S]*?)\n\n# Ways/.exec(text())?.[1]?.split("\n");
  const type = (...texts: readonly string[]) => {
    for (const typed of texts) {
      expect(map.setBlockText(typed)).toMatchObject({ status: "applied" });
      // Checked after each key, because a fence that nothing closes would turn the headings below
      // it into code.
      expect(labels()).toEqual(expect.arrayContaining(["Ways", "Train"]));
    }
  };
  map.createBlock(AIMS);
  // Crosses the mark of three backticks in both directions, so that code begins and ends more than
  // once.
  type("`", "``", "```", "````", "```", "``", "```", "```s", "```sh");
  expect(written()).toEqual(["```sh", "```"]);
  // The fence with its "sh" is 5 characters long, so the split at its end opens a line inside the
  // code.
  map.splitBlock(5);
  type("# no heading");
  expect(written()).toEqual(["```sh", "# no heading", "```"]);
  // "# no heading" has 12 characters, so this splits at its end, still inside the code.
  map.splitBlock(12);
  type("`", "``", "```");
  // The fence typed here takes the place of the closing one that stood below, so there is still
  // just one.
  expect(written()).toEqual(["```sh", "# no heading", "```"]);
  // A split behind the 3 characters of the closing fence leaves the code, and "after" is plain
  // text.
  map.splitBlock(3);
  type("after");
  map.endBlockEdit();
  expect(written()).toEqual(["```sh", "# no heading", "```", "after"]);
  map.undo();
  expect(text()).toBe(BODY);
});

it("makes a heading of a paragraph that begins with its sign", async () => {
  const { map, text } = await openTestMap(BODY);
  map.createBlock(AIMS);
  map.setBlockText("##");
  // Signs without a space behind them are still text.
  expect(map.getSnapshot().labelEdit).toBeNull();
  const promoted = map.setBlockText("## ");
  const { labelEdit, blockEdit, selectedId } = map.getSnapshot();
  expect([blockEdit, labelEdit!.id, selectedId]).toEqual([null, promoted.id, promoted.id]);
  expect(text()).toMatch(/Salt\n\n## <!--mm:\w{8}-->\n/);
  // Beginning an edit of the label that is open already gives back its own group and opens no
  // second one.
  expect(map.beginLabelEdit(promoted.id)).toMatchObject({ status: "applied", commandId: labelEdit!.groupId });
  map.endLabelEdit();
  // The label stayed empty, so the heading goes away together with its anchor.
  expect(text()).toBe(BODY);
});

it("turns a block into a heading beside the one that it stood below", async () => {
  const { map, idOf, text, journal } = await openTestMap(BODY.replace("## Train\n", "## Train\nfast ^id\n"));
  map.toggleStackText(idOf("Train"));
  // The refused call closes the edit that it opened for itself, so the next call starts afresh.
  expect(map.makeHeading(idOf("fast"), 9)).toMatchObject({ status: "failed", reason: "invalid-level" });
  const made = map.makeHeading(idOf("fast"));
  // Without a level the block takes that of the heading above, here 2, and the mark at the end of
  // its line goes along.
  expect(text()).toContain("## Train\n## fast ^id\n");
  expect(made).toMatchObject({ status: "applied", id: idOf("fast") });
  expect([map.getSnapshot().selectedId, journal.getAvailability().undoLabel]).toEqual([made.id, "Make heading"]);
});

it("keeps to its block while others write, and says so when it is gone", async () => {
  const notices: string[] = [];
  const { map, idOf, note, text } = await openTestMap(BODY, { onStatus: ({ reason }) => notices.push(reason) });
  map.toggleStackText(AIMS);
  const sea = idOf("- Sea");
  map.toggleStackText(sea);
  map.beginBlockEdit(sea);
  // The open block now stands one line lower, and the next typing has to find it there.
  note.replaceRange(0, 0, "First of all\n");
  map.setBlockText("Ocean");
  expect(text()).toBe(`First of all\n${BODY.replace("Sea", "Ocean")}`);
  // What is nested in the block stays in view.
  expect(idOf("- Salt")).toBeTruthy();
  const at = text().indexOf("Ocean");
  // This overwrites the edited words themselves, so the edit has nothing left to hold on to and
  // ends with a notice.
  note.replaceRange(at, at + 5, "Other");
  expect(notices).toEqual(["stale-block"]);
  expect(map.getSnapshot().blockEdit).toBeNull();
  expect(map.setBlockText("lost?")).toMatchObject({ status: "noop", reason: "not-editing" });
});

it.each([
  ["new", "", "# A\n- train\n\n# B\n- train\n\ntyped\n\n# C\n"],
  ["that reads like another", "- train", "# A\n- train\n\n# B\n- typed\n\n# C\n"],
])("writes in its own place after others have written above: a text %s", async (_, label, expected) => {
  // Both lists read the same, so the words alone can't tell which block is meant.
  const { map, idOf, note, text } = await openTestMap("# A\n- train\n\n# B\n- train\n\n# C\n");
  if (label === "") map.createBlock(idOf("B"));
  else {
    map.toggleStackText(idOf("B"));
    map.beginBlockEdit(idOf(label));
  }
  // These 14 characters shift the open edit. Typing must land below B, neither at the old offset
  // nor in the equal item of A.
  note.replaceRange(0, 0, "Introduction\n\n");
  map.setBlockText("typed");
  expect(text()).toBe(`Introduction\n\n${expected}`);
});

it("refuses to write into a note that can only be read, and keeps what was typed", async () => {
  const { map, idOf, world } = await openTestMap(BODY);
  map.toggleStackText(AIMS);
  map.beginBlockEdit(idOf("Why we go."));
  world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
  expect(map.setBlockText("Because")).toMatchObject({ status: "failed", reason: "read-only" });
  // Nothing was written, so the edit stays open with the text that the note still holds.
  expect(map.getSnapshot().blockEdit!.text).toBe("Why we go.");
  expect(map.createBlock(AIMS)).toMatchObject({ reason: "read-only-or-not-heading" });
});

it("leaves what is nested in an item with it when that loses its words", async () => {
  const { map, idOf, text } = await openTestMap("# A\n- a\n- b\n  - c\n- d\n");
  map.toggleStackText(idOf("A"));
  for (const label of ["- b", "- d"]) {
    map.beginBlockEdit(idOf(label));
    map.setBlockText("");
    map.endBlockEdit();
  }
  // The emptied b stays as a bare sign because c hangs on it, while d holds nothing and goes.
  expect(text()).toBe("# A\n- a\n- \n  - c\n");
});

it("gives an item back what is nested in it when the new one behind it stays empty", async () => {
  const { map, idOf, text } = await openTestMap("# A\n1. a\n   - b\n2. c\n");
  map.toggleStackText(idOf("A"));
  map.beginBlockEdit(idOf("1. a"));
  map.splitBlock(1);
  // The new item stands between a and b, so b is nested in it for now, and c is counted up to 3.
  expect(text()).toBe("# A\n1. a\n2. \n   - b\n3. c\n");
  map.endBlockEdit();
  expect(text()).toBe("# A\n1. a\n   - b\n2. c\n");
});

it("goes back to what was written before when a new text stays empty", async () => {
  const { map, idOf } = await openTestMap(BODY);
  map.createBlock(AIMS);
  map.endBlockEdit();
  // Aims has text, so the selection goes to the item that was there before and not to the heading.
  expect(map.getSnapshot().selectedId).toBe(idOf("- Sea"));
  map.createBlock("anchor:ways");
  map.setBlockText("-");
  // A hyphen alone is text. The space behind it makes it the sign of an item.
  expect(map.getSnapshot().blockEdit!.text).toBe("-");
  map.setBlockText("- ");
  expect(map.getSnapshot().blockEdit!.text).toBe("");
  map.endBlockEdit();
  // Ways has no text to go back to, so the heading itself is selected.
  expect(map.getSnapshot().selectedId).toBe("anchor:ways");
});

it.each([
  ["an item", "- a", "- a\n\t- b\n\t\t- c\n- d", "# a\n- b\n\t- c\n- d"],
  ["an item of an item", "- b", "- a\n    - b\n        - c\n    - d\n- e", "- a\n# b\n- c\n- d\n- e"],
  ["an item with code", "- a", "- a\n\n\t    x\n\n\t```\n\t  y\n\t```\n", "# a\n\n\tx\n\n```\n  y\n```\n"],
])(
  "lets what was nested in a text be what it was when that becomes a heading: %s",
  async (_, label, list, expected) => {
    const { map, text, idOf } = await openTestMap(`# H\n${list}`);
    await map.setShowAllText(true);
    // Three ways to one result: the command, the kind "1" on an open block, and the conversion of
    // a selection. Each is undone before the next one starts from the same list.
    for (const promote of [
      () => map.makeHeading(idOf(label)),
      () => map.beginBlockEdit(idOf(label)).ok && map.setBlockKind("1"),
      () => {
        map.selectMany([idOf(label)]);
        map.bulkConvert("heading");
      },
    ]) {
      promote();
      // Ends whichever edit the way left open, of a label or of a block, and does nothing where
      // none is.
      map.endLabelEdit();
      // The expected texts have no anchors, so one that was written into the heading is cut out
      // first.
      expect(text().replace(/ <!--mm:\w+-->/, "")).toBe(`# H\n${expected}`);
      map.undo();
      expect(text()).toBe(`# H\n${list}`);
    }
  },
);

it("draws the map anew once the person pauses, but at once for signs and other keys", async () => {
  // Stands in for the pause: the map's delayed work is kept here until the test calls it.
  let draw = () => {};
  const afterTyping = (work: () => void) => {
    draw = work;
  };
  const { map, text, labels, idOf } = await openTestMap("# A\none\n", { afterTyping });
  await map.setShowAllText(true);
  map.beginBlockEdit(idOf("one"));
  // Compared by identity below: as long as snapshots hold this very object, the map wasn't drawn
  // anew.
  const { model } = map.getSnapshot();
  const heard: unknown[] = [];
  const stop = map.subscribe((snapshot) => heard.push(snapshot.blockEdit?.text, snapshot.model === model));
  for (const typed of ["one t", "one two"]) map.setBlockText(typed);
  // The note and the listener have both texts at once, each with the old model.
  expect([text(), ...heard]).toEqual(["# A\none two\n", "one t", true, "one two", true]);
  stop();
  draw();
  expect(labels()).toEqual(["Plan", "A", "one two"]);
  map.setBlockText("- one two");
  // A sign changes what the block is, so the new labels are there without a call of draw.
  expect([map.getSnapshot().blockEdit!.text, labels()]).toEqual(["one two", ["Plan", "A", "- one two"]]);
  map.setBlockText("one two three");
  map.splitBlock(8);
  // Offset 8 lies behind "one two ", so "three" becomes an item of its own, and the words typed
  // just before are drawn too.
  expect(labels()).toEqual(["Plan", "A", "- one two", "- three"]);
});
