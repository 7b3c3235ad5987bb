/*
 * Merges one note into another in small test vaults, then reads back what became of the target,
 * the source and whatever pointed to the source. The target's text comes first, the source's
 * follows, and the source's file leaves its place. Links, cards, settings and lists that named the
 * source are expected to name the target, with headings and blocks told apart where both notes had
 * the same name. The later tests turn to what can go wrong: notes that are open or being written,
 * files without an id, merges that are refused, and links in shared folders. Every test opens its
 * own vault, so none depends on another.
 */
import { expect, it } from "vitest";
import { planInkStroke } from "../ink/settlement/plan-stroke";
import { toStoredItemCard } from "../records/item-card/item-card";
import { renameInQuery } from "../search/language/rename-in-query";
import { inkRequest, openInkVault } from "../vault/data-layer/ink/test-ink";
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import { openTestVault } from "../vault/data-layer/test-vault";
import { appendMergedBody, mergeNotes } from "./merge-notes";

/**
 * Title and id are the same word, so "a" serves both as a link's target and as the id in calls. A
 * `header` that isn't empty must end with a line break, or the closing "---" would stick to its
 * last field.
 */
const note = (id: string, header: string, body: string) => `---\nid: ${id}\ntitle: ${id}\n${header}---\n${body}`;

