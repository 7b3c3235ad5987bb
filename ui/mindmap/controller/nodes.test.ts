/*
 * Runs the map's commands on headings, blocks of text and branch colours against a test note, and
 * compares the text, the selection and the results. Most cases issue a command through the map,
 * then undo it to see that exactly one step comes back. Some change the note directly between two
 * calls, which stands for typing elsewhere while a command waits or after it is done.
 */
import { expect, it } from "vitest";
import { openTestMap } from "./test-map";

/**
 * Aims, Near and Ways have anchors, so their ids can be written out, as in "anchor:aims"; Train
 * and Ship have none. Aims holds two paragraphs, which the block tests swap and move.
 */
const BODY = "# Aims <!--mm:aims-->\nWhy.\n\nHow.\n## Near <!--mm:near-->\n# Ways <!--mm:ways-->\n## Train\n## Ship\n";

const accept = { confirm: () => true };

it("writes a plan without the mouse: child, sibling, deeper, and one undo for each", async () => {
  const { map, text, note, bodyHistory, journal } = await openTestMap("");
  // The id in the label session is "anchor:" and the anchor's own id; slice(7) cuts off the prefix
  // so that the marker can be found in the note. The title goes in just before that marker.
  const name = (title: string) => {
    // As the label's editor writes it, within the step that created the heading.
    const at = text().indexOf(`<!--mm:${map.getSnapshot().labelEdit!.id.slice(7)}-->`);
    note.replaceRange(at, at, `${title} `, { origin: bodyHistory.origin });
    map.endLabelEdit();
    return map.getSnapshot().selectedId!;
  };
  expect(await map.create({ source: "map:root", relation: "child" })).toMatchObject({ status: "committed" });
  const plan = name("Plan");
  await map.create({ source: plan, relation: "child" });
  const one = name("One");
  await map.create({ source: one, relation: "sibling" });
  const two = name("Two");
  // Two was a sibling of One and becomes its child, so its heading goes from level two to level
  // three.
  expect(await map.move({ source: two, destination: one, placement: "child-last" })).toMatchObject({
    ok: true,
    id: two,
  });
  // New headings get generated ids, so the markers are stripped before the outline is compared.
  const words = () => text().replace(/ <!--mm:\w+-->/g, "");
  expect(words()).toMatch(/^# Plan\n+## One\n+### Two\n*$/);
  // Enter, and then a second thought.
  const before = text();
  // Ending the edit without a title removes the new heading, and the selection falls back to the
  // sibling before it, which is Two.
  await map.create({ source: two, relation: "sibling" });
  map.endLabelEdit();
  expect([text(), map.getSnapshot().selectedId]).toEqual([before, two]);
  // Or an undo, which takes back no more than that.
  await map.create({ source: two, relation: "sibling" });
  // The label is still open here, so the undo has to deal with an unfinished step.
  map.undo();
  expect([text(), map.getSnapshot().selectedId]).toEqual([before, two]);
  // The move is on top again: neither abandoned creation has left a step of its own.
  expect(journal.getAvailability().undoLabel).toBe("Move heading");
  map.undo();
  expect(words()).toMatch(/^# Plan\n+## One\n+## Two\n*$/);
  // Three steps remain, one for each creation together with its title.
  for (let step = 0; step < 3; step += 1) map.undo();
  expect(text()).toBe("");
});

it("shows a new heading below a folded one", async () => {
  const { map, idOf, labels } = await openTestMap(BODY);
  map.toggleCollapse(idOf("Aims"));
  await map.create({ source: idOf("Aims"), relation: "child", title: "New" });
  // Near is listed as well, which shows that Aims itself was unfolded and not just the new heading
  // added.
  expect(labels()).toEqual(expect.arrayContaining(["Near", "New"]));
  expect(map.getSnapshot().labelEdit).toMatchObject({ id: idOf("New"), created: true });
});

it("deletes a section once the person agrees, and not if the note changes meanwhile", async () => {
  // One answer for each deletion below: declined, accepted after the note has changed, and
  // accepted.
  const answers = [() => false, () => true, () => true];
  const confirm = () => answers.shift()!();
  const { map, note, idOf, text } = await openTestMap(BODY, { confirm });
  expect(await map.deleteNode(idOf("Ways"))).toMatchObject({ status: "cancelled", reason: "cancelled" });
  // Not awaited on purpose: deleteNode runs as far as its wait for the answer, which leaves room
  // to change the note while pending is "confirm".
  const deleting = map.deleteNode(idOf("Ways"));
  expect(map.getSnapshot().pending).toBe("confirm");
  note.replaceRange(0, 0, "x\n");
  // moveBlock looks for its block before it begins a command, so an unknown id is reported as such
  // even while a question is open.
  expect(map.moveBlock("preview:x")).toMatchObject({ reason: "not-a-block" });
  // A heading move does begin a command, and is ignored as long as the question is pending.
  expect(await map.move({ source: idOf("Train"), destination: idOf("Ship"), placement: "after" })).toMatchObject({
    status: "ignored",
  });
  expect(await deleting).toMatchObject({ status: "cancelled", reason: "stale-revision" });
  expect(await map.deleteNode(idOf("Ways"))).toMatchObject({ status: "committed", id: "anchor:aims" });
  expect(text()).toBe(`x\n${BODY.slice(0, BODY.indexOf("# Ways"))}`);
  // The undo brings back the section and leaves the "x" line, which was not part of the deletion.
  map.undo();
  expect(text()).toBe(`x\n${BODY}`);
});

it("moves, and refuses what was dragged over another text", async () => {
  const { map, idOf, text, labels } = await openTestMap(BODY);
  // Kept from before the move, to be passed later as the revision of an outdated drag.
  const { revision } = map.getSnapshot().source;
  map.toggleCollapse(idOf("Ways"));
  const move = { source: idOf("Near"), destination: idOf("Ways"), placement: "child-last" } as const;
  expect(map.canMove(move)).toMatchObject({ ok: true });
  // Source and destination are both Ways here, and a heading can't go below itself.
  expect(map.canMove({ ...move, source: idOf("Ways") })).toMatchObject({ ok: false });
  expect(await map.move(move)).toMatchObject({ status: "committed" });
  expect(text()).toMatch(/## Ship\n+## Near <!--mm:near-->\n$/);
  // Ways was folded; Train shows again because the move unfolds the new parent.
  expect(labels()).toContain("Train");
  expect(await map.move({ ...move, expectedRevision: revision })).toMatchObject({ status: "cancelled" });
});

it("moves and deletes blocks of text", async () => {
  const { map, idOf, text, labels } = await openTestMap(BODY);
  map.toggleStackText(idOf("Aims"));
  // Why. is the first block under Aims, so there is no sibling above to change places with.
  expect(map.moveBlock(idOf("Why."), "up")).toMatchObject({ status: "noop", reason: "no-target" });
  expect(map.moveBlock(idOf("Why."))).toMatchObject({ status: "committed", id: idOf("Why.") });
  expect(text()).toBe(BODY.replace("Why.\n\nHow.", "How.\n\nWhy."));
  // The destination is a heading this time, so the block leaves Aims and becomes text under Train.
  const move = { source: idOf("Why."), destination: idOf("Train"), placement: "child-last" } as const;
  expect(await map.move(move)).toMatchObject({ status: "committed" });
  expect(text()).toContain("## Train\nWhy.\n## Ship");
  expect(labels()).toContain("Why.");
  expect(map.getSnapshot().selectedId).toBe(idOf("Why."));
  expect(await map.deleteNode(idOf("Why."))).toMatchObject({ status: "committed" });
  // With the block gone, the heading that held it is selected.
  expect(map.getSnapshot().selectedId).toBe(idOf("Train"));
  // Undoes the deletion, the move to Train and the swap, in that order.
  for (let step = 0; step < 3; step += 1) map.undo();
  expect(text()).toBe(BODY);
});

it("makes text of a heading, but not of the first", async () => {
  const { map, idOf, text } = await openTestMap(
    BODY.replace("## Train", "## **Train** <!--^=linkedto--> <!--mm:tr-->"),
  );
  // Text belongs to the heading above it, and the first heading has none.
  expect(map.makeText(idOf("Aims"))).toMatchObject({ status: "failed", reason: "no-heading-above" });
  const made = map.makeText(idOf("**Train**"));
  // The heading marks and the anchor go, while the bold marks and the link comment stay with the
  // words.
  expect(text()).toContain("# Ways <!--mm:ways-->\n**Train** <!--^=linkedto-->\n## Ship");
  expect([map.getSnapshot().selectedId, made.id]).toEqual([idOf("**Train**"), idOf("**Train**")]);
});

// Blank lines are put in just where Markdown would join the words to a neighbour. A plain line
// would continue the paragraph or list item above, and "---" directly below would turn the
// paragraph into a heading. A list item below starts a block of its own and needs no gap.
it.each([
  ["words", "# A\na\n## T\nb\n", "# A\na\n\nT\n\nb\n"],
  ["a list and a rule", "# A\n- a\n## T\n---", "# A\n- a\n\nT\n\n---"],
  ["nothing that it would join", "# A\n\n## T\n- b", "# A\n\nT\n- b"],
])("makes a paragraph of its own of a heading beside %s", async (_, body, expected) => {
  const { map, idOf, text } = await openTestMap(body);
  const made = map.makeText(idOf("T"));
  expect(text()).toBe(expected);
  expect(made.id).toBe(idOf("T"));
  map.undo();
  // The same conversion through the bulk command has to give the same text and keep the block
  // selected.
  map.selectMany([idOf("T")]);
  expect(map.bulkConvert("text")).toMatchObject({ applied: 1 });
  expect([text(), map.getSnapshot().selectionIds]).toEqual([expected, [idOf("T")]]);
});

// The colour goes into the first marker, or into a new one placed before a block id or link
// comment. In the fourth case the second marker loses its colour, so the line carries just one.
it.each([
  ["# A", /^# A <!--mm:\w{8} bg=#aabbcc-->$/],
  ["# A  ", /^# A <!--mm:\w{8} bg=#aabbcc-->$/],
  ["# A <!--mm:ab-->", /^# A <!--mm:ab bg=#aabbcc-->$/],
  ["# A <!--mm:ab--> <!--mm:cd bg=#ff0000-->", /^# A <!--mm:ab bg=#aabbcc--> <!--mm:cd-->$/],
  ["# A  ^id", /^# A <!--mm:\w{8} bg=#aabbcc--> {2}\^id$/],
  ["# A <!--^=linkedto-->", /^# A <!--mm:\w{8} bg=#aabbcc--> <!--\^=linkedto-->$/],
])("colours a branch: %s", async (line, expected) => {
  // The line ends with a carriage return too, which shows that the edit stays inside the heading's
  // range.
  const { map, text } = await openTestMap(`${line}\r\ntext\r\n`, accept);
  map.select(map.getSnapshot().model.nodes[1]!.id);
  const coloured = map.setBranchColor(undefined, "#AABBCC");
  expect(text().split(/\r?\n/)[0]).toMatch(expected);
  expect(map.getSnapshot().model.nodes[1]).toMatchObject({ id: map.getSnapshot().selectedId, color: "#aabbcc" });
  expect(coloured.id).toBe(map.getSnapshot().selectedId);
  // The colour was stored in lower case, so asking for it again changes nothing.
  expect(map.setBranchColor(undefined, "#aabbcc")).toMatchObject({ status: "noop", reason: "no-change" });
  // A colour name is not taken over: the call removes the colour that was there.
  expect(map.setBranchColor(undefined, "red")).toMatchObject({ status: "applied" });
  expect(text()).not.toContain("bg=");
});

// Undo has to reverse the move itself and not put back the old text as a whole, or the words typed
// since would be lost.
it.each([
  ["the section that moved", "How.", "How. Soon"],
  ["one that stayed where it was", "## Ship", "## Ship and boat"],
  ["the last line of the note", "Near", "Near by"],
  ["a heading that got another level", "## Train", "## Night train"],
])("undoes a move, and leaves words where they belong that were typed since: in %s", async (_, before, after) => {
  const { map, text, note } = await openTestMap(BODY.trimEnd());
  // Train gets another level when Ways goes below Aims, from two to three marks. The other cases
  // move Aims behind Ways, which puts Near on the last line.
  const [source, destination] = before === "## Train" ? ["anchor:ways", "anchor:aims"] : ["anchor:aims", "anchor:ways"];
  const placement = before === "## Train" ? "child-last" : "after";
  await map.move({ source, destination, placement });
  const moved = text();
  expect(moved).not.toBe(BODY.trimEnd());
  const at = moved.indexOf(before.replace("## Train", "Train"));
  const [old, typed] = before === "## Train" ? ["Train", "Night train"] : [before, after];
  note.replaceRange(at, at + old.length, typed);
  map.undo();
  expect(text()).toBe(BODY.trimEnd().replace(before, after));
  // Redo repeats the move on the text as it now stands, so the typed words survive that as well.
  map.redo();
  expect(text()).toBe(moved.replace(old, typed));
});
