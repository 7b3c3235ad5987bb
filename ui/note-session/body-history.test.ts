/*
 * Edits the text of an open note both as its user and as somebody else, and checks what undo and
 * redo make of it. What tells the two apart is the origin of an edit: with that of the history it
 * becomes a step, with another one or none it counts as a change by others. The first cases cover
 * steps, groups, limits and the end of the lease. The later ones mix own and foreign edits in the
 * same words, lines and links, where undo has to take back the user's part without damaging the
 * rest.
 */
import { expect, it, vi } from "vitest";
import type { Text as YText } from "yjs";
import { MAX_HISTORY_ENTRIES } from "./limits";
import { TestWorld } from "./test-world";

/**
 * The returned type() replaces the whole body as an edit of the user, and hands on whether that
 * changed anything. Calling replaceBody on the lease without the origin plays the part of another
 * editor.
 */
async function openWithHistory(text: string) {
  const world = new TestWorld(text);
  const lease = await world.open();
  const history = lease.createBodyHistory();
  const type = (next: string) => history.captureMutation(() => lease.replaceBody(next, { origin: history.origin }));
  return { world, lease, history, type, body: () => lease.getCurrent().body };
}

it("undoes its own edits and leaves those of others", async () => {
  const { world, lease, history, type, body } = await openWithHistory("a b");
  type("a1 b");
  // The same text again changes nothing and so adds no step, or the single undo below wouldn't
  // empty the history.
  expect(type("a1 b")).toBe(false);
  lease.replaceBody("a1 b2");
  // The file is written from the old text, without the 1 and the 2, so it has to be merged with
  // the edits that are already open.
  await world.writeOutside("a b outside");
  const { undoGroupId } = history.getAvailability();
  expect(history.undo()).toEqual({ groupId: undoGroupId });
  expect(body()).not.toContain("1");
  expect(body()).toContain("2");
  // The step keeps its id when it goes over to the redo side, and still has it when it comes back.
  expect(history.getAvailability()).toMatchObject({ hasUndo: false, hasRedo: true, redoGroupId: undoGroupId });
  expect(history.undo()).toEqual({ groupId: null });
  expect(history.redo()).toEqual({ groupId: undoGroupId });
  expect(history.getAvailability().undoGroupId).toBe(undoGroupId);
  expect(body()).toContain("a1");
  history.undo();
  // A new edit of the user ends the chance to redo.
  type("new");
  expect(history.getAvailability().hasRedo).toBe(false);
});

it("undoes a labelled group in one step", async () => {
  const { history, type, body } = await openWithHistory("0");
  type("1");
  const group = history.beginGroup("Move");
  // Refused while the group is open, since its step could still grow.
  expect(() => history.undo()).toThrow(expect.objectContaining({ reason: "group-open" }));
  type("2");
  type("3");
  history.endGroup(group);
  type("4");
  history.undo();
  expect(history.getAvailability()).toMatchObject({ undoGroupId: group, undoLabel: "Move" });
  // The 4 came after the group and was undone first. The group then goes from 3 straight to 1,
  // past the 2.
  expect([history.undo().groupId, body()]).toEqual([group, "1"]);
  history.undo();
  expect(body()).toBe("0");
});

it("undoes words to the last letter that were deleted, brought back and changed since", async () => {
  const { history, type, body } = await openWithHistory("a");
  type("a one two three");
  type("a");
  // The words come back as a copy of the deleted ones. The two edits after this one change that
  // copy, so the first step must later find all its pieces, or some letters would be left over.
  history.undo();
  type("a one three");
  type("a e three");
  const undone = [];
  while (history.undo().groupId) undone.push(body());
  expect(undone).toEqual(["a one three", "a one two three", "a"]);
  const redone = [];
  while (history.redo().groupId) redone.push(body());
  expect(redone).toEqual(["a one two three", "a one three", "a e three"]);
});

it("has nothing to undo of a group that took back its own words", async () => {
  const { history, type, body } = await openWithHistory("0");
  type("01");
  const group = history.beginGroup("Type");
  // All that was typed in the group is deleted again by its end, and nothing from before it was
  // touched, so the group leaves no step.
  for (const text of ["012", "01 234", "01 3", "01"]) type(text);
  history.endGroup(group);
  expect(history.getAvailability().undoGroupId).not.toBe(group);
  const retyped = history.beginGroup("Type again");
  // The text ends as it began here too, but the old 1 was deleted and a new one typed. That is a
  // real change, so this group stays and can be undone.
  for (const text of ["0", "01"]) type(text);
  history.endGroup(retyped);
  expect([history.undo().groupId, body()]).toEqual([retyped, "01"]);
  history.undo();
  expect(body()).toBe("0");
});

