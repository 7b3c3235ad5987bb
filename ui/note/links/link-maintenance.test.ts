/*
 * Checks that links between notes keep leading to the notes they mean through renames, moves, new
 * notes, changed headings and the cleanup of dead links. The tests share `vault`, made anew before
 * each, which holds titles, folders and bodies in maps and feeds a real link index and a real
 * `LinkMaintenance` from them. A test adds notes, makes a change and compares the bodies with the
 * link text it expects. Where links lead has to be captured before a title or folder changes,
 * because every lookup answers from the vault as it stands at that moment.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { noteTitleKey } from "../title-key";
import { detectHeadingRenames } from "./heading-renames";
import { createLinkIndex } from "./link-index";
import { LinkMaintenance, type LinkMaintenanceOptions } from "./link-maintenance";
import { replaceLinkTarget } from "./link-text";
import type { LinkedNotes, LinkIndex, LinkRewritePort } from "./ports";
import type { LinkedNoteMeta } from "./records";
import { resolveWikilinkTarget } from "./resolve-link-target";
import { applyUnresolvedLinkCleanup, listUnresolvedLinkGroups } from "./unresolved-links";
import { readTitleFirst } from "./wikilinks";

/** A vault in memory whose links go by titles, the shallowest folder first. */
class TestVault {
  readonly metas = new Map<string, LinkedNoteMeta>();
  readonly bodies = new Map<string, string>();
  /**
   * Holds only what goes through `port`. `add` fills the bodies directly, so setting up a test
   * leaves no entries here.
   */
  readonly log: string[] = [];
  readonly warnings: string[] = [];
  bareFile: { title: string; subdir: string; filename: string } | null = null;

  readonly notes: LinkedNotes = {
    getNoteMeta: (id) => this.metas.get(id) ?? null,
    listNotesByTitle: (title) => this.named(title),
    listIndexedNotes: () => [...this.metas.values()],
    lookupNoteIdByTitle: (target) => this.lookUp(target),
    findBareFileForTarget: (target) => (this.bareFile?.title === target ? this.bareFile : null),
  };
  /**
   * Fields are set in the order they are written: this one reads `notes` at once, `ports` reads
   * both, and `maintenance` reads `ports`. Moving one above what it needs would hand on undefined.
   */
  readonly index: LinkIndex = createLinkIndex({
    getNoteMeta: this.notes.getNoteMeta,
    // The link text is first tried as a title that leads to a note. So `[[Gone#x]]` leads to a
    // note titled "Gone#x" if there is one, and otherwise to the heading "x" of "Gone".
    resolveWikilink: (_, link) => this.lookUp(readTitleFirst(link, (title) => this.lookUp(title) !== null).target),
  });
  readonly port: LinkRewritePort = {
    resolveTitleNow: (target) => this.lookUp(target),
    resolveWikilinkNow: (_, link) => this.lookUp(readTitleFirst(link, (title) => this.lookUp(title) !== null).target),
    readBody: async (id) => {
      this.log.push(`read ${id}`);
      const body = this.bodies.get(id);
      // A note in `metas` without a body stands for one that can't be read.
      if (body === undefined) throw new Error("gone");
      return body;
    },
    writeBody: async (id, body) => {
      this.log.push(`write ${id}`);
      this.bodies.set(id, body);
      // A later change in the same test takes its sources from the index, so that has to know the
      // links as they were just written.
      this.index.indexNoteLinks(id, body);
    },
  };
  readonly ports = {
    index: this.index,
    notes: this.notes,
    warn: (message: string) => this.warnings.push(message),
    createSessionId: () => "s1",
  };
  readonly maintenance = new LinkMaintenance(this.ports);