// Where both notes have a field, the target's value stands, even an empty one: "done" doesn't
// replace `status: ""`. Fields it lacks, here `due` and `place`, come from the source. Tags are
// united, the target's first: [a, b] and [b, c] give [a, b, c].
it("joins text, tags and what only one of them says, and keeps the first in the trash", async () => {
  const { data, text } = await openTestVault({
    "a.md": note(
      "a",
      "tags: [b, c]\ndue: 2026-01-02\nstatus: done\nmood: good\nplace: Rome\ntemplate: true\ntarget-type: task\n",
      "From a\n",
    ),
    "b.md": note("b", 'tags: [a, b]\nstatus: ""\nmood: bad\n', "From b\n\n"),
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  const merged = (await data.get("b"))!;
  expect(merged.content).toBe("From b\n\nFrom a\n");
  expect(merged.frontmatter).toMatchObject({
    tags: ["a", "b", "c"],
    status: "",
    due: "2026-01-02",
    mood: "bad",
    place: "Rome",
  });
  expect(merged.frontmatter, "a template's words make no template").not.toHaveProperty("template");
  expect(merged.frontmatter).not.toHaveProperty("target-type");
  expect(await text("a.md")).toBeNull();
  const [trashed] = await data.listTrash();
  await data.restoreTrashEntry(trashed!);
  expect((await data.get("a"))?.content).toBe("From a\n");
});

// Unlike other fields, where the target's value wins, privacy goes by the stricter note: an
// explicit `private: false` gives way to the source's `true`, since the secret words now stand in
// the target.
it("keeps private words private in a note that was public again", async () => {
  const { data } = await openTestVault({
    "a.md": note("a", "private: true\n", "Secret"),
    "b.md": note("b", "private: false\n", ""),
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect(data.getFile("b")?.private).toBe(true);
});

it("has settings, types and lists go on with the template into which theirs went", async () => {
  const settings = new Map<string, unknown>([["templates.quickCapture", "a"]]);
  // Builds the same list for either template, so that comparing with `list("b")` also shows that
  // nothing else in the file has changed.
  const list = (defaultTemplate: string) => ({
    version: 1,
    blocks: { s: { id: "s", type: "search-widget", props: { query: "type:note", defaultTemplate } } },
  });
  const { data, text } = await openTestVault(
    {
      "a.md": note("a", "template: true\n", "From a\n"),
      "b.md": note("b", "template: true\n", "From b\n"),
      "c.md": note("c", "", ""),
      "c.blocks.json": JSON.stringify(list("a")),
    },
    {
      settings: { get: (name) => settings.get(name), set: (name, value) => settings.set(name, value) },
      loadSearchNames: async () => ({ renameInQuery, isBuiltinColumn: () => false }),
    },
  );
  // The definitions are written against the revision just read. One type of the vault's own and
  // one override of a builtin type both name "a", as the two are kept separately.
  const { sourceRevision: baseRevision } = await data.getNoteTypeDefs();
  const builtinOverrides = { journal: { template: "a" } };
  await data.putNoteTypeDefs({
    baseRevision,
    next: { book: { label: "Book", properties: [], template: "a" } },
    builtinOverrides,
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect(settings.get("templates.quickCapture")).toBe("b");
  const { definitions, builtinOverrides: own } = await data.getNoteTypeDefs();
  expect([definitions["book"]?.template, own["journal"]?.template]).toEqual(["b", "b"]);
  expect(JSON.parse((await text("c.blocks.json"))!)).toEqual(list("b"));
});

it("counts the check-ins of both where two habits become one", async () => {
  const { data } = await openTestVault({
    "a.md": note("a", "type: habit\n", "Slowly\n"),
    "b.md": note("b", "type: habit\n", "Every day\n"),
  });
  // Both habits have a check-in on 2025-01-01, so four check-ins become three days. The shared day
  // keeps both remarks, joined as "a\nb".
  const dates = { a: ["2024-01-01", "2025-01-01"], b: ["2025-01-01", "2025-01-02"] };
  for (const [id, days] of Object.entries(dates)) {
    for (const date of days) await data.editHabitOccurrence(id, { date, status: "completed", note: id });
  }
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  const counted = (await data.listHabitCompletions("b")).map(({ date, note: by }) => [date, by]);
  expect(counted.sort()).toEqual([
    ["2024-01-01", "a"],
    ["2025-01-01", "a\nb"],
    ["2025-01-02", "b"],
  ]);
  // A fenced block now stands between the two texts. The pattern demands that it is there and
  // isn't empty, but leaves its contents open.
  expect((await data.get("b"))?.content).toMatch(/^Every day\n\n```[^`]+```\n\nSlowly\n$/);
});

// Relative paths are worked out from the source's folder and written anew from the target's:
// "../b.md" in trips/ becomes "b.md" at the top. The second img/p.png is there because a path left
// as it was would still find a picture, but the wrong one.
it("keeps links and pictures leading where they led, from a folder to another", async () => {
  const { data } = await openTestVault({
    "trips/a.md": note("a", "", "![](img/p.png) [b](../b.md) [c](c.md)\n"),
    "trips/c.md": note("c", "", ""),
    "trips/img/p.png": "ours",
    "img/p.png": "another",
    "b.md": note("b", "", ""),
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect((await data.get("b"))?.content).toBe("![](trips/img/p.png) [b](b.md) [c](trips/c.md)\n");
});

// Both notes define the label "1", so the incoming one becomes "1-2" together with its use;
// otherwise "[it][1]" from the source would lead to d.md. In other notes the manner of a link
// stays: relative, from the root, with its own text or title. A link that leads nowhere is left
// alone.
it("lets links to the merged note lead on, and keeps those of both notes apart", async () => {
  const { data, text } = await openTestVault({
    "a.md": note("a", "", "# Part\n[it][1]\n\n[1]: c.md\n"),
    "b.md": note("b", "", "[it][1]\n\n[1]: d.md\n"),
    "c.md": note("c", "", "[[a]] [[a#Part|see]] [[none]]"),
    "In/d.md": "[it](../a.md#part) [one][a] [[a]]\n\n[a]: /a.md 'A'",
    "e.md": "[[a]]",
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect((await data.get("b"))?.content).toBe("[it][1]\n\n[1]: d.md\n\n# Part\n[it][1-2]\n\n[1-2]: c.md\n");
  expect((await data.get("c"))?.content).toBe("[[b]] [[b#Part|see]] [[none]]");
  expect(await text("In/d.md")).toBe("[it](../b.md#part) [one][a] [[b]]\n\n[a]: /b.md 'A'");
  // The trash shows what was there before as one.
  const old = (await data.listTrash()).filter(({ cause }) => cause === "replaced");
  // Comparing with a list of two also fixes the number of entries: two replaced texts that share
  // one time.
  expect(old.map(({ deletedAt }) => deletedAt)).toEqual([old[0]?.deletedAt, old[0]?.deletedAt]);
});

// Names of headings are compared without regard to case, so "Aims" and "aims" clash and both get a
// hidden mark. "Alone" and "Same" occur once and get none. Of the blocks, the target's keeps "x",
// and the source's becomes "x-2".
it("keeps headings and blocks of one name apart, for all that leads to either", async () => {
  const canvas = (id: string, blockId: string) =>
    JSON.stringify({
      version: 1,
      nodes: [{ id: "1", type: "card", props: { target: { kind: "block", id, blockId } } }],
    });
  const { data, text } = await openTestVault({
    "a.md": note("a", "", "## Aims\n[[#Aims]] ^x\n\n## Alone\n"),
    "b.md": note("b", "", "## aims\nText ^x\n\n## Same\n"),
    "c.md": note("c", "", "[[a#Aims]] ![[b#Aims]] [[a#^x]] [[b#^x]] [[a#Alone|see]] [md](a.md#aims) [[b#Same]]"),
    "Board.md": note("board", "type: canvas\n", ""),
    "Board.canvas.json": canvas("a", "x"),
  });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  const body = (await data.get("b"))!.content;
  // The marks are made during the merge, so they are read from the text first and then expected in
  // the links. The first belongs to the target's heading, the second to the source's.
  const [, first, second] = /^## aims <!--\^=([\w-]+)-->\n.*\n## Aims <!--\^=([\w-]+)-->\n/s.exec(body)!;
  expect(body).toBe(
    `## aims <!--^=${first}-->\nText ^x\n\n## Same\n\n## Aims <!--^=${second}-->\n[[#Aims^${second}]] ^x-2\n\n## Alone\n`,
  );
  // Even the link that already led to the target, "![[b#Aims]]", needs a mark now, as its name
  // alone would fit two headings. "[[b#Same]]" stays as it was.
  expect((await data.get("c"))!.content).toBe(
    `[[b#Aims^${second}]] ![[b#Aims^${first}]] [[b#^x-2]] [[b#^x]] [[b#Alone|see]] [md](b.md#^${second}) [[b#Same]]`,
  );
  expect(JSON.parse((await text("Board.canvas.json"))!)).toMatchObject(JSON.parse(canvas("b", "x-2")));
});

// These files have no id, so links tell them apart by folder. Once one Plan is left, "[[a/Plan]]"
// can become "[[Plan]]", while spaces and the spelling "same" remain as written.
it("leads links on to a file without an id, from one of the same name", async () => {
  const { data, text } = await openTestVault({
    "a/Plan.md": "# Same\nOne ^x\n",
    "b/Plan.md": "# Same\nTwo ^x\n",
    "c.md": note("c", "", "[[a/Plan]] [[ a/Plan # same ]] [[a/Plan#^x]] [[b/Plan#Same]]"),
  });
  const [sourceId, targetId] = ["a/Plan", "b/Plan"].map((name) => data.resolveTitle(name)!);
  await mergeNotes({ data, sourceId: sourceId!, targetId: targetId! });
  // The marks come in the order of the text: `ids[0]` is on the target's heading, `ids[1]` on the
  // one that was merged in.
  const ids = [...(await text("b/Plan.md"))!.matchAll(/# Same <!--\^=([\w-]+)-->/g)].map(([, id]) => id);
  expect((await data.get("c"))!.content).toBe(
    `[[Plan]] [[ Plan # same ^${ids[1]}]] [[Plan#^x-2]] [[b/Plan#Same^${ids[0]}]]`,
  );
});

// The field `sides` follows the merge because the vault's property definitions make it a
// reference. `place: a` is mere text that happens to look like the id, and must stay.
it("lets cards, favourites and planned meals that show the merged note show the other one", async () => {
  const card = (id: string, target: object) => ({ id, type: "card", props: { target } });
  const canvas = (shown: string) =>
    JSON.stringify({
      version: 1,
      nodes: [
        card("1", { kind: "meta", id: shown }),
        card("2", { kind: "block", id: shown, blockId: "x" }),
        card("3", { kind: "meta", id: "c" }),
      ],
    });
  const { data, text } = await openTestVault({
    "a.md": note("a", "type: recipe\ntimesCooked: 2\nlastCooked: 2026-02-01\n", "Boil ^x\n"),
    "b.md": note("b", "type: recipe\ntimesCooked: 1\nlastCooked: 2026-01-01\n", "Fry\n"),
    "meal.md": note("meal", "type: meal\ndate: 2026-03-01\nrecipe: a\nplace: a\nsides: [c, a]\n", ""),
    ".quimbel/property-defs.json": JSON.stringify({ sides: { type: "reference", query: "type:recipe" } }),
    "Board.md": note("board", "type: canvas\n", ""),
    "Board.canvas.json": canvas("a"),
  });
  const { revision, groups } = await data.getFavourites();
  const items = [{ id: "c" }, { id: "a", shortcut: "Mod+1" }];
  await data.updateFavourites({ baseRevision: revision, next: { version: 2, groups, items } });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect(JSON.parse((await text("Board.canvas.json"))!)).toEqual(JSON.parse(canvas("b")));
  expect((await data.getFavourites()).items).toMatchObject([{ id: "c" }, { id: "b", shortcut: "Mod+1" }]);
  expect(await data.listRecipeMeals("b")).toMatchObject([{ id: "meal", recipeTitle: "b" }]);
  expect(await text("meal.md")).toContain("recipe: b\nplace: a\nsides: [c, b]\n");
  // Counts are added up, 2 + 1 = 3, and of the two days the later one is kept, although it is the
  // source's.
  expect(await text("b.md")).toMatch(/timesCooked: 3\nlastCooked: 2026-02-01/);
});

it("lets the cards of drawings and handwritten words that lead to the merged note lead on", async () => {
  const card = (id: string) => ({
    id: `card-${id}`,
    type: "embeddable",
    version: 3,
    customData: { quimbelItemCard: toStoredItemCard({ target: { kind: "meta", id } }) },
  });
  const { data, text } = await openInkVault({
    "a.md": note("a", "", "From a\n"),
    "b.md": note("b", "", ""),
    "Sketch.md": note("sketch", "type: drawing\n", ""),
    "Sketch.excalidraw": JSON.stringify({ type: "excalidraw", elements: [card("a"), card("c")] }),
  });
  // The link of handwritten words names its strokes, so the sheet needs a real one before the link
  // can be added.
  const { sheet } = planInkStroke({
    ...{ sheet: inkRequest().initialSheet, channels: "xypt", styleId: "pen", intent: "write", sessionId: "s" },
    ...{ gestureId: "g", ordinal: 0, state: null, samples: [{ x: 1, y: 1, pressure: 0.5, timeMs: 0 }] },
  });
  const link = { id: "l", strokeIds: Object.keys(sheet.strokes), target: { kind: "note", id: "a" } as const };
  await data.createInk(inkRequest({ initialSheet: { ...sheet, links: { l: link } } }));
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  const { elements } = JSON.parse((await text("Sketch.excalidraw"))!);
  const shown = { customData: { quimbelItemCard: { target: { kind: "meta", id: "b" } } } };
  // The card that was changed goes from version 3 to 4. The card for "c" must come out exactly as
  // it went in.
  expect(elements).toMatchObject([{ id: "card-a", version: 4, ...shown }, card("c")]);
  expect(JSON.parse((await text("Ink.ink.json"))!).links).toEqual({
    l: { ...link, target: { kind: "note", id: "b" } },
  });
});

// The target's line ends decide, whichever kind the source has: text with "\n" is rewritten to
// "\r\n" on its way into b.md, and the reverse on its way into a.md.
it.each([
  ["a", "b", "From b\r\nand more\r\n\r\nFrom a\r\ntoo\r\n"],
  ["b", "a", "From a\ntoo\n\nFrom b\nand more\n"],
  ["a", "bare:c.md", "One line\r\n\r\nFrom a\r\ntoo\r\n"],
])("keeps the line ends of a note into which another is merged: %s into %s", async (sourceId, targetId, expected) => {
  const { data } = await openTestVault({
    "a.md": note("a", "", "From a\ntoo\n"),
    "b.md": note("b", "", "From b\nand more\n").replaceAll("\n", "\r\n"),
    "c.md": "One line\r\n",
  });
  await mergeNotes({ data, sourceId, targetId });
  expect((await data.get(targetId))?.content).toBe(expected);
});

// An embed that stands alone on its line gives way to the source's text, which then isn't added at
// the end as well. Within a line, or when the source is empty, it becomes a plain link. An embed
// of a part stays an embed, and the text goes to the end.
it.each([
  ["in its place", "From a\n", "Top\n![[a]]\n\nEnd ![[a]] [[a]]", "Top\n\nFrom a\n\nEnd [[b]] [[b]]"],
  ["within a line", "From a\n", "See ![[a|it]].\n![[a#Part]]\n", "See [[b|it]].\n![[b#Part]]\n\nFrom a\n"],
  ["the other way round", "![[b]]\n", "From b\n", "From b\n\n[[b]]\n"],
  ["nothing", "", "![[a]]", "[[b]]"],
])("leaves no note that shows itself: %s", async (_, source, target, expected) => {
  const { data } = await openTestVault({ "a.md": note("a", "", source), "b.md": note("b", "", target) });
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect((await data.get("b"))?.content).toBe(expected);
});

it("takes along what another program has just written into an open note", async () => {
  const files = { "a.md": note("a", "", "One\n"), "b.md": note("b", "", "Two\n") };
  const { data, fs } = await openTestVault(files);
  // What the open editor holds: words typed but not yet in the file. The merge must take them from
  // the session, since the file still says "One".
  let body = "One typed\n";
  const release = data.registerFileBackedReferenceSession("a", {
    withPersistencePaused: (work) => work(),
    onTakenIn: () => () => {},
    getBody: () => body,
    editBody: () => {},
    applyBody: () => {},
    takeInFile: (written) => {
      body = written.replace("One", "One typed");
      return true;
    },
  } as FileBackedBodySession);
  // Written straight to the file system, past the data layer, as a sync would do. The expected
  // text has both "typed" and "synced", so neither the file nor the editor may be taken alone.
  await fs.write("a.md", new TextEncoder().encode(note("a", "", "One\nsynced\n")));
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  release();
  expect((await data.get("b"))?.content).toBe("Two\n\nOne typed\nsynced\n");
});

// A file without an id is addressed as "bare:" and its path. The second merge goes into a target
// that has already grown, so the texts line up in the order of the merges.
it("merges files of other programs", async () => {
  const { data, text } = await openTestVault({
    "a.md": note("a", "mood: good\n", "From a\n"),
    "Theirs.md": "Theirs\n",
    "Also.md": "---\nplace: Rome\n---\nAlso theirs\n",
  });
  await mergeNotes({ data, sourceId: "a", targetId: "bare:Theirs.md" });
  await mergeNotes({ data, sourceId: "bare:Also.md", targetId: "bare:Theirs.md" });
  const merged = await data.get("bare:Theirs.md");
  expect(merged).toMatchObject({ content: "Theirs\n\nFrom a\n\nAlso theirs\n", customProperties: { place: "Rome" } });
  expect([await text("a.md"), await text("Also.md")]).toEqual([null, null]);
});

it("keeps a note that goes on being written while it is merged", async () => {
  const { data, fs, text } = await openTestVault({ "a.md": note("a", "", "One"), "b.md": note("b", "", "") });
  // Changes the source at the moment the target's file is being renamed into place, when its old
  // text has already been read. The hook removes itself first, or the update's own writes could
  // set it off again.
  fs.beforeStep = ({ operation, path }) => {
    if (operation !== "rename" || !path.includes("b.md")) return undefined;
    fs.beforeStep = null;
    return data.update("a", {}, "One two");
  };
  // The error says that the target was saved. The source must keep its place, because it now holds
  // words that the target lacks.
  await expect(mergeNotes({ data, sourceId: "a", targetId: "b" })).rejects.toMatchObject({ mergeTargetSaved: true });
  expect(await text("a.md")).toContain("One two");
  // Trying again leaves "One two" once, not "One" followed by "One two": what the first try had
  // put into the target isn't doubled.
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  expect((await data.get("b"))?.content).toBe("One two\n");
});

// A note into itself, a source that doesn't exist, and a canvas, whose contents aren't text that
// could be joined.
it.each([
  ["a", "a", "Choose a different destination file."],
  ["gone", "a", "The source file could not be found."],
  ["a", "board", "Only note files can be merged."],
])("refuses %s into %s", async (sourceId, targetId, message) => {
  const { data } = await openTestVault({ "a.md": note("a", "", "x"), "board.md": note("board", "type: canvas\n", "") });
  await expect(mergeNotes({ data, sourceId, targetId })).rejects.toThrow(message);
});

// A source of mere white space adds nothing, and an empty target gets no blank line at its top.
it.each([
  ["text\n", "  \n", "text\n"],
  ["", "\nnew\n\n", "new\n"],
])("puts %j and %j together", (target, source, merged) => expect(appendMergedBody(target, source)).toBe(merged));

// The new link would show the name and folder of an unshared note to everyone who reads "Team". So
// the link in c.md changes at once, while the one in d.md waits.
it("leads links on in notes that others see only once its owner says so, if the other note isn't shared", async () => {
  const links = "[[a]] [a](../Trip/a.md)";
  const kept: (() => Promise<void>)[] = [];
  const { data } = await openTestVault(
    {
      "Trip/a.md": note("a", "", ""),
      "Divorce/b.md": note("b", "", ""),
      "Own/c.md": note("c", "", links),
      "Team/d.md": note("d", "", links),
    },
    { listSharedFolders: async () => ["Team"], onLinksKept: (_, update) => kept.push(update) },
  );
  const texts = async () => Promise.all(["c", "d"].map(async (id) => (await data.get(id))!.content));
  await mergeNotes({ data, sourceId: "a", targetId: "b" });
  const led = "[[b]] [a](../Divorce/b.md)";
  expect(await texts()).toEqual([led, links]);
  // The kept update may be reported only after the merge has returned, so the test waits for it
  // before running it.
  await expect.poll(() => kept.length).toBe(1);
  await kept[0]!();
  expect(await texts()).toEqual([led, led]);
  await data.shutdown();
});