it("offers nothing on a note that can only be read, and ends with its lease", async () => {
  const { world, lease, history, type } = await openWithHistory("a");
  type("b");
  world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
  // The step is kept though it can't be used, and would be on offer again if the note became
  // writable.
  expect(history.getAvailability()).toMatchObject({ canUndo: false, hasUndo: true });
  expect(() => history.undo()).toThrow(expect.objectContaining({ code: "note-body-history.read-only" }));
  const heard = vi.fn();
  // Without emitCurrent the listener isn't called at once, so the one call that is heard has to be
  // that of the release.
  history.subscribe(heard, { emitCurrent: false });
  await lease.release();
  expect(heard.mock.calls.map(([{ released }]) => released)).toEqual([true]);
  expect(() => history.undo()).toThrow(expect.objectContaining({ reason: "released" }));
});

it("forgets the oldest steps first", async () => {
  const { history, type, body } = await openWithHistory("");
  for (let step = 1; step <= MAX_HISTORY_ENTRIES + 5; step += 1) type(`${step}`);
  let undone = 0;
  while (history.undo().groupId) undone += 1;
  // Five steps too many were typed, so the five oldest are gone. Undo ends at the text that the
  // fifth one left, not at the empty note.
  expect([undone, body()]).toEqual([MAX_HISTORY_ENTRIES, "5"]);
});

it("carries words along that were typed into a text since it was moved", async () => {
  const before = "# A\na1\n\n# B\nb1\nb2\nb3\nb4\n";
  const after = "# B\nb1\nb2\nb3\nb4\n# A\na1\n\n";
  const { lease, history, body } = await openWithHistory(before);
  lease.transact(
    (text) => {
      // The first eight characters are the section A with its blank line. Cutting and inserting
      // them in one transaction makes a single step that can be recognised as a move.
      text.delete(0, 8);
      text.insert(text.length, "# A\na1\n\n");
    },
    { origin: history.origin },
  );
  expect(body()).toBe(after);
  const typed = after.replace("# A\na1\n\n", "# All\nfirst a1 and more\nnew line\n\n").replace("b2", "b2!");
  // Somebody rewrites the moved section and also touches b2, which never moved. Undo has to take
  // the first along and leave the second where it is.
  lease.replaceBody(typed);
  const kept = before.replace("# A\na1\n\n", "# All\nfirst a1 and more\nnew line\n\n").replace("b2", "b2!");
  // Every undo and redo makes new copies of the text, so what is known of the move has to pass
  // from step to step for more than one round.
  for (let times = 0; times < 3; times += 1) {
    history.undo();
    expect(body()).toBe(kept);
    history.redo();
    expect(body()).toBe(typed);
  }
});

it.each([
  ["at its end", "# A1"],
  ["in its midst", "# 1A"],
])("carries words along that were typed %s, also when all was deleted and brought back since", async (_, typed) => {
  const before = "# B\n\n# A\n\n# A\n";
  const { lease, history, type, body } = await openWithHistory(before);
  lease.transact(
    (text) => {
      // Moves the first of two equal headings to the top. The other one stays at the end, where it
      // could be mistaken for the moved one.
      text.delete(5, 5);
      text.insert(0, "# A\n\n");
    },
    { origin: history.origin },
  );
  lease.replaceBody(body().replace("# A", typed));
  // Deletes everything, so the first undo has to bring back the moved heading with the foreign
  // words before the second can undo the move.
  type("");
  for (const expected of [`${typed}\n\n# B\n\n# A\n`, `# B\n\n${typed}\n\n# A\n`]) {
    history.undo();
    expect(body()).toBe(expected);
  }
});

it("leaves words in their place that were brought back behind a moved text, when the move is undone", async () => {
  const before = "Buy milk, eggs and bread";
  const { lease, history, body } = await openWithHistory(before);
  const cut = (text: YText) => text.delete(10, 4);
  // The first step moves eggs to the front, the second deletes the word Buy and its blank, which
  // now follow directly.
  const steps = [(text: YText) => [cut(text), text.insert(0, "eggs")], (text: YText) => text.delete(4, 4)];
  for (const step of steps) lease.transact((text) => void step(text), { origin: history.origin });
  expect(body()).toBe("eggsmilk,  and bread");
  history.undo();
  // Buy is now a newer copy right behind the moved word, just like something typed there. Taken
  // for that, it would go back along with eggs and the next undo would give: milk, eggsBuy  and
  // bread.
  expect(body()).toBe("eggsBuy milk,  and bread");
  history.undo();
  expect(body()).toBe(before);
});

it.each([
  ["great day", "great day", "ok", ""],
  ["great!", "great!", "ok!", "!"],
  ["see\na great day\nend", "great", "bad", "see\na  day\nend"],
  ["it", "it", "ok", ""],
])("brings back all of %j, also when others have deleted what took its place", async (before, old, own, others) => {
  const { lease, history, type, body } = await openWithHistory(before);
  type(before.replace(old, own));
  // Nothing that the user typed is left by now, yet the step still has deleted words to restore
  // and must not be passed over.
  lease.replaceBody(others);
  history.undo();
  expect(body()).toBe(before);
});