  /** `path` holds the folder and the title; the title is also the id of the first note that has it. */
  add(path: string, body = "", id = path): void {
    // The index looks notes up through `metas`, so the note has to be there before its links are
    // indexed.
    this.place(id, path);
    this.bodies.set(id, body);
    this.index.indexNoteLinks(id, body);
    // A new note can change where links of notes added earlier lead, so the backlinks are worked
    // out again.
    this.index.rebuildLinkBacklinks();
  }

  place(id: string, path: string): void {
    // For "p/x/Plan" the cut is 3, which gives the folder "p/x" and the title "Plan". Without a
    // slash it is -1: the title is then the whole path, and `Math.max` keeps the folder empty
    // where a slice to -1 would give "Pla".
    const cut = path.lastIndexOf("/");
    this.metas.set(id, { id, title: path.slice(cut + 1), subdir: path.slice(0, Math.max(cut, 0)) });
  }

  /** Renames or moves a note as the data layer does: links are remembered before. */
  async change(id: string, path: string, options: LinkMaintenanceOptions = {}) {
    const { title: oldTitle, subdir: oldSubdir } = this.metas.get(id)!;
    // Links that already use the new title don't lead to this note yet, so its backlinks miss
    // them. They are the ones the change could catch.
    const extraSources = this.index.linkSourcesForTitle(path.slice(path.lastIndexOf("/") + 1));
    const sources = [...this.index.getBacklinkSources(id), ...extraSources];
    // Has to come before `place`: afterwards the old title finds nothing, and the new one may find
    // this note.
    const intentMap = this.maintenance.captureLinkIntents(sources, this.port);
    this.place(id, path);
    const { title: newTitle, subdir: newSubdir } = this.metas.get(id)!;
    // The test's own options come last, so they can override these.
    const all = { intentMap, extraSources, detectSideEffects: true, ...options };
    if (oldSubdir === newSubdir) return this.maintenance.rewriteLinksForRename(id, oldTitle, newTitle, this.port, all);
    if (oldTitle === newTitle) return this.maintenance.rewriteLinksForMove(id, oldSubdir, newSubdir, this.port, all);
    const change = { oldTitle, newTitle, oldSubdir, newSubdir };
    return this.maintenance.rewriteLinksForRenameAndMove(id, change, this.port, all);
  }

  private named(title: string): LinkedNoteMeta[] {
    return [...this.metas.values()].filter((note) => noteTitleKey(note.title) === noteTitleKey(title));
  }

  private lookUp(target: string): string | null {
    // An empty folder needs its own case, since splitting "" gives one segment and the root would
    // count as deep as "x".
    const depth = ({ subdir }: LinkedNoteMeta) => (subdir === "" ? 0 : subdir.split("/").length);
    const folder = target.trim().split("/").slice(0, -1).join("/");
    // The slashes in front make whole folder names match: "y" fits "x/y" but not "x/my". A target
    // without a folder fits notes in any.
    const found = this.named(target.slice(target.lastIndexOf("/") + 1))
      .filter(({ subdir }) => `/${subdir}`.endsWith(folder === "" ? "" : `/${folder}`))
      .sort((a, b) => depth(a) - depth(b));
    // At equal depth the note added first wins: the sort is stable, and a map keeps a key's place
    // when it is set again.
    return found[0]?.id ?? null;
  }
}

let vault: TestVault;
beforeEach(() => {
  vault = new TestVault();
});

