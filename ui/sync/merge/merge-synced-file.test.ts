/*
 * Checks `mergeSyncedFile` from the outside: whole texts go in, and a whole text or a conflict
 * comes out. `outcomeOf` encodes a base, our version and their version into a request and runs the
 * merge; `merge` then shows the decoded text of the outcome, and `clashes` the names of the values
 * on which both sides disagreed. Where a text is expected, the tables of cases merge a second time
 * with the sides exchanged, since two devices see the same pair from opposite ends and should
 * arrive at the same file. Later tests feed merged texts back in, to see that clash blocks neither
 * nest nor repeat lines. The cases share no state, so their order is free.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { projectCalendarEventNote } from "../../records/calendar/event-note";
import { parseClashBlocks } from "../../records/editor/clash-blocks";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import { mergeSyncedFile } from "./merge-synced-file";

/**
 * Fills the place of the handwriting merger that `mergeSyncedFile` takes as an argument. It
 * answers with a conflict that carries their bytes, so a case that reached it by mistake would
 * show the reason `ink` instead of a text.
 */
const noInk: HandwritingMerger = {
  check: () => null,
  merge: ({ theirs }) => ({ kind: "conflict", reason: "ink", conflictBytes: theirs }),
};
const encode = (text: string) => new TextEncoder().encode(text);
/**
 * A base of `null` stands for one that nobody knows: the request then has empty bytes and
 * `isBaseUnknown` set. An empty string gives the same empty bytes but counts as a known base, so
 * the two can lead to different outcomes and must not be exchanged in a case.
 */
const outcomeOf = (path: string, base: string | null, ours: string, theirs: string) => {
  const request = {
    path,
    base: encode(base ?? ""),
    ours: encode(ours),
    theirs: encode(theirs),
    isBaseUnknown: base === null,
  };
  // `acceptedIncoming` is set here for every case, so the expected texts below hold for that
  // setting.
  return mergeSyncedFile({ ...request, acceptedIncoming: true }, noInk);
};
/**
 * Gives back the whole outcome if it is a conflict. An expectation of `undefined`, meaning that
 * nothing clashed, therefore fails on a conflict instead of passing by accident.
 */
const clashes = (...versions: Parameters<typeof outcomeOf>) => {
  const outcome = outcomeOf(...versions);
  return outcome.kind === "clean" ? outcome.clashes : outcome;
};
/**
 * Gives a text for a clean outcome and the outcome itself for a conflict, so that one column of a
 * table can expect either. Callers that need a text cast the result, and a conflict then fails at
 * their next step or comparison.
 */
const merge = (...versions: Parameters<typeof outcomeOf>) => {
  const outcome = outcomeOf(...versions);
  // With `ignoreBOM` the decoder leaves a byte-order mark in the text. Without it the mark would
  // be dropped silently, and the case about that mark could not tell whether the merge had kept
  // it.
  return outcome.kind === "clean" ? new TextDecoder("utf-8", { ignoreBOM: true }).decode(outcome.bytes) : outcome;
};
/**
 * Matches a conflict by its exact reason, while any byte array will do for `conflictBytes`.
 */
const conflict = (reason: string) => ({ kind: "conflict", reason, conflictBytes: expect.any(Uint8Array) });
/**
 * The header has to be empty or end with a line break, as the closing `---` follows it directly.
 * Each text made here has the id `a`; a case that needs another id or none writes its header out.
 */
const note = (header: string, body: string) => `---\nid: a\n${header}---\n${body}`;

