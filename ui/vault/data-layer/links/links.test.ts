/*
 * Runs whole vaults in memory and checks what happens to links when notes, files and headings
 * change, how links are resolved, and which text is written for them. Most tests build a vault
 * from a map of paths to texts, make a change through the data layer, and compare the files as
 * they are then on disk. Some changes go on after their call has returned; there the test polls or
 * waits for `_writesSettled`. Vaults opened with the local `open` are closed after each test.
 */
import { afterEach, expect, it, vi } from "vitest";
import { buildColumnsRegionText } from "../../../note/structure/column-edits";
import { parseColumnsDocument } from "../../../note/structure/columns-document";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  // `splice(0)` empties the list while handing out its vaults, so a later test doesn't close them
  // a second time.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

// In the second row both headings still exist after the edit, only in each other's place. Going by
// position would turn `#Goals` into `#Later`, so a name that is still there has to win.
it.each([
  ["follow a renamed heading", "# Aims\n\n## Later", "[[Plan#Aims|x]] [[Plan#Later]]"],
  ["stay when headings were swapped", "# Later\n\n## Goals", "[[Plan#Goals|x]] [[Plan#Later]]"],
])("lets links to headings %s", async (_, body, expected) => {
  const vault = await open({
    "Plan.md": noteText("a", "Plan", "# Goals\n\n## Later"),
    "A.md": noteText("b", "A", "[[Plan#Goals|x]] [[Plan#Later]]"),
  });
  await vault.data.update("a", {}, body);
  expect(await vault.text("A.md")).toContain(expected);
});

// Both headings give the anchor `our-goals`, so the second one is reached as `our-goals-1`. When
// the first becomes "Aims (new)", the second is alone with its name and loses the suffix:
// `#our-goals-1` turns into `#our-goals`, while the old `#our-goals` turns into `#aims-new`.
it.each([true, false])("lets Markdown links follow a renamed heading (references known: %s)", async (isKnown) => {
  const own = "[own](#our-goals) [x](#our-goals-1) [all](Plan.md#our-goals)";
  const { data, text } = await open({
    "Work/Plan.md": noteText("a", "Plan", `# Our goals!\n\n## Our goals\n\n${own}`),
    "A.md": "[x](Work/Plan.md#our-goals) [x](Work/Plan.md#Our%20goals!) [x](Work/Plan.md#none) [x](B.md#our-goals)",
    "Work/B.md": noteText("b", "B", "[x](./Plan.md#our-goals-1)"),
  });
  if (isKnown) await data._referenceSources().ensurePrepared();
  // The new text still carries the old anchors in its own links; they have to be put right in the
  // same note.
  await data.update("a", {}, `# Aims (new)\n\n## Our goals\n\n${own}`);
  await expect.poll(() => text("Work/Plan.md")).toContain("[own](#aims-new) [x](#our-goals) [all](Plan.md#aims-new)");
  // Each link keeps its way of writing: an anchor stays an anchor, and encoded heading text stays
  // encoded text. An anchor that no heading has is left alone, and so is the link to a B.md that
  // doesn't lie beside this file.
  expect(await text("A.md")).toBe(
    "[x](Work/Plan.md#aims-new) [x](Work/Plan.md#Aims%20%28new%29) [x](Work/Plan.md#none) [x](B.md#our-goals)",
  );
  expect(await text("Work/B.md")).toContain("[x](./Plan.md#our-goals)");
});

// One rename sets off two rewrites. The link inside the heading changes first, which changes the
// heading's own text, and then links to that heading must follow. "Old [[Road|road]]" is named in
// links as "Old Road road", target and label together, and becomes "Old Way road".
it("lets links follow headings that hold a link to a renamed note, also in a file without an id", async () => {
  const body = "# See [[Road]]\n\n## Old [[Road|road]]\n\n[[#Old Road road]]";
  const { data, text } = await open({
    "Road.md": noteText("r", "Road", "Long"),
    "Plan.md": noteText("a", "Plan", body),
    "Bare.md": body,
    "A.md": "[[Plan#See Road|x]] [[Plan#old road road]] [[Bare#Old Road road]] [x](Bare.md#see-road)",
  });
  await data._referenceSources().ensurePrepared();
  await data.rename("r", "Way");
  // Links to the changed headings may still be on their way when the rename itself is done.
  await data._writesSettled();
  // `replaceAll` minds upper and lower case, so the label "road" stays as it was.
  for (const name of ["Plan.md", "Bare.md"]) expect(await text(name)).toContain(body.replaceAll("Road", "Way"));
  // `#old road road` comes back as "Old Way road": the new fragment is taken from the heading, not
  // from how the link was spelled.
  expect(await text("A.md")).toBe(
    "[[Plan#See Way|x]] [[Plan#Old Way road]] [[Bare#Old Way road]] [x](Bare.md#see-way)",
  );
});