describe("a renamed or moved note", () => {
  it("takes its links along, and only those", async () => {
    vault.add("p/x/Plan");
    vault.add(
      "a",
      "[[Plan|x]] ![[Plan#Goals]] [[ plan ]] [[x/Plan]]\r\n`[[Plan]]` [[Other]]\r\n```\r\n[[Plan]]\r\n```",
    );
    const result = await vault.change("p/x/Plan", "p/x/Roadmap");
    // Spaces, aliases, headings, line ends and the number of folders stay as written, and links in
    // code are left alone.
    expect(vault.bodies.get("a")).toBe(
      "[[Roadmap|x]] ![[Roadmap#Goals]] [[ Roadmap ]] [[x/Roadmap]]\r\n`[[Plan]]` [[Other]]\r\n```\r\n[[Plan]]\r\n```",
    );
    expect(result).toMatchObject({ sessionId: "s1", sourcesRewritten: 1, sourcesScanned: 1, sideEffectRewrites: 0 });
    await vault.change("p/x/Plan", "q/Roadmap");
    expect(vault.bodies.get("a")).toContain("[[ Roadmap ]] [[q/Roadmap]]");
    // At the root there is no folder left to name, so the link that had one loses it.
    await vault.change("p/x/Plan", "End");
    expect(vault.bodies.get("a")).toContain("[[ End ]] [[End]]");
  });

  it("doesn't catch links that meant nothing or another note", async () => {
    vault.add("y/Road");
    vault.add("x/Plan");
    vault.add("a", "[[Road]] [[y/Road]] [[Dead]]");
    vault.add("b", "[[Plan]]");
    // Moves the note to the root without touching links. Its next title, "Road", then wins over
    // "y/Road" for a plain `[[Road]]`.
    vault.place("x/Plan", "Plan");
    const result = await vault.change("x/Plan", "Road");
    expect(result.sideEffectRewrites).toBe(1);
    expect(vault.bodies.get("a")).toBe("[[y/Road]] [[y/Road]] [[Dead]]");
    expect(vault.bodies.get("b")).toBe("[[Road]]");
    // `[[Dead]]` led nowhere before, so its intent is null and it stays as written, although it
    // now finds this note.
    await vault.change("x/Plan", "Dead");
    expect(vault.bodies.get("a")).toBe("[[y/Road]] [[y/Road]] [[Dead]]");
  });

  it("gets a folder in its links where its title alone leads elsewhere", async () => {
    vault.add("x/y/Plan");
    vault.add("z/Road");
    vault.add("a", "[[Plan]]");
    // "z/Road" is shallower and wins `[[Road]]`, so the link takes one folder after another until
    // it leads to its note: "y/Road" is enough.
    await vault.change("x/y/Plan", "x/y/Road");
    expect(vault.bodies.get("a")).toBe("[[y/Road]]");
    vault.add("b", "[[Road]]");
    // Now three folders deep, the note loses `[[Road]]` to "x/y/Road", which is two deep.
    await vault.change("z/Road", "z/w/v/Road");
    expect(vault.bodies.get("b")).toBe("[[v/Road]]");
  });

  it("takes links along whose title holds signs of its own", async () => {
    vault.add("x/Plan");
    vault.add("a", "[[Plan]] [[Plan#Goals|g]] [[x/Plan^b]]");
    await vault.change("x/Plan", "x/C# tips");
    expect(vault.bodies.get("a")).toBe("[[C# tips]] [[C# tips#Goals|g]] [[x/C# tips^b]]");
    // The links now hold a "#" that belongs to the title. Only by matching the known title first
    // is "C# tips#Goals" split before "Goals" and not after "C".
    await vault.change("x/Plan", "y/C# tips");
    expect(vault.bodies.get("a")).toBe("[[C# tips]] [[C# tips#Goals|g]] [[y/C# tips^b]]");
    await vault.change("x/Plan", "y/Road");
    expect(vault.bodies.get("a")).toBe("[[Road]] [[Road#Goals|g]] [[y/Road^b]]");
  });

  it("leaves links alone that can't be written", async () => {
    vault.add("Plan");
    vault.add("a", "[[Plan]]");
    // The brackets in this title would close the link early, so the old text is kept although it
    // leads nowhere now.
    await vault.change("Plan", "a]] b");
    expect(vault.bodies.get("a")).toBe("[[Plan]]");
    expect(replaceLinkTarget("Plan#a|b", "a [b]")).toBe("a [b]#a|b");
    expect(replaceLinkTarget("Plan", "a]] b")).toBeNull();
  });

  it("goes on past notes that can't be read, and stops when told to", async () => {
    vault.add("Plan");
    // Two links in each note show that a note is written once, however many of its links change.
    for (const id of ["a", "b", "c", "d"]) vault.add(id, "[[Plan]] [[Plan]]");
    vault.bodies.delete("a");
    let written = 0;
    const progress = { onProgress: (count: number) => (written = count), shouldCancel: () => written === 2 };
    const result = await vault.change("Plan", "Road", { progress });
    // The unreadable "a" counts as scanned but not as rewritten. The run stops after "c", which
    // leaves "d" as remaining.
    expect(result).toMatchObject({ sourcesRewritten: 2, sourcesScanned: 3, cancelled: true, remaining: ["d"] });
    expect(vault.log).toEqual(["read a", "read b", "write b", "read c", "write c"]);
    expect(vault.warnings).toEqual(["readBody failed; skipping source"]);
  });
});

