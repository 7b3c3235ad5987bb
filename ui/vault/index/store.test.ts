/*
 * Checks the index through its public lookups after notes, bare files and assets were entered,
 * changed, moved and removed. Most tests fill an index by hand with `note` and `indexOf`; those
 * that need whole files with links, or a complete list of assets, open one with `openTestIndex`.
 * The steps within a test build on each other, so their order matters: later expectations count on
 * the earlier changes.
 */
import { expect, it } from "vitest";
import { buildAssetMeta, buildBareFileMeta } from "./build-records";
import { fileKeyOf } from "./path-rules";
import type { NoteMeta } from "./records";
import { noteText, openTestIndex } from "./test-index";
import { createVaultIndex } from "./vault-index";

/**
 * The title comes from the file name unless `fields` gives another, which is how a test gets a
 * note whose title and file name differ.
 */
function note(id: string, path: string, fields: Partial<NoteMeta> = {}): NoteMeta {
  const slash = path.lastIndexOf("/");
  // At the root `lastIndexOf` gives -1. Without `Math.max` the folder of "Plan.md" would be
  // "Plan.m" instead of "".
  const [subdir, filename] = [path.slice(0, Math.max(0, slash)), path.slice(slash + 1)];
  return { id, type: "note", title: filename.replace(".md", ""), subdir, filename, lastModified: 1, ...fields };
}

function indexOf(...notes: NoteMeta[]) {
  const index = createVaultIndex();
  for (const each of notes) index.upsertNoteMeta(each);
  return index;
}

it("finds the note a link means: the shallowest of that title, or the one in the named folder", () => {
  const index = indexOf(
    note("deep", "Areas/x/Plan.md"),
    note("areas", "Areas/Plan.md"),
    note("projects", "Projects/Plan.md"),
    note("renamed", "Projects/Old name.md", { title: "Fresh" }),
  );
  // Two notes lie one folder deep, and the one in Areas wins over the one in Projects;
  // "Areas/x/Plan.md" is deeper and loses to both.
  expect(index.lookupNoteIdByTitle(" pLAN ")).toBe("areas");
  // A save changes nothing about it.
  index.upsertNoteMeta(note("areas", "Areas/Plan.md", { status: "done" }));
  index.patchNoteMeta("areas", { status: "open" });
  expect(index.lookupNoteIdByTitle("Plan")).toBe("areas");
  expect(index.lookupNoteIdByTitle("Projects/Plan")).toBe("projects");
  // A path finds the note by its file name, although its title is "Fresh".
  expect(index.lookupNoteIdByTitle("Projects/Old name.md")).toBe("renamed");
  expect(index.lookupNoteIdByTitle("Nowhere/Plan")).toBeNull();
  index.upsertNoteMeta(note("root", "Plan.md"));
  expect(index.lookupNoteIdByTitle("Plan")).toBe("root");
  index.removeNoteMeta("root");
  index.patchNoteMeta("areas", { title: "Other" });
  // With "areas" renamed and "root" gone, "projects" is shallower than "deep".
  expect(index.lookupNoteIdByTitle("plan")).toBe("projects");
});

it("tells notes whose names differ only in letter case by how a link is written", () => {
  const index = indexOf(
    note("big", "Work/Plan B.md"),
    note("small", "Work/plan b.md"),
    note("deep", "Work/Old/plan b.md"),
    note("E", "Caf\u00c9.md"),
    note("e", "caf\u00e9.md"),
  );
  // "PLAN b" is spelled like neither note and gets "big". "ork/Plan B" finds nothing, since a
  // folder must match as a whole name. "Old/Plan B" gets "deep" in spite of its case, as no other
  // note lies in such a folder. The last two write their accent as a separate character.
  const links = ["Plan B", "plan b", "PLAN b", "Work/plan b", "ork/Plan B", "Old/Plan B", "CAFE\u0301", "cafe\u0301"];
  const found = links.map((link) => index.lookupFile(link));
  expect(found).toEqual(["big", "small", "big", "small", null, "deep", "E", "e"]);
  index.upsertNoteMeta(note("inner", "In/Work/plan b.md"));
  index.upsertNoteMeta(note("other", "In/Work/Plan B.md"));
  // The folder is written "work" in both links, so only the case of the file name can tell the two
  // notes apart.
  expect(["In/work/plan b", "In/work/Plan B"].map((link) => index.lookupFile(link))).toEqual(["inner", "other"]);
});

