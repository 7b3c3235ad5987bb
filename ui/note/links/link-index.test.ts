/*
 * Drives one in-memory link index per test against a small map of notes, and checks which
 * backlinks it finds, whom it tells of changes, and what survives being stored. The index asks its
 * two callbacks about notes at the moment of a lookup, so a test changes the map first and calls
 * the index afterwards. Going through the stored form empties the index and leaves the links
 * unread, until a query about a note or a full read takes them in.
 */
import fc from "fast-check";
import { beforeEach, describe, expect, it } from "vitest";
import { atOnce } from "../../../shared/slices";
import { noteTitleKey } from "../title-key";
import { extractLinkDestinations } from "./link-destinations";
import { createLinkIndex } from "./link-index";
import { groupFileReferences } from "./outgoing-links";
import type { LinkIndex } from "./ports";
import type { LinkedNoteMeta } from "./records";

let notes: Map<string, LinkedNoteMeta>;
let index: LinkIndex;
/**
 * One entry for each notification, its ids sorted because a set's order depends on how the change
 * was worked out.
 */
let told: string[][];

/**
 * The note must be in the map before its links are looked up. Indexing the body settles where its
 * own links lead; the refresh with no old title then looks up links of earlier notes that name
 * this title and led nowhere so far.
 */
function add(id: string, title: string, body: string, subdir = ""): void {
  notes.set(id, { id, title, subdir });
  index.indexNoteLinks(id, body);
  index.refreshLinksForTitle(id, null, title);
}

beforeEach(() => {
  notes = new Map();
  told = [];
  index = createLinkIndex({
    getNoteMeta: (id) => notes.get(id) ?? null,
    // The first match in insertion order wins. A target with a slash must be the end of
    // "folder/title", in the same case: "x/A" fits title "A" in folder "x", but not without a
    // folder, where the text is "/A".
    resolveWikilink: (_, { target }) => {
      const isMeant = (note: LinkedNoteMeta) =>
        target.includes("/")
          ? `${note.subdir}/${note.title}`.endsWith(target)
          : noteTitleKey(note.title) === noteTitleKey(target);
      return [...notes.values()].find(isMeant)?.id ?? null;
    },
  });
  index.onBacklinksChanged((ids) => told.push([...ids].sort()));
});

/** Stores all links in the form of the index file and takes them back, not read yet. */
function reload(): { links: Record<string, unknown> } {
  // Both lists must be taken before the index is cleared. Passing through JSON drops undefined
  // values as a real file would, so a note may have references but no entry among the links.
  const links = JSON.parse(JSON.stringify(Object.fromEntries(index.compactLinks())));
  const references = JSON.parse(JSON.stringify(Object.fromEntries(index.compactFileReferenceSpecs())));
  index.clearLinkIndex();
  for (const id of Object.keys(references)) {
    index.keepStoredLinks(id, { references: references[id], links: links[id] });
  }
  return { links };
}

it("stores the references of each note once, also when its links are read meanwhile", () => {
  for (const id of ["a", "b", "c"]) add(id, id, "[[a]] [[b]]");
  reload();
  const stored: string[] = [];
  for (const [id] of index.compactFileReferenceSpecs()) {
    // Reading everything after the first step moves "b" and "c" from the unread links to the known
    // ones while the generator is still running. It fixed its list of ids at the start, so none
    // comes twice or gets lost.
    if (stored.length === 0) atOnce(index.readStoredLinks());
    stored.push(id);
  }
  expect(stored).toEqual(["a", "b", "c"]);
});

/**
 * Pairs of source id and number of links, in the order of the sources' titles.
 */
const sourcesOf = (id: string) => index.listBacklinks(id).map(({ source, count }) => [source.id, count]);