// The heading is saved as "Goal", as an empty "#", as "A" and at last as "Aims". The empty one has
// no name that a link could hold, yet the links must not lose their heading there.
it("lets links follow a heading whose old words were deleted and saved before the new ones came", async () => {
  const links = "[[#Goals]] [x](#goals)";
  const { data, text } = await open({
    "Plan.md": noteText("a", "Plan", `# Goals\n\n${links}`),
    "A.md": noteText("b", "A", "[[Plan#Goals|x]] [x](Plan.md#goals)"),
  });
  await data._referenceSources().ensurePrepared();
  for (const heading of ["# Goal", "#", "# A", "# Aims"]) {
    // Cuts off the header and the first heading line and puts the new heading in their place. The
    // rest is taken from disk, so links that an earlier round rewrote are carried on. `[^\n]*`
    // ends at the line, which a dot wouldn't under the `s` flag.
    await data.update("a", {}, (await text("Plan.md"))!.replace(/^.*---\n#[^\n]*/s, heading));
  }
  expect(await text("Plan.md")).toContain("# Aims\n\n[[#Aims]] [x](#aims)");
  expect(await text("A.md")).toContain("[[Plan#Aims|x]] [x](Plan.md#aims)");
});

// Lines count from 0: "First year" stands on 1 and 3, "C#" on 4 and "C" on 5. `Late#First year`
// must find 3, the one below Late, and `C#` must not be cut down to "C".
it("finds headings however links write them, also below others and in files without an id, and lets links follow", async () => {
  const { data, text } = await open({
    "Plan.md": noteText("a", "Plan", "# Our *goals*\n## First year\n# Late\n## First year\n# C#\n# C"),
    "Bare.md": "# Aims\n## Now",
    "A.md": noteText(
      "b",
      "A",
      "[[Plan#our goals]] [[Plan#Late#First year|x]] [[Plan#Our *goals*]] [[Plan#C#]] [[Bare#aims#Now]]",
    ),
  });
  const lineOf = async (heading: string, target = "Plan") => {
    const found = await data.resolveWikilinkTarget({ target, heading }, { sourceNoteId: "b" });
    // Anything but a heading is returned whole, so that a failed match shows what was found
    // instead.
    return found.kind === "heading" ? found.lineStart : found;
  };
  expect(
    await Promise.all(["our  GOALS", "our-goals", "Late#First year", "C#", "C"].map((name) => lineOf(name))),
  ).toEqual([0, 0, 3, 4, 5]);
  expect(await lineOf("Aims#now", "Bare")).toBe(1);
  expect(await lineOf("Late#None")).toMatchObject({ kind: "lost" });
  await data.update("a", {}, "# Aims | [[us]]\n## First year\n# Later\n## First year\n# D\n# C");
  await data._writesSettled();
  // "Aims | [[us]]" is written as "Aims us", since a bar or brackets would end the link early. In
  // `#Late#First year` only the part that changed is replaced.
  expect(await text("A.md")).toContain(
    "[[Plan#Aims us]] [[Plan#Later#First year|x]] [[Plan#Aims us]] [[Plan#D]] [[Bare#aims#Now]]",
  );
  expect(await lineOf("Aims us")).toBe(0);
});

// `[[#Goals]]` follows the heading but has no title to rewrite when the note becomes Road, whereas
// `[[Plan#Goals|x]]` follows both. `Other` names no note here, so its fragment stays although it
// reads the same.
it("leads a link without a title into its own note, through the rename of a heading and of the note", async () => {
  const links = "[[#Goals]] [[Plan#Goals|x]] [[Other#Goals]]";
  const { data, text } = await open({ "Plan.md": noteText("a", "Plan", `# Goals\n\n${links}`) });
  await data.update("a", {}, `# Aims\n\n${links}`);
  await data.rename("a", "Road");
  expect(await text("Road.md")).toContain("[[#Aims]] [[Road#Aims|x]] [[Other#Goals]]");
  const found = await data.resolveWikilinkTarget({ target: "", heading: "Aims" }, { sourceNoteId: "a" });
  expect(found).toMatchObject({ kind: "heading", noteId: "a", lineStart: 0 });
});

// The new Plan lies at the root and would win over the one in Deep, so the old link gets its
// folder. The dead `[[Road]]` needs no new text: it finds its note as soon as there is one.
it("keeps links on their notes when a new one takes the title, and lets dead links find it", async () => {
  const vault = await open({
    "Deep/Plan.md": noteText("a", "Plan", ""),
    "A.md": noteText("b", "A", "[[Plan]] [[Road]]"),
  });
  const { data, text } = vault;
  await data.create("note", { id: "new", title: "Plan" }, "", "");
  await data.create("note", { id: "road", title: "Road" }, "", "");
  expect(await text("A.md")).toContain("[[Deep/Plan]] [[Road]]");
  expect(data.index.links.getOutgoingLinks("b").map(({ targetId }) => targetId)).toEqual(["a", "road"]);
});

// `#` and `^` also begin the part of a note that a link names. In `[[C##Part|see]]` the title has
// to be taken as "C#" and the rest as the heading, before and after a folder is put in front.
it.each(["Lesson #3", "C#", "a^b"])(
  "keeps links to %s on their note when another one takes that title",
  async (title) => {
    const { data, text } = await openTestVault({
      "Work/Old.md": noteText("old", JSON.stringify(title), "# Part"),
      "Home/New.md": noteText("new", "New"),
      "A.md": noteText("a", "A", `[[${title}]] [[${title}#Part|see]]`),
    });
    await data.rename("new", title);
    expect(await text("A.md")).toContain(`[[Work/${title}]] [[Work/${title}#Part|see]]`);
    await data.moveFile("old", "Deep");
    expect(await text("A.md")).toContain(`[[Deep/${title}]] [[Deep/${title}#Part|see]]`);
  },
);

// Targets are compared in their decoded form, so `%20`, `&#32;` and `&amp;` all find their files.
// What stands in code or in an HTML comment is no link and keeps its old name, even beside a link
// that changes.
it.each([
  ["[a [b] c](My%20Plan.md#x)", "[a [b] c](Road.md#x)"],
  ["![[1] x](p.png) `[a [b]](p.png)`", "![[1] x](q.png) `[a [b]](p.png)`"],
  ["<a class='x' href='My Plan.md'>x</a>", "<a class='x' href='Road.md'>x</a>"],
  [
    'Text <img width=9 src="p.png"> <!-- <img src="p.png"> -->',
    'Text <img width=9 src="q.png"> <!-- <img src="p.png"> -->',
  ],
  ["[x](My&#32;Plan.md)", "[x](Road.md)"],
  ["[x](R&amp;D.md)", "[x](Lab.md)"],
])("lets %s follow renamed files, in texts and properties", async (link, expected) => {
  const property = (text: string) => `see: ${JSON.stringify(text)}\n`;
  const { data, text } = await open({
    "My Plan.md": noteText("a", "My Plan"),
    "R&D.md": noteText("r", "'R&D'"),
    "p.png": "png",
    "A.md": noteText("b", "A", link, property("[y](My%20Plan.md)")),
  });
  await data.rename("a", "Road");
  await data.rename("r", "Lab");
  await data.renameVaultFile("p.png", "q.png");
  // Compares the whole body up to its end, so a change to anything next to the link fails too.
  expect((await text("A.md"))?.endsWith(`---\n${expected}`)).toBe(true);
  expect(await text("A.md")).toContain(property("[y](Road.md)"));
});

// The file says "[[Plan]]" while the open text already says "[[Plan]] and more". The rewrite must
// start from the open text; the one on disk would lose the last words.
it("rewrites links in an open note together with what is being typed there", async () => {
  const vault = await open({ "Plan.md": noteText("a", "Plan", ""), "A.md": noteText("b", "A", "[[Plan]]") });
  const { data, text } = vault;
  const editor = typedText("[[Plan]] and more");
  data.registerFileBackedReferenceSession("b", editor);
  await data.rename("a", "Road");
  expect(editor.body).toBe("[[Road]] and more");
  expect(await text("A.md")).toContain("[[Road]] and more");
});

it("finds the parts of notes that links name, and gives blocks an id", async () => {
  const vault = await open({
    "Work/Plan.md": noteText("a", "Plan", "# Goals\n\nFirst\n\nSecond <!--^=abcdefgh-->"),
    "Bare.md": "# Parts",
  });
  const { data, text } = vault;
  expect(data.resolveTitle("plan")).toBe("a");
  // A file without an id is known by a key made of its path.
  expect(data.resolveTitle("bare")).toBe("bare:Bare.md");
  expect(await data.resolveWikilinkTarget({ target: "Bare", heading: "Parts" })).toMatchObject({
    kind: "heading",
    noteId: "bare:Bare.md",
  });
  expect(await data.resolveWikilinkTarget({ target: "Plan", block: "abcdefgh" })).toMatchObject({ kind: "block" });
  expect(await data.resolveWikilinkTarget({ target: "Plan", heading: "None" })).toMatchObject({ reason: "heading" });
  const id = await data.ensureBlockAnchor("a", { lineStart: 2, lineEnd: 2 });
  expect(await text("Work/Plan.md")).toContain(`First <!--^=${id}-->\n`);
  expect(await data.resolveBlock("a", id)).toMatchObject({ lineStart: 2 });
});

// All three files are looked at, but B.md has no such id and isn't counted as converted. The file
// without a header is compared whole: it must not get one on the way.
it("turns plain block ids into hidden ones in the whole vault", async () => {
  const vault = await open({
    "A.md": noteText("a", "A", "Text ^abcdefgh\n"),
    "B.md": noteText("b", "B", "Text"),
    "Plain.md": "Mine ^ijklmnop\n",
  });
  expect(await vault.data.normalizeObsidianBlockIdsInVault()).toEqual({ scanned: 3, converted: 2 });
  expect(await vault.text("A.md")).toContain("Text <!--^=abcdefgh-->");
  expect(await vault.text("Plain.md")).toBe("Mine <!--^=ijklmnop-->\n");
});

it("shows what links to a note or a block, and where their links lead", async () => {
  const { data } = await open({
    "Plan.md": noteText("a", "Plan", "# One\n\n[[B#x]] ![[B#x]]\n\n[[C]] <!--^=abcdefgh-->\n\n[[Plan]] [[none]]"),
    "B.md": noteText("b", "B", "[[Plan]]\n[[Plan#^abcdefgh]]"),
    "C.md": noteText("c", "C", "[[Plan]]"),
  });
  // A limit below one still gives one item. `total` keeps counting what was left out, and
  // `truncated` tells that something was.
  const whole = await data.getLinkNeighborhood({ kind: "note", noteId: "a" }, { limit: -3 });
  expect(whole.incoming).toMatchObject({ total: 3, truncated: true, items: [{ note: { id: "b" }, count: 1 }] });
  expect(whole.outgoing).toMatchObject({
    total: 3,
    items: [
      { note: { id: "b" }, fragment: { kind: "heading", ref: "x" }, count: 2, types: ["wikilink", "transclusion"] },
    ],
  });
  const block = await data.getLinkNeighborhood({ kind: "block", noteId: "a", blockId: "abcdefgh" });
  expect(block.parent?.id).toBe("a");
  expect(block.incoming.items).toMatchObject([{ note: { id: "b" }, count: 1 }]);
  expect(block.outgoing.items).toMatchObject([{ note: { id: "c" }, sourceLines: [4] }]);
  await expect(data.getLinkNeighborhood({ kind: "note", noteId: " " })).rejects.toThrow(TypeError);
});

it("shows what files of other programs link to, and what links to them", async () => {
  const { data } = await open({
    "Plan.md": noteText("a", "Plan", "[[Theirs]]"),
    "Theirs.md": "[[Plan]] and [[Also]]",
    "Also.md": "",
  });
  // Gives the titles on both sides as plain text: first what links here, then where this file
  // leads.
  const of = async (noteId: string) => {
    const { incoming, outgoing } = await data.getLinkNeighborhood({ kind: "note", noteId });
    return [incoming, outgoing].map(({ items }) => items.map(({ note }) => note.title).join());
  };
  expect(await of("a")).toEqual(["Theirs", "Theirs"]);
  // The file names Plan before Also, so the expected order is not that of its text.
  expect(await of("bare:Theirs.md")).toEqual(["Plan", "Also,Plan"]);
});

// A title is used where it leads to the right file. "a/b" would read as a folder and "Draft | two"
// as a label, so both fall back on the file name. Namesakes get another name of their own, as
// "Plan-2", or just enough folders: "er/Bare" will do without "deep".
it("writes links that lead to the file that was chosen, whatever it is called", async () => {
  const { data } = await openTestVault({
    "Plan.md": noteText("plan", "Plan"),
    "in/Plan.md": noteText("inner", "Plan"),
    "in/Plan-2.md": noteText("twin", "Plan"),
    "a-b.md": noteText("slash", "a/b"),
    "Draft - two.md": noteText("bar", "Draft | two"),
    "Odd.md": noteText("brackets", "Odd ]] one"),
    "C.md": noteText("sharp", "C# basics"),
    "Bare.md": "text",
    "deep/er/Bare.md": "text",
  });
  const texts = Object.fromEntries(
    ["plan", "inner", "twin", "slash", "bar", "brackets", "sharp", "bare:Bare.md", "bare:deep/er/Bare.md"].map(
      (key) => [key, data.getLinkText(key)],
    ),
  );
  expect(texts).toEqual({
    plan: "Plan",
    inner: "in/Plan",
    twin: "Plan-2",
    slash: "a-b",
    bar: "Draft - two",
    brackets: "Odd",
    sharp: "C# basics",
    "bare:Bare.md": "Bare",
    "bare:deep/er/Bare.md": "er/Bare",
  });
});

it("leads links within a note back to it from a text that goes to another one, unless their part comes along", async () => {
  const { data } = await open({
    "Plan.md": noteText("a", "Plan", "# Goals"),
    "Mine.md": noteText("p", "Mine", "# Goals", "private: true\n"),
    "B.md": noteText("b", "B"),
  });
  // `#Part` and `#^x1` are inside this text and go along with it. Goals and `^y2` stay behind, so
  // links to them need the title of the note they came from.
  const text = "# Part ^x1\n[[#Part]] [[#^x1]] [[#Goals|x]] ![[#^y2]]";
  const carried = async (from: string, agreed: "private" | null = null) =>
    (await data.carryText(text, { from, to: "b", source: "test", agreed })).text;
  expect(await carried("a")).toBe("# Part ^x1\n[[#Part]] [[#^x1]] [[Plan#Goals|x]] ![[Plan#^y2]]");
  // Whoever forgets to ask carries nothing.
  await expect(carried("p")).rejects.toThrow("from a private note");
  await expect(data.textForNote(text, { from: "p", to: "b", agreed: null })).rejects.toThrow("from a private note");
  // With consent the text goes over as it is: its links are not given the name of the private
  // note.
  expect(await carried("p", "private")).toBe(text);
  // Nothing is carried here, so no consent is needed, but the new note still becomes private like
  // the one it starts from.
  expect(await data.textForNew("", { from: "p", folder: "", agreed: null })).toEqual({
    text: "",
    fields: { private: true },
  });
});

// The text of both notes is the same to begin with. Own and carried columns are then read as one
// document, which must still count two regions.
it("keeps the columns of two notes from one template apart when the text of one goes to the other", async () => {
  const columns = buildColumnsRegionText();
  const { data } = await open({ "A.md": noteText("a", "A", columns), "B.md": noteText("b", "B", columns) });
  const { text } = await data.carryText(columns, { from: "a", to: "b", source: "test", agreed: null });
  expect(parseColumnsDocument(`${columns}\n${text}`).regions).toHaveLength(2);
});

// "Bill #2.pdf" is the name of a file, so it is no link to a heading of Bill, and as it isn't a
// note it gives no id. There is no "Bill #3.pdf", so that one is read as the note Bill with its
// heading "3.pdf".
it("takes a link for the whole name of a file, also where a note is called like its beginning", async () => {
  const { data } = await open({ "Bill.md": noteText("b", "Bill", "# 3.pdf"), "in/Bill #2.pdf": "pdf" });
  const leadsTo = (link: string) => [data.isLinkName(link), data.resolveTitle(link)];
  expect([leadsTo("Bill #2.pdf"), leadsTo("Bill #3.pdf")]).toEqual([
    [true, null],
    [false, "b"],
  ]);
});

// "w/o milk" is a path, folder `w` and note "o milk", while "Tea w/o milk" is a title that happens
// to hold a slash. The longer link must lead nowhere until its note exists, and not end up at the
// shorter one.
it("finds a note whose title holds a slash, also one that comes later, and follows its new name", async () => {
  const { data, text } = await openTestVault({
    "A.md": noteText("a", "A", "[[Tea w/o milk]] [[w/o milk]]"),
    "w/o milk.md": noteText("o", "o milk"),
  });
  const leadsTo = (link: string) => data.index.lookupFile(link);
  expect([leadsTo("Tea w/o milk"), leadsTo("w/o milk")]).toEqual([null, "o"]);
  await data.create("note", { id: "tea", title: "Tea w/o milk" }, "", "drinks");
  expect([leadsTo("Tea w/o milk"), leadsTo("w/o milk")]).toEqual(["tea", "o"]);
  expect([...data.index.links.getBacklinkSources("tea")]).toEqual(["a"]);
  await data.moveFile("tea", "kitchen");
  // The title alone still finds the note in its new folder, so the move leaves the link as it was.
  expect(await text("A.md")).toContain("[[Tea w/o milk]] [[w/o milk]]");
  await data.rename("tea", "Black tea");
  expect(await text("A.md")).toContain("[[Black tea]] [[w/o milk]]");
});

it("lists the links that lead to no file, and lets them lead to the chosen note", async () => {
  const { data, text, fs } = await open({
    "a/Plan 2026.md": noteText("a", "Plan 2026", ""),
    "b/Plan 2026.md": noteText("b", "Plan 2026", ""),
    "Bare.md": "[[Paln 2026#Aims|x]] ![[gone.png]] [[New]]",
    "C.md": noteText("c", "C", "[[Paln 2026]] [[Bare]] [[Plan 2026]] [[a/Plan 2026]]").replace(
      "title: C",
      "title: C\nsee: '[[Paln 2026]]'",
    ),
  });
  const listed = async () =>
    (await data.listUnresolvedLinks()).map(({ target, sourceIds }) => [target, sourceIds.length]);
  // C.md has the wrong title in its text and in a property but counts as one source, beside
  // Bare.md. The missing picture isn't listed, as the list is about notes.
  expect(await listed()).toEqual([
    ["Paln 2026", 2],
    ["New", 1],
  ]);
  const [group] = await data.listUnresolvedLinks();
  expect(group!.suggestions.slice(0, 2)).toEqual([
    expect.objectContaining({ id: "a" }),
    expect.objectContaining({ id: "b" }),
  ]);

  // Fails once at C.md and takes itself away before throwing, so the next try gets through. That
  // is why the result below is still complete, with both files changed.
  fs.beforeStep = ({ path }) => {
    if (path !== "C.md") return;
    fs.beforeStep = null;
    throw new Error("Another program holds the file.");
  };
  const rules = [{ raw: group!.target, targetId: "b" }];
  expect(await data.mendUnresolvedLinks(rules)).toEqual({ changedNotes: 2, isComplete: true });
  expect(await text("Bare.md")).toBe("[[b/Plan 2026#Aims|x]] ![[gone.png]] [[New]]");
  const changed = await text("C.md");
  // Writing the property may change its kind of quotes, so either kind is accepted.
  expect(changed).toMatch(/see: ["']\[\[b\/Plan 2026\]\]["']/);
  // Only the link that led nowhere is changed; `[[Plan 2026]]` had its note already and keeps it.
  expect(changed).toContain("\n[[b/Plan 2026]] [[Bare]] [[Plan 2026]]");
  expect(await listed()).toEqual([["New", 1]]);
});