it("keeps links with the notes they meant when a new note takes their title", async () => {
  vault.add("x/Road");
  vault.add("a", "[[Road|r]]");
  // Taken before the note exists, while `[[Road]]` still leads to "x/Road". The title in lower
  // case finds the same links.
  const snapshot = vault.maintenance.captureTitleLinkIntents("new", "road", "", vault.port);
  vault.add("Road", "", "new");
  expect((await vault.maintenance.preserveLinksForNewTitle(snapshot, vault.port)).sideEffectRewrites).toBe(1);
  expect(vault.bodies.get("a")).toBe("[[x/Road|r]]");
});

describe("renamed headings", () => {
  // A rename is told only where it is clear: swapped headings, one of two equal headings, a change
  // of level along with the text, or another number of headings give none. The id comment after a
  // heading is not part of its text.
  it.each([
    ["# A\n## Goals", "# A\n## Aims <!--^=abcd1234-->", [{ oldText: "Goals", newText: "Aims" }]],
    ["# A\n## Goals", "# B\n## Goals", [{ oldText: "A", newText: "B" }]],
    ["# A\n# B", "# B\n# A", []],
    ["# A\n# A", "# A\n# B", []],
    ["# A\n# B", "# A\n## C", []],
    ["# A", "# B\n# C", []],
  ])("%j to %j", (before, after, expected) => {
    expect(detectHeadingRenames(before, after)).toEqual(expected);
  });

  it("take the links to them along", async () => {
    vault.add("Plan", "# Goals");
    // The link with a block keeps its old heading, as a block id finds its place without it.
    vault.add("a", "[[Plan#Goals|x]] [[Plan#Goals^b]] [[Other#Goals]] [[Plan]]");
    await vault.maintenance.rewriteLinksForHeadingRenames("Plan", [{ oldText: "Goals", newText: "Aims" }], vault.port);
    expect(vault.bodies.get("a")).toBe("[[Plan#Aims|x]] [[Plan#Goals^b]] [[Other#Goals]] [[Plan]]");
    vault.add("C# #1", "# Goals");
    // `[[C#Goals]]` names a heading of a note "C", not of "C# #1", so it has to stay.
    vault.add("b", "[[C# #1#Goals|x]] [[C# #1]] [[C#Goals]]");
    await vault.maintenance.rewriteLinksForHeadingRenames("C# #1", [{ oldText: "Goals", newText: "Aims" }], vault.port);
    expect(vault.bodies.get("b")).toBe("[[C# #1#Aims|x]] [[C# #1]] [[C#Goals]]");
  });
});

