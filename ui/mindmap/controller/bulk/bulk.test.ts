/*
 * Runs the commands for several selected nodes on a map opened from a small Markdown note, and
 * compares the note's exact text, the counts in the result and often the selection. `openSelected`
 * prepares the map for each case. Within a case the commands share one note, one selection and one
 * history of undo, so each step starts from what the step before it left, and the order of calls
 * matters.
 */
import { expect, it, vi } from "vitest";
import { openTestMap } from "../test-map";

/** Opens a note as a map that shows all its text, with some nodes selected by their labels. */
async function openSelected(body: string, labels: readonly string[], options: Parameters<typeof openTestMap>[1] = {}) {
  const world = await openTestMap(body, options);
  // Comes before the selection: labels such as "- x" name blocks of text, which must be in the map
  // for their ids to be found.
  await world.map.setShowAllText(true);
  world.map.selectMany(labels.map(world.idOf));
  // Reads the snapshot at the time of the call, so after a command it gives the labels as they are
  // then. A selected id that has no node in the model gives undefined.
  const selected = () => {
    const { selectionIds, model } = world.map.getSnapshot();
    return selectionIds.map((id) => model.nodes.find((node) => node.id === id)?.label);
  };
  const words = () => world.text().replace(/ <!--mm:\w+-->/g, "");
  return { ...world, selected, words };
}

const BODY = "# A\n# B\nb1\n\n- x\n- y\n# C\n## C1\n# D\n";

// Moved headings take the level of their new place: A and D become second-level below C, behind
// C1, and B becomes third-level below C1. Where B is selected together with "b1" and "- x", these
// go along as B's own text and are not moved a second time.
it.each([
  ["after", ["A", "B"], "D", "after", "# C\n## C1\n# D\n# A\n# B\nb1\n\n- x\n- y\n"],
  ["before", ["C", "D"], "A", "before", "# C\n## C1\n# D\n# A\n# B\nb1\n\n- x\n- y\n"],
  ["into", ["A", "D"], "C", "child-last", "# B\nb1\n\n- x\n- y\n# C\n## C1\n## A\n## D\n"],
  [
    "a heading with its own text",
    ["B", "b1", "- x"],
    "C1",
    "child-last",
    "# A\n# C\n## C1\n### B\nb1\n\n- x\n- y\n# D\n",
  ],
  ["text to a heading", ["- x", "- y"], "C1", "child-last", "# A\n# B\nb1\n\n# C\n## C1\n- x\n- y\n# D\n"],
  ["to the centre", ["C1"], "Plan", "root", "# A\n# B\nb1\n\n- x\n- y\n# C\n# D\n# C1\n"],
] as const)("moves several nodes and keeps their order: %s", async (_, labels, destination, placement, expected) => {
  const { map, idOf, text, selected } = await openSelected(BODY, labels);
  const target = { destination: idOf(destination), placement };
  expect(map.canBulkMove(target)).toEqual({ ok: true, reason: null });
  expect(map.bulkMove(target)).toMatchObject({ status: "committed", skipped: 0 });
  expect(text()).toBe(expected);
  expect(selected()[0]).toBe(labels[0]);
  // One undo brings the whole note back, however many nodes were moved.
  map.undo();
  expect(text()).toBe(BODY);
});

it("moves what fits, also around the last heading of the note, and says why the rest stays", async () => {
  // B's branch already uses all six heading levels. Beside the second-level A1 it would need a
  // seventh, so B is the one that is skipped, while X and C pass around it.
  const deep = "# B\n## b2\n### b3\n#### b4\n##### b5\n###### b6\n";
  const { map, text, idOf, selected } = await openSelected(`# A\n## A1\n# X\n${deep}# C\n`, ["X", "B", "C"]);
  const result = map.bulkMove({ destination: idOf("A1"), placement: "after" });
  expect(result).toMatchObject({ status: "committed", applied: 2, skipped: 1, reason: "over-depth" });
  expect(text()).toBe(`# A\n## A1\n## X\n## C\n${deep}`);
  // The skipped heading stays selected along with those that moved.
  expect(selected()).toEqual(["X", "B", "C"]);
});

it("indents what can be indented, and says why the rest stays", async () => {
  const { map, text, idOf, selected } = await openSelected(BODY, ["B", "C", "- y"]);
  // "- y" is below "B" and goes with it.
  expect(map.bulkIndent()).toMatchObject({ status: "committed", applied: 2, skipped: 0 });
  // B and C both end up directly below A, not C below B, and C1 goes down one level with C.
  expect(text()).toBe("# A\n## B\nb1\n\n- x\n- y\n## C\n### C1\n# D\n");
  expect(selected()).toEqual(["B", "C"]);
  expect(map.bulkIndent("outdent")).toMatchObject({ applied: 2 });
  expect(text()).toBe(BODY);
  map.selectMany([idOf("A"), idOf("B")]);
  // A is the first heading, so there is nothing before it to go under. B isn't put under A either,
  // since A is selected with it, and so both count as skipped.
  expect(map.bulkIndent()).toMatchObject({ status: "noop", applied: 0, skipped: 2, reason: "no-target" });
  map.selectMany([idOf("- y")]);
  expect(map.bulkIndent()).toMatchObject({ applied: 1 });
  expect(text()).toContain("- x\n  - y\n");
});