it.each([
  ["[[Meeting notes]]", "meeting Notes", true],
  ["[[Work/Meeting notes#Aims|them]]", "Meeting notes", true],
  ["[them](Work/Meeting%20notes.md)", "Meeting notes", true],
  ['[[The "new" C# \\ plan]]', 'The "new" C# \\ plan', true],
  ["[[Cafe\u0301 au lait]]", "Café au lait", true],
  ["[[Café au lait]]", "Cafe\u0301 au lait", true],
  ["[x](%D0%9F%D0%BB%D0%B0%D0%BD.md)", "план", true],
  ["[[東京の旅]] [[한글]]", "한글", true],
  ["[[東京の旅]]", "東京", true],
  ["[[Meeting]] notes [[Notes of a meeting]]", "Meeting notes", false],
  ["[[Cafe]]", "Cafes", false],
  ["[[東京の旅]]", "京都", false],
  [
    `[x](${encodeURIComponent("Протокол собрания жильцов о ремонте крыши и подвала за 2024 год")})`,
    "Отчёт за 2024 v2",
    false,
  ],
])("tells before it reads %s whether that may name “%s”", (body, title, expected) => {
  add("a", "A", body);
  reload();
  // True only means "perhaps": "東京" is found inside "東京の旅", though that link names another title.
  // False has to be certain, since a caller may then leave the links unread.
  expect(atOnce(index.mayNameUnread(title))).toBe(expected);
  for (const _ of index.readStoredLinks());
  // With nothing left unread the answer is false even for titles that are linked.
  expect(atOnce(index.mayNameUnread(title))).toBe(false);
});