it("keeps each path for one entry, and replaces records instead of changing them", () => {
  const index = indexOf(note("a", "A.md", { status: "open", due: "2026-01-01" }));
  index.putBareFile(buildBareFileMeta(null, "B.md", "", 1));
  const before = index.getNoteMeta("a")!;
  // An undefined value takes the field away, and a new file name leaves the title "A" as it was.
  index.patchNoteMeta("a", { status: undefined, filename: "C.md" } as Partial<NoteMeta>);
  expect(before).toMatchObject({ status: "open", filename: "A.md" });
  expect(index.getNoteMeta("a")).toEqual(note("a", "C.md", { title: "A", due: "2026-01-01" }));
  expect(index.getNoteMetaByPath("A.md")).toBeNull();
  index.upsertNoteMeta(note("b", "B.md"));
  // The note has taken over the path, so the bare file there had to go.
  expect(index.getBareFile("B.md")).toBeNull();
  index.patchNoteMeta("unknown", { title: "X" });
  // The unknown id added nothing: only "a" and "b" are there.
  expect(index.listNoteMeta()).toHaveLength(2);
});

it("follows a file without an id there and back again, and to its end", () => {
  const index = createVaultIndex();
  index.putBareFile(buildBareFileMeta(null, "A.md", "", 1));
  const [a, b] = ["A.md", "B.md"].map(fileKeyOf) as [string, string];
  index.moveBareFile("A.md", "B.md");
  expect(index.currentKeyOf(a)).toBe(b);
  index.moveBareFile("B.md", "A.md");
  // Coming back to A.md must remove the step from `a` to `b`, or the two keys would lead to each
  // other without end.
  expect(index.currentKeyOf(b)).toBe(a);
  index.removeBareFile("", "A.md");
  // The file is gone, but its old key still leads to the last one it had.
  expect(index.currentKeyOf(b)).toBe(a);
});

it("pages through the notes with a value, which keeps up with every change", () => {
  const index = indexOf(
    note("1", "1.md", { custom: { project: "x" } }),
    note("2", "2.md", { custom: { project: "x" }, private: true }),
    note("3", "3.md", { custom: { project: "x" } }),
    note("4", "4.md", { custom: { project: "y", rank: 1 } }),
  );
  const seen: string[] = [];
  // `push` returns the new length, so the visitor goes on after each note it records, and stops
  // before recording `stopAt`.
  const visit = (offset: number, stopAt?: string) =>
    index.visitScalarPropertyBucket("project", "x", offset, ({ id }) => id !== stopAt && seen.push(id) > 0);
  // Note "2" is private and takes no position, so "3" stands at 1. It was refused, so the next
  // page begins with it.
  expect(visit(0, "3")).toEqual({ nextOffset: 1, exhausted: false });
  expect(visit(1)).toEqual({ nextOffset: 2, exhausted: true });
  expect(seen).toEqual(["1", "3"]);
  index.patchNoteMeta("4", { custom: { project: "x" } });
  index.removeNoteMeta("1");
  expect(visit(0)).toEqual({ nextOffset: 2, exhausted: true });
  expect(seen.slice(2)).toEqual(["3", "4"]);
  // An offset past the end visits nothing, and the answer is the number of visible notes, not 9.
  expect(visit(9)).toEqual({ nextOffset: 2, exhausted: true });
  for (const offset of [-1, 2.5]) expect(() => visit(offset)).toThrow("non-negative integer");
  expect(() => index.visitScalarPropertyBucket("project", ["x"], 0, () => true)).toThrow("finite scalar value");
});