// The columns are name, base, ours, theirs and the expected text or conflict. Some results are
// worked out rather than picked: a recipe cooked 3 times that stands at 4 here and 5 there gets 3
// + 1 + 2 = 6, and one whose count of 1 was removed here and raised to 2 there gets 1 - 1 + 1 = 1.
// Times are compared as moments: 12:00+01:00 is 11:00Z, hence later than 10:00Z, and is kept as it
// was written.
it.each<[string, string | null, string, string, unknown]>([
  [
    "properties, tags and text",
    note("title: Plan\nupdated: 2024-05-01T10:00:00Z\ntags: [a, b]\n", "\nOne\n\nTwo\n"),
    note("title: Plan\nupdated: 2024-05-02T10:00:00Z\ntags: [a, c]\n", "\nOne more\n\nTwo\n"),
    note("title: Road\nupdated: 2024-05-02T12:00:00+01:00\ntags: [b, d]\n", "\nOne\n\nTwo, too\n"),
    note("title: Road\nupdated: 2024-05-02T12:00:00+01:00\ntags: [c, d]\n", "\nOne more\n\nTwo, too\n"),
  ],
  [
    "headers with remarks, quotes and an order of their own",
    note("b: 'x' # why\nupdated: 2024-05-01T10:00:00Z\na: 1\n", "t\n"),
    note("b: 'x' # why\nupdated: 2024-05-02T10:00:00Z\n# mine\na: 1\n", "t\n"),
    note("b: 'x' # why\nupdated: 2024-05-03T10:00:00Z\na: 1\nnested:\n  deep: 007\n", "t\n"),
    note("b: 'x' # why\nupdated: 2024-05-03T10:00:00Z\n# mine\na: 1\nnested:\n  deep: 007\n", "t\n"),
  ],
  [
    "a remark and hours beside the time of the last change",
    note("updated: 2024-05-01T10:00:00Z\na: 1\nmon:\n  open: 9\n", "t\n"),
    note("updated: 2024-05-02T10:00:00Z\ntue:\n  open: 10\na: 1 # why\nmon:\n  open: 9\n", "t\n"),
    note("updated: 2024-05-03T10:00:00Z\na: 1\nmon:\n  open: 9\n", "u\n"),
    note("updated: 2024-05-03T10:00:00Z\ntue:\n  open: 10\na: 1 # why\nmon:\n  open: 9\n", "u\n"),
  ],
  [
    "hours and an empty property beside another one that changed",
    note("a: 1\nb: 1\nmon:\n  open: 9\n", "t\n"),
    note("a: 1\ntue:\n  open: 9\n# soon\ndue:\nb: 1\nmon:\n  open: 9\n", "t\n"),
    note("a: 2\nb: 2\nmon:\n  open: 9\n", "t\n"),
    note("a: 2\ntue:\n  open: 9\n# soon\ndue:\nb: 2\nmon:\n  open: 9\n", "t\n"),
  ],
  [
    "two days with the same hours, and a property that one side removed",
    note("a: 1\nold:\n", "t\n"),
    note("a: 1\ntue:\n  open: 9\n", "t\n"),
    note("a: 1\nold:\nwed:\n  open: 9\n", "t\n"),
    note("a: 1\nwed:\n  open: 9\ntue:\n  open: 9\n", "t\n"),
  ],
  [
    "the hours of one day, whose like went with another day",
    note("a: 1\nmon:\n  open: 9\n", "t\n"),
    note("a: 1\n", "t\n"),
    note("a: 1\nmon:\n  open: 9\ntue:\n  open: 9\n", "t\n"),
    note("a: 1\ntue:\n  open: 9\n", "t\n"),
  ],
  [
    "the hours of one day, which changed on another day",
    note("mon:\n  open: 9\n", "t\n"),
    note("mon:\n  open: 8\n", "t\n"),
    note("mon:\n  open: 9\ntue:\n  open: 9\n", "t\n"),
    note("mon:\n  open: 8\ntue:\n  open: 9\n", "t\n"),
  ],
  [
    "a property that both added at different places",
    note("a: 1\nb: 1\n", "t\n"),
    note("a: 1\nc: 1\nb: 1\n", "t\n"),
    note("c: 1\na: 1\nb: 1\n", "t\n"),
    note("c: 1\na: 1\nb: 1\n", "t\n"),
  ],
  ["a file whose line ends changed", "a b\nc\n", "a b\r\nc\r\n", "a x\nc\n", "a x\r\nc\r\n"],
  [
    "different cells of a column, each wider than all others",
    "| a   | b   |\n| --- | --- |\n| 1   | 2   |\n| 3   |     |\n",
    "| a    | b   |\n| ---- | --- |\n| 1111 | 2   |\n| 3    |     |\n",
    "| a     | b   |\n| ----- | --- |\n| 1     | 2   |\n| 33333 |     |\n",
    "| a   | b   |\n| --- | --- |\n| 1111 | 2 |\n| 33333 | |\n",
  ],
  [
    "rows that both added to a table that links lead to",
    "| a | b |\n| --- | --- |\n| 1 | 2 | <!--^=abcdefgh-->\n\nt\n",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n| 3 | | <!--^=abcdefgh-->\n\nt\n",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n| 4 | | <!--^=abcdefgh-->\n\nt\n",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n| 3 | |\n| 4 | | <!--^=abcdefgh-->\n\nt\n",
  ],
  [
    "a column that was added here, and a row and a cell there",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n",
    "| a | new | b |\n| --- | --- | --- |\n| 1 | x | 2 |\n",
    "| a | b |\n| --- | --- |\n| 1 | 22 |\n| 3 | 4 |\n",
    "| a | new | b |\n| --- | --- | --- |\n| 1 | x | 22 |\n| 3 |  | 4 |\n",
  ],
  [
    "a column that was removed here, and another cell that changed there",
    "| a | b | c |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n",
    "| a | c |\n| --- | --- |\n| 1 | 3 |\n| 4 | 6 |\n",
    "| a | b | c |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | 66 |\n",
    "| a | c |\n| --- | --- |\n| 1 | 3 |\n| 4 | 66 |\n",
  ],
  [
    "a column that was removed here, and a row there that has something in it",
    "| a | b | c |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n",
    "| a | c |\n| --- | --- |\n| 1 | 33 |\n",
    "| a | b | c |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n",
    "| a | b | c |\n| --- | --- | --- |\n| 1 | 2 | 33 |\n| 4 | 5 | 6 |\n",
  ],
  [
    "a column that was removed here, and a cell there that changed in it, where the other cells are alike",
    "| who | done |\n| --- | --- |\n| Ann | yes |\n| Bob | yes |\n| Cy | no |\n",
    "| done |\n| --- |\n| yes |\n| yes |\n| yes |\n",
    "| who | done |\n| --- | --- |\n| Ann | yes |\n| Bobby | yes |\n| Cy | no |\n",
    "| who | done |\n| --- | --- |\n| Ann | yes |\n| Bobby | yes |\n| Cy | yes |\n",
  ],
  [
    "a column that was added here with something in each row, and a row between them there",
    "| a | b |\n| --- | --- |\n| 1 |  |\n| 2 |  |\n| 3 |  |\n",
    "| new | a | b |\n| --- | --- | --- |\n| x | 1 |  |\n| y | 2 |  |\n| z | 3 |  |\n",
    "| a | b |\n| --- | --- |\n| 1 |  |\n| 9 |  |\n| 2 |  |\n| 3 |  |\n",
    "| new | a | b |\n| --- | --- | --- |\n| x | 1 |  |\n|  | 9 |  |\n| y | 2 |  |\n| z | 3 |  |\n",
  ],
  [
    "the width of a column that both changed",
    "<!-- quimbel:column id=a width=1 -->\nt\n",
    "<!-- quimbel:column id=a width=0.4 -->\nt\n",
    "<!-- quimbel:column id=a width=0.6 -->\nt u\n",
    "<!-- quimbel:column id=a width=0.6 -->\nt u\n",
  ],
  ["such a file whose last line has no end", "a\r\n\r\nb\r\n", "A\r\n\r\nb", "a\r\n\r\nB\r\n", "A\r\n\r\nB"],
  [
    "a task that was ticked here, and moved there with another one that was reworded here",
    "- [ ] a\n- [ ] b\n- [ ] call Anna\n- [ ] d\n",
    "- [ ] a\n- [ ] b\n- [ ] call Anna today\n- [x] d\n",
    "- [ ] d\n- [ ] call Anna\n- [ ] a\n- [ ] b\n",
    "- [x] d\n- [ ] call Anna today\n- [ ] a\n- [ ] b\n",
  ],
  [
    "a task that was ticked here, and there moved under another one with a word more",
    "- [ ] a\n- [ ] b\n- [ ] c\n",
    "- [x] a\n- [ ] b\n- [ ] c\n",
    "- [ ] b\n- [ ] c\n  - [ ] a soon\n",
    "- [ ] b\n- [ ] c\n  - [x] a soon\n",
  ],
  [
    "a task that both moved to different places, and one of them ticked",
    "- [ ] a\n- [ ] b\n- [ ] c\n- [ ] d\n",
    "- [ ] b\n- [x] a\n- [ ] c\n- [ ] d\n",
    "- [ ] b\n- [ ] c\n- [ ] d\n- [ ] a\n",
    "- [ ] b\n- [ ] c\n- [ ] d\n- [x] a\n",
  ],
  [
    "a paragraph that was added here under a heading that was moved there",
    "# A\na\n\n# B\nb\n\n# C\nc\n",
    "# A\nnew\n\na\n\n# B\nb\n\n# C\nc\n",
    "# B\nb\n\n# C\nc\n\n# A\na\n",
    "# B\nb\n\n# C\nc\n\n# A\nnew\n\na\n",
  ],
  [
    "columns that were exchanged here, and a row that was added there",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n",
    "| b | a |\n| --- | --- |\n| 2 | 1 |\n",
    "| a | b |\n| --- | --- |\n| 1 | 2 |\n| 3 | 4 |\n",
    "| b | a |\n| --- | --- |\n| 2 | 1 |\n| 4 | 3 |\n",
  ],
  [
    "a new item of a task that was moved there",
    "- [ ] a\n  - [ ] x\n- [ ] b\n- [ ] c\n- [ ] d\n",
    "- [ ] a\n  - [ ] x\n  - [ ] y\n- [ ] b\n- [ ] c\n- [ ] d\n",
    "- [ ] b\n- [ ] c\n- [ ] d\n- [ ] a\n  - [ ] x\n",
    "- [ ] b\n- [ ] c\n- [ ] d\n- [ ] a\n  - [ ] x\n  - [ ] y\n",
  ],
  [
    "an item that both moved, to different places",
    "- a\n- b\n- c\n- d\n- e\n",
    "- b\n- c\n- a\n- d\n- e\n",
    "- b\n- c\n- d\n- e\n- a\n",
    "- b\n- c\n- a\n- d\n- e\n",
  ],
  [
    "an item with what stands under it that both moved, to different places",
    "- a\n  - x\n- b\n- c\n- d\n- e\n",
    "- b\n- c\n- a\n  - x\n- d\n- e\n",
    "- b\n- c\n- d\n- e\n- a\n  - x\n",
    "- b\n- c\n- a\n  - x\n- d\n- e\n",
  ],
  [
    "a paragraph that was moved here and went on there",
    "One two.\n\nThree.\n\nFour.\n",
    "Three.\n\nFour.\n\nOne two.\n",
    "One two, too.\n\nThree.\n\nFour.\n",
    "Three.\n\nFour.\n\nOne two, too.\n",
  ],
  ["a byte-order mark", "\ufeffa\nb\nc\n", "\ufeffA\nb\nc\n", "\ufeffa\nb\nC\n", "\ufeffA\nb\nC\n"],
  [
    "a foreign file that both opened",
    "t\n",
    note("title: F\ncreated: 2024-05-01T10:00:00Z\n", "t\n"),
    "---\nid: b\ntitle: F\ncreated: 2024-05-01T10:00:01Z\n---\nt\n",
    "---\nid: b\ntitle: F\ncreated: 2024-05-01T10:00:00Z\n---\nt\n",
  ],
  [
    "a line of JSON that two devices gave an id, while its tags changed",
    '---\n{"dg-publish":true,"tags":["x"]}\n---\nt\n',
    '---\n{"id":"a", "dg-publish":true,"tags":["x"]}\n---\nt\n',
    '---\n{"id":"a", "dg-publish":true,"tags":["x", "y"]}\n---\nu\n',
    '---\n{"id":"a", "dg-publish":true,"tags":["x", "y"]}\n---\nu\n',
  ],
  [
    "a header whose last line has no end, and the first words below it",
    note("", ""),
    note("", "").trimEnd(),
    note("", "Bread"),
    note("", "Bread"),
  ],
  [
    "such a header in TOML",
    '+++\nid = "a"\n+++',
    '+++\nid = "a"\nb = 1\n+++',
    '+++\nid = "a"\n+++\nBread',
    '+++\nid = "a"\nb = 1\n+++\nBread',
  ],
  [
    "a note with another id",
    note("", "t\n"),
    "---\nid: b\n---\nt\n",
    note("", "u\n"),
    conflict("frontmatter note identity changed"),
  ],
  [
    "the same other id on both",
    note("", "t\n"),
    "---\nid: b\n---\nt\n",
    "---\nid: b\n---\nt\n",
    conflict("note identity changed"),
  ],
  [
    "lists to which both added",
    note("actors: [a, b]\n", "t\n"),
    note("actors: [c, a, b]\n", "t\n"),
    note("actors: [a, d]\n", "t\n"),
    note("actors: [c, a, d]\n", "t\n"),
  ],
  [
    "no base, no ids and two titles",
    null,
    "---\ntitle: A\n---\nx\n",
    "---\ntitle: B\n---\nx\n",
    conflict("frontmatter title: conflicting scalar json edits"),
  ],
  [
    "a recipe that was cooked once here and twice there",
    note("timesCooked: 3\nlastCooked: 2024-05-01\n", "t\n"),
    note("timesCooked: 4\nlastCooked: 2024-05-08\n", "t\n"),
    note("timesCooked: 5\nlastCooked: 2024-05-07\n", "t\n"),
    note("timesCooked: 6\nlastCooked: 2024-05-08\n", "t\n"),
  ],
  [
    "a recipe whose only meal was taken back here, while another was cooked there",
    note("timesCooked: 1\nlastCooked: 2024-05-01\n", "t\n"),
    note("", "t\n"),
    note("timesCooked: 2\nlastCooked: 2024-05-08\n", "t\n"),
    note("timesCooked: 1\nlastCooked: 2024-05-08\n", "t\n"),
  ],
  [
    "a shopping list that two people made anew, with a recipe that each added",
    note("generatedAt: 2024-05-01T10:00:00.000Z\nshoppingRecipes: [a]\n", "t\n"),
    note("generatedAt: 2024-05-02T10:00:00.000Z\nshoppingRecipes: [a, b]\n", "t\n"),
    note("generatedAt: 2024-05-02T11:00:00.000Z\nshoppingRecipes: [a, c ×4]\n", "t\n"),
    note("generatedAt: 2024-05-02T11:00:00.000Z\nshoppingRecipes: [a, b, c ×4]\n", "t\n"),
  ],
  [
    "no base",
    null,
    note("tags: [a]\n", "x\n\ny\n"),
    note("tags: [b]\n", "x\n\nz\ny\n"),
    note("tags: [a, b]\n", "x\n\nz\ny\n"),
  ],
  [
    "no base and properties in another order",
    null,
    note("b: 1\na: 1\n", "t\n"),
    note("a: 1\nb: 1\n", "t\n"),
    note("b: 1\na: 1\n", "t\n"),
  ],
  ["no base and two notes", null, note("", "x\n"), "---\nid: b\n---\nx\n", conflict("note identity changed")],
])("merges notes: %s", (name, base, ours, theirs, expected) => {
  // The comparison takes in every character, so line ends, the order of properties and the padding
  // of table cells are part of what a case expects.
  expect(merge("a.md", base, ours, theirs)).toEqual(expected);
  // Of two ids for one file the server's stays, whichever side has it.
  if (typeof expected === "string" && !name.startsWith("a foreign")) {
    // Here ours and theirs have changed places, and the text must stay the same. For two widths of
    // 0.4 and 0.6 that means 0.6 both times, not simply the side that comes second. Conflicts are
    // checked in one direction only.
    expect(merge("a.md", base, theirs, ours)).toEqual(expected);
  }
});