// A word that others have worked on stays whole, even its letters by the user: from Fridya, mended
// to Friday, undo leaves Friday and not just the mended letters. A blank ends the word, so of milk
// now only the second half remains.
it.each([
  ["mended", "on Fridya at noon", "on Friday at noon", "Friday"],
  ["written on", "Buy milk", "Buy milkshake", "milkshake"],
  ["begun anew", "Boil water", "Parboil water", "Parboil"],
  ["parted by a blank", "Buy milk", "Buy milk now", " now"],
])("leaves a word whole that others have %s since", async (_, own, theirs, left) => {
  const { lease, history, type, body } = await openWithHistory("# Plan\n");
  type(`# Plan\n${own}`);
  lease.replaceBody(`# Plan\n${theirs}`);
  history.undo();
  expect(body()).toBe(`# Plan\n${left}`);
  history.redo();
  expect(body()).toBe(`# Plan\n${theirs}`);
});

it.each([
  ["behind its end", "\n- new", "- a\n- new item\n- b", "- a\n item\n- b"],
  ["before its end", "\n- new", "- a\n- my new\n- b", "- a\nmy \n- b"],
  ["on an empty one", "\n\n", "- a\n\nwords\n- b", "- a\nwords\n- b"],
])(
  "leaves words on a line of their own that others have written into an undone one, %s",
  async (_, own, theirs, left) => {
    const { lease, history, body } = await openWithHistory("- a\n- b");
    // Position 3 is the end of the first item, so the user's text begins with the line break. Undo
    // has to leave that break if others wrote on the new line, or their words would run into the
    // item: - a item.
    lease.replaceRange(3, 3, own, { origin: history.origin });
    lease.replaceBody(theirs);
    history.undo();
    expect(body()).toBe(left);
    history.redo();
    expect(body()).toBe(theirs);
  },
);

it.each([
  ["typed at once", ["see [[Road]]"], ["see [[Street]]", ""]],
  ["with an alias, and a path", ["[[Road|there]] [a](Road.md)"], ["[[Street|there]] [a](Street.md)", ""]],
  ["in a line with a mark", ["see [[Road]]\n"], ["see [[Street]] <!--^=abcdefgh-->\n", ""]],
  ["finished from a list", ["see [[Ro", "ad]] "], ["see [[Street]] ", "see [[", ""]],
])("leaves no bare name of a link whose note was renamed: %s", async (_, typed, undone) => {
  const { lease, history, body } = await openWithHistory("\nNext [[Road]]");
  // Follows the end of what was typed, so that the second part of a link joins the first and makes
  // a step of its own.
  let at = 0;
  for (const words of typed) {
    lease.replaceRange(at, at, words, { origin: history.origin });
    at += words.length;
  }
  // Only one row expects a mark. In the others this is empty and the last replacement below adds
  // nothing.
  const mark = undone[0]!.match(/ <!--.*-->/)?.[0] ?? "";
  const renamed = body()
    .replaceAll("Road", "Street")
    .replace(/(?<=\]\])(?=\n\n)/, mark);
  // Changes the name within the user's own words under a foreign origin. By the rule for words
  // that others have mended, Street would outlive the link around it.
  lease.replaceBody(renamed, { origin: "merge" });
  const seen = [body()];
  while (history.undo().groupId) seen.push(body());
  expect(seen).toEqual(undone.map((text) => `${text}\nNext [[Street]]`));
  while (history.redo().groupId);
  expect(body()).toBe(renamed);
});

// Nobody else wrote on this line, so its break goes too and no empty line remains.
it("takes a line with a link back together with its line break", async () => {
  const { lease, history, body } = await openWithHistory("One");
  lease.replaceRange(3, 3, "\n[[Road]]", { origin: history.origin });
  history.undo();
  expect(body()).toBe("One");
});

// The columns are the text before, after the user's deletion, after the edit of others and after
// undo. Where others have restored the words, undo must not double them. Other words in the gap
// don't count as that, so Bread comes back in front of Butter.
it.each([
  ["the same words", "Milk. Bread. Eggs.", "Milk.  Eggs.", "Milk. Bread. Eggs.", "Milk. Bread. Eggs."],
  ["words with the blank before them", "Milk. Bread. Eggs.", "Milk. Eggs.", "Milk. Bread. Eggs.", "Milk. Bread. Eggs."],
  ["a line", "Milk\nBread\nEggs", "Milk\nEggs", "Milk\nBread\nEggs", "Milk\nBread\nEggs"],
  [
    "words that were written over",
    "Milk. Bread. Eggs.",
    "Milk. Buns. Eggs.",
    "Milk. Bread. Eggs.",
    "Milk. Bread. Eggs.",
  ],
  ["other words", "Milk. Bread. Eggs.", "Milk.  Eggs.", "Milk. Butter Eggs.", "Milk. Bread.Butter Eggs."],
])("brings nothing back that others have put back already: %s", async (_, before, typed, theirs, after) => {
  const { lease, history, type, body } = await openWithHistory(before);
  type(typed);
  lease.replaceBody(theirs, { origin: "external" });
  history.undo();
  expect(body()).toBe(after);
});