it("finds assets by their path or the end of it, once all are known", async () => {
  const empty = createVaultIndex();
  empty.putAsset(buildAssetMeta("a.png", 1));
  // As long as not all assets are known, even one that was put in isn't reported as found.
  expect(empty.lookupAssetPath("a.png")).toEqual({ state: "unknown" });
  const { index } = await openTestIndex({
    "Projects/img/A.PNG": "",
    "Areas/img/a.png": "",
    "Work/img/a.png": "",
    "b.pdf": "",
    "x/ü.png": "",
  });
  expect(index.lookupAssetPath("u\u0308.png")).toMatchObject({ path: "x/ü.png" });
  // Three paths end this way when case is ignored. Two are spelled exactly so, hence `ambiguous`,
  // and the one in Areas comes first.
  expect(index.lookupAssetPath("img/a.png")).toEqual({ state: "found", path: "Areas/img/a.png", ambiguous: true });
  expect(index.lookupAssetPath("Projects/img/a.png")).toMatchObject({ path: "Projects/img/A.PNG", ambiguous: false });
  expect(index.lookupAssetPath("A.PNG")).toEqual({ state: "found", path: "Projects/img/A.PNG", ambiguous: false });
  // No file is spelled "A.png", so all three that differ only in case are candidates.
  expect(index.lookupAssetPath("A.png")).toMatchObject({ path: "Areas/img/a.png", ambiguous: true });
  expect(index.lookupAssetPath("mg/a.png")).toEqual({ state: "missing" });
  index.removeAsset("b.pdf");
  expect(index.lookupAssetPath("b.pdf")).toEqual({ state: "missing" });
});

it("knows which notes share a handwriting file, by a token that lasts as long as the pair", () => {
  const ink = { type: "ink", inkFile: "Shared.ink.json" };
  const index = indexOf(note("a", "A.md", ink), note("b", "B.md", ink));
  const token = index.getInkPairToken("a");
  expect(index.listInkSidecarOwners("Shared.ink.json")).toEqual(["a", "b"]);
  index.upsertNoteMeta(note("a", "A.md", { ...ink, status: "done" }));
  // The status has no bearing on the pair, so the token must be the same object; `private` does,
  // as the next step shows.
  expect(index.getInkPairToken("a")).toBe(token);
  index.patchNoteMeta("a", { private: true });
  expect(index.getInkPairToken("a")).not.toBe(token);
  index.removeNoteMeta("b");
  expect(index.listInkSidecarOwners("Shared.ink.json")).toEqual(["a"]);
});

it("drops everything that is not to be kept, with its links", async () => {
  const { index } = await openTestIndex({
    "Keep/A.md": noteText("a", "A", "[[B]]"),
    "Go/B.md": noteText("b", "B", "[[A]]"),
    "Go/A copy.md": noteText("a", "A copy"),
    "Go/c.png": "",
    "Go/d.md": "",
  });
  expect(index.isDuplicateNoteId("a")).toBe(true);
  // Go holds four files, of which "Go/A copy.md" shares its id with the note that stays; the count
  // is three.
  expect(index.pruneVaultIndex((path) => path.startsWith("Keep"))).toBe(3);
  expect(index.listIndexedPaths()).toEqual(["Keep/A.md"]);
  expect(index.listFolders()).toEqual(["Keep"]);
  expect(index.isDuplicateNoteId("a")).toBe(false);
  expect(index.links.getBacklinkSources("a").size).toBe(0);
  // The link stays as it was written, but leads nowhere now that "B" is gone.
  expect(index.links.getOutgoingLinks("a")).toMatchObject([{ raw: "B", targetId: null }]);
});