// A clash over a single value doesn't turn the whole merge into a conflict: the outcome stays
// clean, one of the two values stands in the file, and its path is named in `clashes`.
it("joins all but the value that both changed to another one, and names that", () => {
  const versions = [
    note("status: todo\nmood: 1\n", "One\n\nTwo\n"),
    note("status: cancelled\nmood: 2\n", "One more\n\nTwo\n"),
    note("status: done\nmood: 1\n", "One\n\nTwo, too\n"),
  ] as const;
  // Only our side changed `mood`, from 1 to 2, so that is taken without a question. Both changed
  // `status`, and `done` is what the file gets.
  expect(merge("a.md", ...versions)).toBe(note("status: done\nmood: 2\n", "One more\n\nTwo, too\n"));
  // Each clash is a path, that is, a list of keys. For a property of a note the path has one step,
  // hence the list within a list.
  expect(clashes("a.md", ...versions)).toEqual([["status"]]);

  // `updatedAt` is the number of types as a string: "1" in the base and "2" on both sides. As both
  // changed it to the same value, it doesn't clash, and neither side is the newer one by it.
  const types = (...list: readonly object[]) => JSON.stringify({ types: list, updatedAt: String(list.length) });
  const [trip, film] = [{ id: "trip" }, { id: "film" }];
  const settings = [
    types({ id: "book", name: "Book", icon: "a" }),
    types({ id: "book", name: "Novel", icon: "b" }, trip),
    types({ id: "book", name: "Text", icon: "a" }, film),
  ] as const;
  // If the merge gave a conflict, `JSON.parse` would get an object instead of a text and throw, so
  // the cast can't hide one.
  const merged = JSON.parse(merge(".quimbel/note-types.json", ...settings) as string);
  // The two versions of `book` are joined member by member: the icon `b` was changed only by us,
  // while both changed the name and theirs stands. Both added types are kept, theirs in front of
  // ours.
  expect(merged.types).toEqual([{ id: "book", name: "Text", icon: "b" }, film, trip]);
  // An element of a list is named in the path by its id and not by its position, since the
  // positions differ between the versions.
  expect(clashes(".quimbel/note-types.json", ...settings)).toEqual([["types", "id:book", "name"]]);
});