describe("dead links", () => {
  // Runs after the outer hook, so it fills the new vault. "Gone#x" and " gone " name the same
  // missing note, while `[[#here]]` leads into its own note and is not dead.
  beforeEach(() => {
    vault.add("Roadmap 2026");
    vault.add("Recipes");
    vault.add("a", "[[Raodmap 2026]] [[Gone#x]] [[Recipes]]");
    vault.add("b", "[[ gone |g]] [[#here]]");
  });

  it("are grouped by what they name, with what they may have meant", async () => {
    vault.bareFile = { title: "Gone", subdir: "", filename: "Gone.md" };
    const groups = await listUnresolvedLinkGroups(vault.ports);
    expect(groups.map(({ target, sourceIds }) => [target, sourceIds])).toEqual([
      ["Gone", ["a", "b"]],
      ["Raodmap 2026", ["a"]],
    ]);
    expect(groups[0]!.suggestions).toEqual([{ kind: "bare", ...vault.bareFile }]);
    expect(groups[1]!.suggestions).toEqual([{ kind: "note", id: "Roadmap 2026", title: "Roadmap 2026", subdir: "" }]);
  });

  it("are not those whose note has a sign in its title", async () => {
    // With this note in place `[[Gone#x]]` is a live link to it, so a rule for "Gone" may only
    // change the plain `[[Gone]]`.
    vault.add("Gone#x");
    vault.add("c", "[[Gone#x]] [[Gone]]");
    await applyUnresolvedLinkCleanup(vault.ports, [{ raw: "Gone", targetId: "Recipes" }], vault.port);
    expect(vault.bodies.get("c")).toBe("[[Gone#x]] [[Recipes]]");
  });

  it("can be pointed at a note", async () => {
    const rules = [
      { raw: "GONE", targetId: "Recipes" },
      { raw: "Raodmap 2026", targetId: "deleted" },
    ];
    // The first rule matches in any case and keeps heading, alias and spaces. The second names a
    // note that doesn't exist, so it is skipped with a warning and its link stays dead.
    const result = await applyUnresolvedLinkCleanup(vault.ports, rules, vault.port);
    expect(result.sourcesRewritten).toBe(2);
    expect(vault.bodies.get("a")).toBe("[[Raodmap 2026]] [[Recipes#x]] [[Recipes]]");
    expect(vault.bodies.get("b")).toBe("[[ Recipes |g]] [[#here]]");
    expect(vault.warnings).toEqual(["cleanup: target note not found; skipping rule"]);
  });
});

// A block goes before a heading: with the missing heading "x" the link still finds its block. An
// id that is no block in the text is looked for among the ink bookmarks before it counts as lost.
it.each([
  [{ target: "n" }, { kind: "note", noteId: "n" }],
  [
    { target: "n", heading: "Plan" },
    { kind: "heading", noteId: "n", heading: "Plan", text: "Plan", lineStart: 0, lineEnd: 1 },
  ],
  [
    { target: "n", heading: "plan" },
    { kind: "heading", noteId: "n", heading: "Plan", lineStart: 0 },
  ],
  [
    { target: "n", heading: "x", block: "abcd1234" },
    { kind: "block", blockId: "abcd1234", lineStart: 1, lineEnd: 1 },
  ],
  [
    { target: "n", block: "mark" },
    { kind: "inkBookmark", noteId: "n", bookmarkId: "mark", name: "M" },
  ],
  [
    { target: "n", block: "none" },
    { kind: "lost", reason: "block", stable: true },
  ],
  [
    { target: "n", heading: "none" },
    { kind: "lost", reason: "heading", stable: true },
  ],
  [{ target: "gone" }, { kind: "lost", reason: "note", stable: true }],
])("resolves %j", async (target, expected) => {
  const resolution = await resolveWikilinkTarget(
    {
      // Takes any target as a note id, so "gone" is lost only because its body comes back as null.
      resolveNoteIdForWikilink: ({ target: noteId }) => ({ noteId, stable: true }),
      readBody: async (noteId) => (noteId === "n" ? "# Plan ^x\nText <!--^=abcd1234-->" : null),
      readInkBookmarks: async () => [{ id: "mark", name: "M" }],
    },
    target,
  );
  // Compares only the fields a row lists, so a row can leave out what it isn't about.
  expect(resolution).toMatchObject(expected);
});