it("makes headings of text and text of headings", async () => {
  const { map, text, selected, journal } = await openSelected(BODY, ["b1", "- x", "C"]);
  // C is a heading already, so only two nodes change. Without a level given, the new headings get
  // the level of B, the heading they stood under.
  expect(map.bulkConvert("heading")).toMatchObject({ status: "committed", applied: 2 });
  expect(text()).toContain("# B\n# b1\n\n# x\n- y\n");
  expect(selected()).toEqual(["b1", "x", "C"]);
  // The label counts the nodes that changed, not the three that are selected.
  expect(journal.getAvailability().undoLabel).toBe("Make 2 nodes headings");
  // With a level given, C takes part too, as it goes from the first level to the third.
  expect(map.bulkConvert("heading", { level: 3 })).toMatchObject({ applied: 3 });
  expect(text()).toContain("### b1\n\n### x\n- y\n### C\n");
  expect(map.bulkConvert("text")).toMatchObject({ applied: 3 });
  // C gets a blank line before it when it turns into text; right below "- y", Markdown would read
  // it as part of that list item.
  expect(text()).toContain("# B\nb1\n\nx\n- y\n\nC\n## C1\n");
  expect(selected()).toEqual(["b1", "x", "C"]);
  expect(map.bulkTurnInto("numbered")).toMatchObject({ applied: 3, skipped: 0 });
  expect(text()).toContain("# B\n1. b1\n\n1. x\n- y\n\n1. C\n");
  expect(map.bulkTurnInto("code")).toMatchObject({ applied: 3, skipped: 0 });
  expect(text()).toContain("# B\n```\nb1\n```\n\n```\nx\n```\n- y\n\n```\nC\n```\n");
  expect(selected()).toHaveLength(3);
});

it("turns headings into text, or gives them another level", async () => {
  const { map, text } = await openSelected(BODY, ["b1", "C1", "D"]);
  // A digit stands for a heading level: "b1" becomes a heading, C1 goes down from level two, and D
  // from level one.
  expect(map.bulkTurnInto("3")).toMatchObject({ applied: 3, skipped: 0 });
  expect(text()).toBe("# A\n# B\n### b1\n\n- x\n- y\n# C\n### C1\n### D\n");
  // All three are headings by now, and a task can only be made of text. "paragraph" below does
  // accept headings.
  expect(map.bulkTurnInto("task")).toMatchObject({ applied: 0, skipped: 3, reason: "not-text" });
  expect(map.bulkTurnInto("paragraph")).toMatchObject({ applied: 3, skipped: 0 });
  expect(text()).toBe("# A\n# B\nb1\n\n- x\n- y\n# C\nC1\n\nD\n");
});

it("keeps the selection while an anchor is written for the text that it shows", async () => {
  const foldPort = { update: () => {} };
  const { map, text, idOf, selected } = await openSelected(BODY, [], { foldPort });
  // With the text hidden again, C1 and D would drop out of the map once they become text below C.
  // C gets an anchor so that its text can stay in view.
  await map.setShowAllText(false);
  map.selectMany([idOf("C1"), idOf("D")]);
  map.bulkConvert("text");
  // The anchor is written after the command has returned, so the text has to be polled.
  await expect.poll(text).toBe("# A\n# B\nb1\n\n- x\n- y\n# C <!--mm:new1-->\nC1\n\nD\n");
  expect(selected()).toEqual(["C1", "D"]);
  await map.setShowAllText(true);
  // All text is shown now, so no further anchor is needed. The awaited promise gives a late write
  // a chance to happen before the anchors are counted.
  map.bulkTurnInto("bullet");
  await Promise.resolve();
  expect(text().match(/<!--/g)).toHaveLength(1);
});

it("formats all, and takes the format away when all have it", async () => {
  const { map, text } = await openSelected("# A <!--mm:aa-->\n**b** ^id\n\n- [ ] c\n", ["A", "**b**", "☐ c"]);
  // "b" is bold already, so only the other two change; the second call finds all three bold and
  // takes it away. Anchors, block ids and the box of a task stay outside the format's signs.
  map.bulkFormat("bold");
  expect(text()).toBe("# **A** <!--mm:aa-->\n**b** ^id\n\n- [ ] **c**\n");
  map.bulkFormat("bold");
  expect(text()).toBe("# A <!--mm:aa-->\nb ^id\n\n- [ ] c\n");
  map.bulkFormat("italic");
  expect(map.bulkFormat("clear")).toMatchObject({ applied: 3 });
  expect(text()).toBe("# A <!--mm:aa-->\nb ^id\n\n- [ ] c\n");
});