describe("backlinks", () => {
  it("follow notes as they come, change their title and go", () => {
    add("b", "B", "[[ a ]] ![[A|x]]\n[[A#H]] [[B]]\n[[x/A]]");
    expect(sourcesOf("a")).toEqual([]);
    add("a", "A", "");
    // "[[ a ]]", "![[A|x]]" and "[[A#H]]" count. "[[x/A]]" doesn't, as the note has no folder yet,
    // and "[[B]]" leads to its own note, which is never a backlink.
    expect(sourcesOf("a")).toEqual([["b", 3]]);
    expect(sourcesOf("b")).toEqual([]);
    notes.set("a", { id: "a", title: "A", subdir: "x" });
    // The title stays the same, but the new folder makes "[[x/A]]" fit as well, so the count goes
    // from 3 to 4.
    index.refreshLinksForTitle("a", "A", "A");
    expect(sourcesOf("a")).toEqual([["b", 4]]);
    expect(index.listFragmentBacklinks("a", "heading", "H")).toMatchObject([{ count: 1, occurrences: [{ line: 2 }] }]);

    notes.set("a", { id: "a", title: "C", subdir: "" });
    index.refreshLinksForTitle("a", "A", "C");
    expect(sourcesOf("a")).toEqual([]);
    expect(told.at(-1)).toEqual(["a"]);
    notes.set("a", { id: "a", title: "A", subdir: "" });
    index.refreshLinksForTitle("a", "C", "A");

    // Removing the links looks up again whatever led to the note, so it has to be gone from the
    // map for another note of that name to be found.
    notes.delete("a");
    index.removeNoteLinks("a");
    expect(told.at(-1)).toEqual(["a"]);
    expect(index.getOutgoingLinks("b").map(({ targetId }) => targetId)).toEqual([null, null, null, "b", null]);
    add("a2", "a", "");
    expect(sourcesOf("a2")).toEqual([["b", 3]]);
  });

  it("tell of changed lines and counts, but not of a save that changed nothing", () => {
    add("a", "A", "");
    add("b", "B", "x\n[[A]]");
    told = [];
    index.indexNoteLinks("b", "x\n[[A]]");
    expect(told).toEqual([]);
    // Each body differs from the one before in something a backlink shows: the line's text, its
    // number (2 becomes 3), the count, the part linked to, and at last the link itself.
    for (const body of ["x\n[[A]] y", "\nx\n[[A]] y", "\nx\n[[A]] y [[A]]", "[[A#h]]", ""])
      index.indexNoteLinks("b", body);
    expect(told).toEqual(Array(5).fill(["a"]));
    expect(index.getBacklinkSources("a").size).toBe(0);
  });

  it("tell those who watch a note when it is renamed or removed", () => {
    add("a", "A", "");
    let calls = 0;
    const stop = index.watchBacklinks("a", () => {
      calls += 1;
    });
    // Nothing links to "a", so no backlink changes; its watcher is called all the same.
    index.refreshLinksForTitle("a", "A", "A2");
    index.removeNoteLinks("a");
    stop();
    index.removeNoteLinks("a");
    expect(calls).toBe(2);
  });

  it("can be visited in steps", () => {
    add("a", "A", "");
    add("b", "B", "[[A]] [[A]]\n[[A^one]]");
    add("c", "C", "[[A^one]]");
    notes.delete("b");
    // A source without a note is skipped and takes up no position, so "c" alone counts.
    expect(index.visitBacklinks("a", null, 0, () => true)).toEqual({ nextOffset: 1, exhausted: true });
    notes.set("b", { id: "b", title: "B", subdir: "" });
    const seen: unknown[] = [];
    const visit = (blockRef: string | null, offset: number, limit: number) =>
      index.visitBacklinks("a", blockRef, offset, ({ source, occurrence }) => {
        if (seen.length === limit) return false;
        return seen.push([source.id, occurrence?.line]) > 0;
      });
    expect(visit(null, 2, 1)).toEqual({ nextOffset: 3, exhausted: false });
    expect(visit(null, 3, 9)).toEqual({ nextOffset: 4, exhausted: true });
    // With a block given, positions count only links to that block: "b" is 0 and "c" is 1.
    expect(visit("one", 1, 9)).toEqual({ nextOffset: 2, exhausted: true });
    expect(seen).toEqual([
      ["b", 2],
      ["c", 1],
      ["c", 1],
    ]);
    // Without sources the offset comes back as it was given.
    expect(visit("none", 5, 9)).toEqual({ nextOffset: 5, exhausted: true });
    expect(() => visit(null, -1, 9)).toThrow("Backlink visit offset must be a non-negative integer.");
  });

  it("are found at the end of a bulk load", () => {
    index.beginLinkIndexBulk();
    add("b", "B", "[[A]]");
    add("a", "A", "");
    expect([told, sourcesOf("a")]).toEqual([[], []]);
    index.endLinkIndexBulk();
    expect([told, sourcesOf("a")]).toEqual([[["a"]], [["b", 1]]]);
  });

  it("stay known while a bulk load looks them up again", () => {
    add("a", "A", "");
    add("b", "B", "[[A]]");
    told.length = 0;
    index.beginLinkIndexBulk();
    index.rebuildLinkBacklinks();
    // Links looked up before the bulk load keep their targets until it ends, and as the new lookup
    // finds the same, nobody is told.
    expect(sourcesOf("a")).toEqual([["b", 1]]);
    index.endLinkIndexBulk();
    expect([told, sourcesOf("a")]).toEqual([[], [["b", 1]]]);
  });
});