it("asks nobody where a shared folder lies that two devices have moved", () => {
  // The path lies four keys deep, under a space and one of its roots. Both sides change only this
  // value, from `Trip` to `Tour` here and to `Old/Trip` there.
  const folder = (sourcePath: string) => JSON.stringify({ spaces: { s: { roots: { r: { sourcePath } } } } });
  const versions = [folder("Trip"), folder("Tour"), folder("Old/Trip")] as const;
  // Both texts are parsed before they are compared, so the layout of the file plays no part. What
  // matters is that their folder stands.
  expect(JSON.parse(merge(OWNER_SHARES_PATH, ...versions) as string)).toEqual(JSON.parse(folder("Old/Trip")));
  // The same kind of double change is named as a clash in the test above. For this file it has to
  // stay silent, and `undefined` also rules out a conflict.
  expect(clashes(OWNER_SHARES_PATH, ...versions)).toBeUndefined();
});

it("keeps both versions of clashing words in the note, and outside of code", () => {
  // The value stands in two places, within a fence of code and in a sentence below it. The
  // unchanged line `After` parts them, so two separate clashes are expected.
  const code = (value: number) =>
    `Before\n\n\`\`\`js\nconst a = 1;\nconst b = ${value};\n\`\`\`\nAfter\nCosts ${value} now.\n`;
  const merged = merge("a.md", code(10), code(12), code(15)) as string;
  // The order of the versions inside a block must not depend on the side they came from: 12 stands
  // before 15 in both directions.
  expect(merge("a.md", code(10), code(15), code(12))).toBe(merged);
  const lines = merged.split("\n");
  const blocks = parseClashBlocks(lines);
  // The three numbers of a block are the lines of its markers. One version lies between the first
  // and the second marker, the other between the second and the third; the `+ 1` leaves the marker
  // itself out.
  const versions = blocks.map(({ startLine, otherLine, endLine }) => [
    lines.slice(startLine + 1, otherLine),
    lines.slice(otherLine + 1, endLine),
  ]);
  // The whole fence is expected in each version, with the line `const a = 1;` that nobody changed.
  // A marker inside the fence would be read as code, and half a fence would turn the text after it
  // into code.
  const block = (value: number) => ["```js", "const a = 1;", `const b = ${value};`, "```"];
  expect(versions).toEqual([
    [block(12), block(15)],
    [["Costs 12 now."], ["Costs 15 now."]],
  ]);
  // The fence belongs to a list item, and the clashing sentence follows right below it. Three
  // matches are the opening fence, the closing fence and one `End`, so neither the code nor the
  // last line may have been copied into both versions.
  const belowItem = (value: number) => `- \`\`\`js\n  a\n  \`\`\`\nCosts ${value} now.\nEnd\n`;
  expect((merge("a.md", belowItem(1), belowItem(2), belowItem(3)) as string).match(/```|End/g)).toHaveLength(3);
  // Here the closing fence is the last line and has no line break. A marker put straight behind it
  // would share its line, and the block could no longer be read back.
  const atEnd = (value: number) => `\`\`\`\n${value}\n\`\`\``;
  expect(parseClashBlocks((merge("a.md", atEnd(1), atEnd(2), atEnd(3)) as string).split("\n"))).toHaveLength(1);
  // Whoever takes in one of them once more, after both were joined, has nothing to add.
  expect(merge("a.md", code(10), code(12), merged)).toBe(merged);
  // The same from the other side: our version already holds both sentences, and their old version
  // with 15 must not open another block.
  expect(merge("a.md", code(10), merged, code(15))).toBe(merged);
  // Nobody has chosen yet, and both go on in the lines that clash: there is never a clash in a clash.
  const again = merge("a.md", merged, merged.replace("Costs 12", "Costs 13"), merged.replace("Costs 12", "Costs 14"));
  // Takes out the marker lines together with their line breaks, so that the text that is left can
  // be compared as plain lines.
  const withoutMarkers = (again as string).replace(/<!-- quimbel:clash-.*\n/g, "");
  // The new values 13 and 14 and the untouched 15 each stand there once, as lines of equal rank.
  // The 12 is gone, since both sides replaced it.
  expect(withoutMarkers).toMatch(/Costs 13 now.\nCosts 14 now.\nCosts 15 now.\n$/);
  // Still two blocks, one for the code and one for the sentence: the second clash was widened and
  // not wrapped in another one.
  expect(parseClashBlocks((again as string).split("\n"))).toHaveLength(2);
  // Another program has taken away the last line break. What somebody writes below is no part of the clash.
  const trimmed = merged.trimEnd();
  // The merged text ends with a marker line, so our side has lost only the break after it. The
  // expected text has that break again, together with their change at the top.
  expect(merge("a.md", merged, trimmed, merged.replace("Before", "Above"))).toBe(merged.replace("Before", "Above"));
  // Without the line break, `Below` is glued to the end marker on the same line. Both sides also
  // change the clashing sentence, so the block is written anew, and `Below` has to come out on a
  // line of its own behind it.
  const written = `${trimmed}Below\n`.replace("Costs 12", "Costs 13");
  expect(merge("a.md", merged, written, merged.replace("Costs 12", "Costs 14"))).toMatch(/\nBelow\n/);
});

/**
 * Writes a clash block by hand. The parts at the even positions 0, 2 and 4 become marker lines,
 * while those at 1 and 3 are the two versions as given, so a version must be empty or end with a
 * line break. The test above has a `block` of its own that hides this one.
 */
const block = (id: string, one: string, other: string) =>
  [`start v=1 id=${id}`, one, `other id=${id}`, other, `end id=${id}`]
    .map((part, index) => (index % 2 === 0 ? `<!-- quimbel:clash-${part} -->\n` : part))
    .join("");

// Our block offers `a` and `b` against `c`, while theirs offers `a` against `c` and has `b` below
// the block. Joined naively, `b` would stand both in a version and after it.
it("has a line once that two clashes have at different places", () => {
  const ours = note("", block("a1b2c3d4e5f6", "a\nb\n", "c\n"));
  const theirs = note("", `${block("f6e5d4c3b2a1", "a\n", "c\n")}b\n`);
  const merged = merge("a.md", note("", "a\nb\n"), ours, theirs) as string;
  expect(merge("a.md", note("", "a\nb\n"), theirs, ours)).toBe(merged);
  // The pattern matches lines of a single letter, which leaves out markers and the header. The
  // lines are sorted because only their number matters here, not their places.
  expect(merged.match(/^[abc]$/gm)?.sort()).toEqual(["a", "b", "c"]);
});

// One of our versions is empty, and the other one, `b` and `c`, also stands in both of theirs. The
// expected note has just these two lines and no marker at all, so here the clash is settled and
// not merely made smaller.
it("has lines once that stand in both versions of a clash, if that meets another one", () => {
  const ours = note("", block("a1b2c3d4e5f6", "", "b\nc\n"));
  const theirs = note("", block("f6e5d4c3b2a1", "a\nb\nc\n", "b\nc\n"));
  expect(merge("a.md", note("", "a\n"), ours, theirs)).toBe(note("", "b\nc\n"));
  expect(merge("a.md", note("", "a\n"), theirs, ours)).toBe(note("", "b\nc\n"));
});

// Both of our versions begin with `a` and end with `z`, so they differ only in `b` against `c`.
// When their block with `b` and `d` joins in, the shared lines must not be written once per
// version.
it("has lines once with which both versions of a clash begin or end, if that meets another one", () => {
  const ours = note("", block("a1b2c3d4e5f6", "a\nb\nz\n", "a\nc\nz\n"));
  const theirs = note("", block("f6e5d4c3b2a1", "b\n", "d\n"));
  const merged = merge("a.md", note("", "x\n"), ours, theirs) as string;
  expect(merge("a.md", note("", "x\n"), theirs, ours)).toBe(merged);
  // Any single letter would match, so the `x` of the base would show up here too if it had
  // survived.
  expect(merged.match(/^[a-z]$/gm)?.sort()).toEqual(["a", "b", "c", "d", "z"]);
});

// With an unknown base, the markers on both sides are all that tells where a clash begins and
// ends. The merge must not take them for common lines and pair the start of one block with the end
// of another.
it("keeps every clash whole if both versions have one, and nobody knows what they began with", () => {
  const clash = (one: string, other: string) =>
    merge("a.md", note("", "x\n"), note("", one), note("", other)) as string;
  // Without the `m` flag, `$` matches only at the very end, so this appends a line `a` below their
  // block. That line also stands within our block, which tempts a merge by lines to align the two.
  const [ours, theirs] = [clash("a\n", "b\n"), clash("c\n", "b\n").replace(/$/, "a\n")];
  const merged = merge("a.md", null, ours, theirs) as string;
  expect(merge("a.md", null, theirs, ours)).toBe(merged);
  const lines = merged.split("\n");
  // Three marker lines for each block that can be read back means that no marker is left over or
  // lacking.
  expect(lines.filter((line) => line.startsWith("<!--"))).toHaveLength(3 * parseClashBlocks(lines).length);
  // Each line has to be there at least once. With no base, one that stands there twice is allowed.
  expect(lines).toEqual(expect.arrayContaining(["a", "b", "c"]));
});

// A changed cell touches one row, and a changed heading touches the row on which the table
// depends. In both cases the whole table is expected in each version, since a marker between rows
// would break the table apart.
it.each([
  ["a cell", (value: number) => `| a | b |\n|---|---|\n| 1 | ${value} |\n| 2 | 2 |\n`],
  ["a heading of a column", (value: number) => `| a | b${value} |\n|---|---|\n| 1 | 1 |\n| 2 | 2 |\n`],
])("keeps tables whole in which %s clashes", (_, table) => {
  // The lines around the table also have a `|` in them but are set off by blank lines. They must
  // stay outside of the clash and appear once.
  const text = (value: number) => `Before | it\n\n${table(value)}\nAfter | it\n`;
  const merged = merge("a.md", text(10), text(12), text(15)) as string;
  expect(merge("a.md", text(10), text(15), text(12))).toBe(merged);
  // Each marker line becomes a single `~`, line break included. The three of one block thus show
  // exactly where the versions begin and end: `~`, the table with 12, `~`, the table with 15, `~`.
  const plain = merged.replace(/<!-- quimbel:clash-.*\n/g, "~");
  expect(plain).toBe(`Before | it\n\n~${table(12)}~${table(15)}~\nAfter | it\n`);
});

/**
 * Day 0 becomes 2026-05-01 and day 4 becomes 2026-05-05; the zero before the digit allows days up
 * to 8. The result is also used as an expected text, so its keys stand in the order in which the
 * merge writes them.
 */
const done = (...records: readonly (readonly [id: string, day: number])[]) =>
  JSON.stringify({
    tasks: { t: records.map(([occurrenceId, day]) => ({ completedAt: `2026-05-0${day + 1}`, occurrenceId })) },
    version: 1,
  });

/**
 * The text expected for a file of property definitions: indented by two spaces and ended with a
 * line break. A choice given as a bare string comes out as an object with a `value`, and `color`
 * is written before `value` whatever the order was in the input.
 */
const choices = (...options: readonly object[]) => `${JSON.stringify({ s: { options } }, null, 2)}\n`;

/**
 * Calls `marksAt`, which is declared below. That works because `marks` is first called in the
 * table further down, when both constants have their values.
 */
const marks = (updatedAt: string, ...ids: readonly string[]) => marksAt("a.pdf", updatedAt, ...ids);
const marksAt = (pdfPath: string, updatedAt: string, ...ids: readonly string[]) =>
  JSON.stringify({ annotations: ids.map((id) => ({ id })), pdfPath, updatedAt });

// Here the path comes second, as it decides how a file is merged. Files under `.quimbel` come out
// newly indented, while a person's `a.json` keeps its blank line and its lacking last break. In
// the repeating task, `t:0` goes because their side dropped it, and `t:2`, done on day 2 here and
// on day 4 there, keeps day 2. In the marks, `a` was removed there, so `b`, `c` and `d` are left
// with the later time 3.
it.each<[string, string, string | null, string, string, unknown]>([
  [
    "settings by members",
    ".quimbel/general-settings.json",
    '{"a":1,"b":1}',
    '{"a":2,"b":1}',
    '{"a":1,"b":1,"c":[1]}',
    '{\n  "a": 2,\n  "b": 1,\n  "c": [\n    1\n  ]\n}\n',
  ],
  [
    "choices that two devices added to one property, and a colour that one gave another",
    ".quimbel/property-defs.json",
    '{"s":{"options":["a",{"value":"b"}]}}',
    '{"s":{"options":["a",{"value":"b"},{"value":"c"}]}}',
    '{"s":{"options":["a",{"value":"b","color":"red"},{"value":"d"}]}}',
    choices({ value: "a" }, { color: "red", value: "b" }, { value: "c" }, { value: "d" }),
  ],
  [
    "the first choices of a property that two devices came to have",
    ".quimbel/property-defs.json",
    null,
    '{"s":{"options":["a","b"]}}',
    '{"s":{"options":["b","c"]}}',
    choices({ value: "a" }, { value: "b" }, { value: "c" }),
  ],
  [
    "registries made on two devices",
    ".quimbel/tag-registry.json",
    "",
    '{"a":{}}',
    '{"b":{}}',
    '{\n  "a": {},\n  "b": {}\n}\n',
  ],
  [
    "what was marked in a PDF on two devices",
    ".quimbel/pdf-annotations/a.json",
    marks("1", "a", "b"),
    marks("2", "a", "b", "c"),
    marks("3", "b", "d"),
    `${JSON.stringify(JSON.parse(marks("3", "b", "c", "d")), null, 2)}\n`,
  ],
  [
    "the first marks of a PDF that one device had moved by then",
    ".quimbel/pdf-annotations/a.json",
    null,
    marksAt("a.pdf", "1", "a"),
    marksAt("books/a.pdf", "2", "b"),
    `${JSON.stringify(JSON.parse(marksAt("books/a.pdf", "2", "a", "b")), null, 2)}\n`,
  ],
  [
    "elements with an id",
    "a.blocks.json",
    '{"l":[{"id":1,"t":1},{"id":2}]}',
    '{"l":[{"id":1,"t":2},{"id":2}]}',
    '{"l":[{"id":1,"t":1}]}',
    '{\n  "l": [\n    {\n      "id": 1,\n      "t": 2\n    }\n  ]\n}\n',
  ],
  [
    "a person's JSON by lines",
    "a.json",
    '{\n  "a": 1,\n\n  "b": 1\n}',
    '{\n  "a": 2,\n\n  "b": 1\n}',
    '{\n  "a": 1,\n\n  "b": 2\n}',
    '{\n  "a": 2,\n\n  "b": 2\n}',
  ],
  [
    "a person's JSON that would break",
    "a.json",
    "[\n  1\n]",
    "[\n  1,\n  2\n]",
    "[\n  1,\n  3\n]",
    conflict("array edits conflict"),
  ],
  [
    "plug-ins not at all",
    ".quimbel/plugins/p/a.md",
    "a\nb\n",
    "A\nb\n",
    "a\nB\n",
    conflict("binary or unknown file edited on both sides"),
  ],
  [
    "what was done of a repeating task",
    ".quimbel/task-occurrences.json",
    done(["t:1", 1], ["t:0", 0]),
    done(["t:3", 3], ["t:2", 2], ["t:1", 1], ["t:0", 0]),
    done(["t:2", 4], ["t:1", 1]),
    `${JSON.stringify(JSON.parse(done(["t:3", 3], ["t:2", 2], ["t:1", 1])), null, 2)}\n`,
  ],
  [
    "two changes of one saved view, each with its own time",
    ".quimbel/saved-views.json",
    '{"v":{"name":"A","query":"a","updated":"2026-05-01"}}',
    '{"v":{"name":"B","query":"a","updated":"2026-05-03"}}',
    '{"v":{"name":"A","query":"b","updated":"2026-05-02"}}',
    '{\n  "v": {\n    "name": "B",\n    "query": "b",\n    "updated": "2026-05-03"\n  }\n}\n',
  ],
  [
    "links of several devices",
    ".quimbel/link-bindings.json",
    "{}",
    '{"k":{"updatedAt":"2"}}',
    '{"k":{"updatedAt":"1"},"l":1}',
    '{\n  "k": {\n    "updatedAt": "2"\n  },\n  "l": 1\n}\n',
  ],
])("merges %s", (_, path, base, ours, theirs, expected) => {
  expect(merge(path, base, ours, theirs)).toEqual(expected);
  // Unlike the notes above, no case is exempt from the exchange of sides, apart from the
  // conflicts.
  if (typeof expected === "string") expect(merge(path, base, theirs, ours)).toEqual(expected);
});

it("keeps the check-ins of several devices in one log", () => {
  // The day is put behind a fixed zero, so it has to be a single digit. The id contains the date,
  // so entries for different days have different ids.
  const entry = (day: number) =>
    `  - version: 2\n    id: run:2026-05-0${day}\n    date: 2026-05-0${day}\n    status: completed\n    updatedAt: 2026-05-0${day}T08:00:00.000Z\n`;
  const log = (...days: number[]) =>
    note("type: habit\n", `Why.\n\n\`\`\`quimbel-habit-completions\nitems:\n${days.map(entry).join("")}\`\`\`\n`);
  // Both logs keep the entry of day 1 and put their own in front of it, at the same place. Line by
  // line that would be a clash; here three dates are expected, with day 1 once.
  const merged = merge("a.md", log(1), log(2, 1), log(3, 1));
  expect((merged as string).match(/date: .*/g)?.sort()).toEqual([
    "date: 2026-05-01",
    "date: 2026-05-02",
    "date: 2026-05-03",
  ]);
  expect(merge("a.md", log(1), log(3, 1), log(2, 1))).toEqual(merged);
  // The first check-ins of a habit: only one log of a note is ever read.
  const began = merge("a.md", note("type: habit\n", "Why.\n"), log(2), log(3));
  // The base has no log, so each side brings a whole fence. The result is one fence with both
  // entries, the newer one first.
  expect(began).toBe(log(3, 2));
  expect(merge("a.md", note("type: habit\n", "Why.\n"), log(3), log(2))).toBe(began);
});

it("keeps the first reviews of a card on two devices under one heading", () => {
  // Runs everything with both kinds of line ends, because a heading or a review followed by `\r`
  // must still be recognised as the same line.
  for (const lineEnd of ["\n", "\r\n"]) {
    const card = (...days: number[]) => {
      const reviews = days.map((day) => `- 2026-05-0${day} good\n`).join("");
      // With no days `reviews` is empty, and `&&` then yields the empty string, so a card without
      // reviews has no heading either. The line ends are exchanged last, over the whole text.
      return `Question\n\nAnswer\n${reviews && `\n## Reviews\n\n${reviews}`}`.replaceAll("\n", lineEnd);
    };
    // Both sides add the heading `## Reviews` on their own. It may stand there only once, with the
    // reviews in the order of their days, whichever side they came from.
    expect(merge("a.md", card(), card(1), card(2, 3))).toBe(card(1, 2, 3));
    expect(merge("a.md", card(), card(2, 3), card(1))).toBe(card(1, 2, 3));
  }
});

it("goes on from the later step when two devices learned a card or did a repeating task", () => {
  // The three properties describe one step together, so the merge has to take them from one side
  // as a set. A mixture of two reviews would describe a state in which the card never was.
  const card = (due: string, reps: number, lastReviewAt: string) =>
    note(`type: flashcard\ndue: ${due}\nreps: ${reps}\nlastReviewAt: ${lastReviewAt}\n`, "");
  const task = (due: string, count: number, until: string, interval = 1) => {
    // The count and the day up to which the task is done lie inside the rule, which is written as
    // JSON in a single property. Each step thus changes `due` and `repeat` at once.
    const rule = { enabled: true, frequency: "daily", interval, count, completedUntil: until };
    return note(`type: task\nstatus: todo\ndue: ${due}\nrepeat: ${JSON.stringify(rule)}\n`, "");
  };
  // The second review is later by an hour but has the nearer due date, 05-05 against 06-20. The
  // card must follow the time of the review and not the greatest date.
  const [old, first, second] = [
    card("2026-05-04", 3, "2026-05-01T08:00:00.000Z"),
    card("2026-06-20", 4, "2026-05-04T08:00:00.000Z"),
    card("2026-05-05", 5, "2026-05-04T09:00:00.000Z"),
  ];
  const monday = task("2026-05-04", 3, "2026-05-03");
  const [once, twice] = [task("2026-05-05", 4, "2026-05-04"), task("2026-05-06", 5, "2026-05-05")];
  // Monday's was still open on Tuesday, and done then.
  const late = task("2026-05-06", 4, "2026-05-04");
  for (const [base, earlier, later] of [
    [old, first, second],
    [monday, once, twice],
    [monday, once, late],
  ] as const) {
    expect(merge("a.md", base, earlier, later)).toBe(later);
    expect(merge("a.md", base, later, earlier)).toBe(later);
  }
  // Who moved the date or changed the rule has to choose.
  expect(clashes("a.md", monday, once, task("2026-05-09", 3, "2026-05-03"))).toEqual([["due"]]);
  // Apart from the interval of 2 this is `late`, which won above. The changed rule alone makes
  // both properties a question.
  expect(clashes("a.md", monday, once, task("2026-05-06", 4, "2026-05-04", 2))).toEqual([["due"], ["repeat"]]);
});

it("takes what a calendar says of an event from its newer version, and merges what a person wrote", () => {
  // The version of the feed also gives the day of the change, so version 3 is newer than version 2
  // by both measures. It has to be a single digit.
  const project = (title: string, feedVersion: number) =>
    projectCalendarEventNote({
      version: 1,
      record: sampleEvent({ title, feedVersion, changedAt: `2026-02-0${feedVersion}T08:00:00.000Z` }),
    });
  const [old, next] = [project("Old", 2), project("New", 3)];
  // The first `\n---\n` is the line that closes the header, as no line break precedes the opening
  // one. Our side thus gets a property at the end of the header and words at the end of the note.
  const ours = old.markdown.replace("\n---\n", "\nmood: good\n---\n").concat("\nMy notes\n");
  const merged = merge(old.path, old.markdown, ours, next.markdown) as string;
  // The expected text is the newer projection with the same two additions, so nothing of the old
  // title may be left.
  expect(merged).toBe(next.markdown.replace("\n---\n", "\nmood: good\n---\n").concat("\nMy notes\n"));
  expect(merge(old.path, old.markdown, next.markdown, ours)).toBe(merged);
  // These words stand in the midst of the lines that the calendar writes. They aren't lost when
  // those lines are renewed: they move down to just above `## Notes`.
  const written = old.markdown.replace("\nAttendees:", "\nBring tea\n\nAttendees:");
  expect(merge(old.path, old.markdown, written, next.markdown)).toBe(
    next.markdown.replace("\n\n## Notes", "\n\nBring tea\n\n## Notes"),
  );
  // Before the feed had versions, notes told by other things which of them is newer.
  const [before, after] = [old, next].map(({ markdown }) =>
    markdown.replace(/calendarSchema: .*\ncalendarFeedVersion: .*/, "calendarSchema: 1"),
  ) as [string, string];
  // Only the newer note gets the changed location. The older side adds notes of a person, and both
  // are expected together.
  const moved = after.replace(/\nLocation: .*/, "\nLocation: Hall");
  expect(merge(old.path, before, `${before}\nMy notes\n`, moved)).toBe(`${moved}\nMy notes\n`);
  // The very texts that merged above are refused under another path, so the path is part of what
  // identifies such a note.
  expect(merge("events/other.md", old.markdown, ours, next.markdown)).toEqual(
    conflict("managed calendar identity mismatch"),
  );
});