it("gives a text the format that some of its words have", async () => {
  const { map, text } = await openSelected("# A\n**a** b **c**\n", ["**a** b **c**"]);
  // The marks around "a" and "c" are merged into one pair around the whole text, not nested in it.
  map.bulkFormat("bold");
  expect(text()).toBe("# A\n**a b c**\n");
  map.bulkFormat("bold");
  expect(text()).toBe("# A\na b c\n");
});

it("colours several branches, each under an id of its own", async () => {
  const { map, text } = await openSelected(BODY, ["A", "B", "b1", "C"]);
  // Four nodes are selected but "b1" is text and has no branch to colour, which leaves three. The
  // colour is stored in lower case, so giving it again in the other case changes nothing.
  expect(map.bulkBranchColor("#00FF00")).toMatchObject({ applied: 3 });
  const ids = Array.from(text().matchAll(/<!--mm:(\w+) bg=#00ff00-->/g), ([, id]) => id);
  expect(new Set(ids).size).toBe(3);
  expect(map.bulkBranchColor("#00ff00")).toMatchObject({ status: "noop" });
});

it("hands out the text of the selection, and puts a link in its place", async () => {
  const { map, text, note, idOf } = await openSelected(BODY, ["b1", "C"]);
  const taken = map.bulkSelectionText()!;
  // C1 comes along as part of C's branch and isn't counted by itself.
  expect(taken).toMatchObject({ text: "b1\n\n# C\n## C1", count: 2 });
  // The text taken belongs to the revision it was read from. Even an insertion far above it makes
  // it stale, and it has to be taken again.
  note.replaceRange(0, 0, "new\n");
  expect(map.bulkReplaceSelection(taken, "[[New]]")).toMatchObject({ status: "failed", reason: "stale-revision" });
  map.selectMany([idOf("b1"), idOf("C")]);
  expect(map.bulkReplaceSelection(map.bulkSelectionText(), "[[New]]")).toMatchObject({ status: "committed" });
  // The link stands where the first selected node was; the other one goes with its whole branch.
  expect(text()).toBe("new\n# A\n# B\n[[New]]\n\n- x\n- y\n# D\n");
  expect(map.getSnapshot().selectionIds).toEqual([]);
});

it("tells when a text comes back that went elsewhere, and can't take it out again", async () => {
  const { map, text } = await openSelected(BODY, ["A", "C"]);
  const takeBack = vi.fn();
  map.bulkReplaceSelection(map.bulkSelectionText(), "[[New]]", takeBack);
  map.undo();
  expect([text(), takeBack.mock.calls.length]).toEqual([BODY, 1]);
  // Redo leaves the note as it is: the text has been handed back, and taking it out again would
  // need the other place to take it in once more.
  map.redo();
  expect(text()).toBe(BODY);
});

it("hands out the text of the one node that is selected", async () => {
  const { map, idOf } = await openSelected(BODY, []);
  expect(map.bulkSelectionText()).toBeNull();
  map.select(idOf("C"));
  expect(map.bulkSelectionText()).toMatchObject({ text: "# C\n## C1", count: 1 });
});

it.each([
  [["In"], "# In\n\nleft", "## Out\n\nright"],
  [["In", "Out"], "# In\n\nleft\n\n## Out\n\nright", ""],
])("takes the text of columns, and leaves the columns whole: %s", async (selected, words, rest) => {
  // An empty `right` adds no line at all, as is expected when the texts of both columns are taken:
  // the link goes into the first, and the second keeps its marks with nothing between them.
  const columns = (left: string, right: string) =>
    `<!-- quimbel:columns-start v=1 id=r min=240 -->\n<!-- quimbel:column id=a width=1 -->\n${left}\n` +
    `<!-- quimbel:column id=b width=1 -->\n${right && `${right}\n`}<!-- quimbel:columns-end id=r -->\n`;
  const { map, text } = await openSelected(columns("# In\n\nleft", "## Out\n\nright"), selected);
  const taken = map.bulkSelectionText()!;
  expect(taken.text).toBe(words);
  map.bulkReplaceSelection(taken, "[[New]]");
  expect(text()).toBe(columns("[[New]]", rest));
});

it("deletes several nodes after one question, or none for text alone", async () => {
  const asked: unknown[] = [];
  // `push` gives the new length, so this notes the count it was asked about and agrees each time.
  const confirm = ({ count }: { readonly count?: number }) => asked.push(count) > 0;
  const { map, text, idOf } = await openSelected(BODY, ["- x", "C", "D"], { confirm });
  expect(await map.bulkDelete()).toMatchObject({ status: "committed", applied: 3 });
  // One question covers all three nodes. C1 goes with C but isn't in the count.
  expect([text(), asked]).toEqual(["# A\n# B\nb1\n\n- y\n", [3]]);
  map.selectMany([idOf("b1"), idOf("- y")]);
  await map.bulkDelete();
  expect([text(), asked.length]).toEqual(["# A\n# B\n", 1]);
  map.undo();
  map.undo();
  expect(text()).toBe(BODY);
});

it("deletes many headings in one write, and the others keep their places", async () => {
  const body = "# A\n\n# B\n\n## B1\n\n# Same\n\n# Same\n\nkept\n\n# D\n\n## D1";
  const { map, text, note, idOf } = await openSelected(body, ["A", "B", "D"], { confirm: () => true });
  // Two headings have the same label. `idOf` selects the first for deletion, and the second must
  // keep its id although it is then the only one with that name.
  const [, kept] = map.getSnapshot().model.nodes.filter(({ label }) => label === "Same");
  map.selectMany([...["A", "B", "D"].map(idOf), idOf("Same")]);
  let writes = 0;
  // Without `emitCurrent: false` the subscription itself could be counted as a write.
  note.subscribe(() => (writes += 1), { emitCurrent: false });
  expect(await map.bulkDelete()).toMatchObject({ status: "committed", applied: 4, skipped: 0 });
  expect([text(), writes]).toEqual(["# Same\n\nkept", 1]);
  expect(idOf("Same")).toBe(kept!.id);
  map.undo();
  expect(text()).toBe(body);
});

it("deletes many texts in one write", async () => {
  const { map, text, note } = await openSelected(BODY, ["b1", "- x", "- y"]);
  let writes = 0;
  note.subscribe(() => (writes += 1), { emitCurrent: false });
  expect(await map.bulkDelete()).toMatchObject({ status: "committed", applied: 3, skipped: 0 });
  expect([text(), writes]).toEqual(["# A\n# B\n# C\n## C1\n# D\n", 1]);
});

// Lists are numbered anew where an item leaves or arrives: behind "1. p", the former "3. r"
// becomes 2 and "q" becomes 3. Nested in "1. p", each line is indented by three spaces, the width
// of "1. ", so "y1" goes from two spaces to five.
it.each([
  ["C", "child-last", "1. p\n2. q\n\n# C\nb\n\nc\n- y\n  - y1\n1. r\n"],
  ["1. p", "after", "1. p\n\nb\n\nc\n\n- y\n  - y1\n2. r\n3. q\n\n# C\n"],
  ["1. p", "child-last", "1. p\n\n   b\n\n   c\n   - y\n     - y1\n   1. r\n\n2. q\n\n# C\n"],
] as const)("moves many texts in one write, as if one after another: to %s, %s", async (goal, placement, expected) => {
  const body = "# A\n\nb\n\nc\n\n- x\n- y\n  - y1\n\nz\n\n# B\n\n1. p\n2. q\n3. r\n\n# C\n";
  const labels = ["b", "c", "- y", "3. r"];
  const { map, text, note, idOf, selected } = await openSelected(body, labels);
  let writes = 0;
  note.subscribe(() => (writes += 1), { emitCurrent: false });
  const moved = map.bulkMove({ destination: idOf(goal), placement });
  expect(moved).toMatchObject({ status: "committed", applied: 4, skipped: 0 });
  expect(text()).toBe(`# A\n\n- x\n\nz\n\n# B\n\n${expected}`);
  expect([writes, selected().length]).toEqual([1, 4]);
  map.undo();
  expect(text()).toBe(body);
});

it("keeps what was written when a later write fails, as one step of undo", async () => {
  const { map, text, idOf, note, world } = await openSelected(BODY, ["A", "- x"]);
  const target = { destination: idOf("D"), placement: "after" } as const;
  // The first change of the note makes the vault read-only, so exactly one write gets through. The
  // result shows that "- x" is moved before the heading A.
  const stop = note.subscribe(() => world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" }), {
    emitCurrent: false,
  });
  // Something was written, so the status is "committed" and the error comes with it.
  expect(map.bulkMove(target)).toMatchObject({ status: "committed", applied: 1, error: expect.any(Error) });
  expect(text()).toBe("# A\n# B\nb1\n\n- y\n# C\n## C1\n# D\n- x\n");
  expect(map.getSnapshot()).toMatchObject({ selectionIds: [], error: expect.any(Error) });
  stop();
  // Undo writes to the note as well, so writing has to be allowed again first.
  world.setAuthority({ status: "writable", readOnly: false, reason: null });
  map.undo();
  expect(text()).toBe(BODY);
});