it("gives the references that the parser finds, whichever short way it took, also after they were stored", () => {
  const plain = [
    "[[A]]",
    "![[A]]",
    "[[ A ]]",
    "[[A |x]]",
    "[[A#h\\|x]]",
    "[[",
    "]]",
    "[",
    "!",
    "\\",
    "a",
    " ",
    "\n",
    "\r\n",
  ];
  const marks = ["`", "```", "~~~", "    ", "\t", "<div>", "[t](f.md)", "[t]: f.md", "quimbel-region", "\n\n"];
  const textOf = (pieces: string[]) =>
    fc.array(fc.constantFrom(...pieces), { size: "medium" }).map((all) => all.join(""));
  // The same index serves all runs, so each body also replaces the links that the run before left
  // behind, stored and read again.
  fc.assert(
    fc.property(fc.oneof(textOf(plain), textOf([...plain, ...marks])), (body) => {
      // Signs in a comment at the end make no link, but call for the parser and for a look at each line.
      const parsed = groupFileReferences(extractLinkDestinations(`${body}\n\n<!-- ]( ~~~ -->`));
      index.indexNoteLinks("a", body);
      expect(index.getFileReferenceSpecs("a")?.links).toEqual(parsed.links);
      const before = [index.serializeLinkIndex(), index.serializeFileReferenceSpecs()];
      reload();
      expect([index.serializeLinkIndex(), index.serializeFileReferenceSpecs()]).toEqual(before);
    }),
    { numRuns: 1_000 },
  );
});

describe("the stored index", () => {
  it("comes back without lines, and gets them with the next save", () => {
    add("a", "A", "");
    add("__proto__", "B", "[[A]] ![[A]] [t](f.md) [[C]]");
    const links = index.serializeLinkIndex();
    reload();
    told = [];
    // An unread note is listed as a source already, but its backlinks are missing until it is
    // read.
    expect([index.listLinkSources().sort(), sourcesOf("a")]).toEqual([["__proto__", "a"], []]);
    for (const _ of index.readStoredLinks());
    expect(told).toEqual([["a"]]);
    expect(index.serializeLinkIndex()).toEqual(links);
    expect(index.getFileReferenceSpecs("__proto__")?.links).toContainEqual({
      kind: "markdown-link",
      destination: "f.md",
      count: 1,
    });
    expect(index.listBacklinks("a")).toMatchObject([{ count: 2, occurrences: [] }]);
    expect(index.linkSourcesForTitle("c")).toEqual(["__proto__"]);
    // Without known lines a source is visited once with null, although its count is 2.
    expect(index.visitBacklinks("a", null, 0, ({ occurrence }) => occurrence === null)).toEqual({
      nextOffset: 1,
      exhausted: true,
    });
  });

  it("is short for the file of the index, and the same when it comes back", () => {
    add("a", "A", "");
    add("b", "B", "[[A]] [[A|x]] ![[p.png]] [[A]] [t](f.md)");
    add("c", "C", "[[A]] ![[A]] [[ A ]]\n\n<div>\n[[Hidden]]\n</div>");
    const state = () => [index.serializeLinkIndex(), index.serializeFileReferenceSpecs(), sourcesOf("a")];
    const before = structuredClone(state());
    // Links that come out as undefined vanish in JSON; here only those of "c" are written apart
    // from the references.
    expect(Object.keys(reload().links)).toEqual(["c"]);
    expect(state()).toEqual(before);
  });

  it("leaves out what isn't right", () => {
    const flags = { hasWikilink: false, hasTransclusion: false };
    // The number is dropped and " y " is trimmed. With both flags false, the kind of link becomes
    // unknown and the count of 7 gives way to 1.
    index.keepStoredLinks("a", { links: ["x", 1, { raw: " y ", ...flags, occurrenceCount: 7 }] });
    index.keepStoredLinks("b", { links: 1 });
    expect(
      [...index.getOutgoingLinkMap("a").values()].map((link) => [link.raw, link.hasWikilink, link.occurrenceCount]),
    ).toEqual([
      ["x", null, 1],
      ["y", null, 1],
    ]);
    const good = { kind: "wikilink", destination: "x", count: 1 };
    index.keepStoredLinks("a", { references: { links: [good], unsupported: false } });
    // One wrong entry discards all references of the note, the good one included; for "c" the
    // missing flag does the same.
    index.keepStoredLinks("b", { references: { links: [good, { ...good, kind: "other" }], unsupported: false } });
    index.keepStoredLinks("c", { references: { links: [good] } });
    expect(Object.keys(index.serializeFileReferenceSpecs())).toEqual(["a"]);
  });
});
