/*
 * Builds small vaults, renames or moves something in them, through the data layer or behind its
 * back on the disk, and compares the texts of the files that link to it. A file without an id goes
 * by a key made of its path: with bare: before it in the link index, with raw: when files are
 * moved. If the data layer does the renaming and the disk has room, links are right once the call
 * resolves, so texts are compared at once. After a rename by another program the tests catch up
 * with the disk and poll.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { noteText, openTestVault, type TestVault } from "../test-vault";

/**
 * Shuts the vault down when the test ends, also if an expectation fails.
 */
async function open(...args: Parameters<typeof openTestVault>): Promise<TestVault> {
  const vault = await openTestVault(...args);
  onTestFinished(() => vault.data.shutdown());
  return vault;
}

it("lets links in files without an id and in properties follow a renamed note", async () => {
  const { data, text } = await open({
    "Target.md": noteText("t", "Target"),
    "One.md": "See [[Target]]\r\n[t](Target.md)\r\n",
    "Two.md": '---\nup: "[[Target|x]]"\nlist:\n  - "[[Target#Goals]]"\n  - 7\n# mine\n---\nText',
    "Three.md": noteText("three", "Three", "", 'up: "[[Target]]"\n'),
  });
  // Two links in One.md, two in the properties of Two.md and one in Three.md; the 7 in the list
  // isn't one.
  expect(data.index.links.countBacklinks("t")).toBe(5);
  await data.rename("t", "Aim");
  expect(await text("One.md")).toBe("See [[Aim]]\r\n[t](Aim.md)\r\n");
  expect(await text("Two.md")).toBe('---\nup: "[[Aim|x]]"\nlist:\n  - "[[Aim#Goals]]"\n  - 7\n# mine\n---\nText');
  expect(await text("Three.md")).toContain('up: "[[Aim]]"');
});

it("finds a file by its name, also once it has an id, and lets links by that name follow", async () => {
  const { data, text } = await open({
    "docs/2024-plan.md": "---\ntitle: Plan of 2024\n---\nText",
    "A.md": "[[2024-plan]] [[2024-plan.md|x]] [[docs/2024-plan]] [[Plan of 2024]] [[docs/2024-plan.md#Goals]]",
  });
  const leads = () => data.index.links.getOutgoingLinks("bare:A.md").map(({ targetId }) => targetId);
  expect(leads()).toEqual(Array(5).fill("bare:docs/2024-plan.md"));
  // With an id the file gets another key: the five links that led to bare:docs/2024-plan.md now
  // lead to the id, and the file name 2024-plan still finds it although the title is Plan of 2024.
  const id = await data.ensureId(data.resolveTitle("2024-plan")!);
  expect(leads()).toEqual(Array(5).fill(id));
  expect(data.resolveTitle("2024-plan")).toBe(id);
  await data.rename(id, "Plan of 2025");
  // Links by file name and by title end up with the same name, but each keeps its form: a folder,
  // .md or #Goals stays where it was.
  expect(await text("A.md")).toBe(
    "[[Plan of 2025]] [[Plan of 2025.md|x]] [[docs/Plan of 2025]] [[Plan of 2025]] [[docs/Plan of 2025.md#Goals]]",
  );
});

it("lets every link follow a file without an id that is renamed or moved, alone or with its folder", async () => {
  const { data, text } = await open({
    "docs/guide/Setup.md": "# Setup\n[back](../index.md) [[Intro]] ![](img/a.png)\n",
    "docs/guide/Intro.md": "[next](./Setup.md#setup) [[Setup]] [[guide/Setup.md]]\n",
    "docs/guide/img/a.png": "png",
    "docs/index.md": "[s](guide/Setup.md) [[Setup|x]]\n",
    "Note.md": noteText("note", "Note", "[[Setup]] [[docs/guide/Setup]]", 'see: "[[Setup]]"\n'),
  });
  await data.renameVaultFile("docs/guide/Setup.md", "Install.md");
  expect(await text("docs/guide/Intro.md")).toBe("[next](./Install.md#setup) [[Install]] [[guide/Install.md]]\n");
  expect(await text("docs/index.md")).toBe("[s](guide/Install.md) [[Install|x]]\n");
  expect(await text("Note.md")).toContain("[[Install]] [[docs/guide/Install]]");
  expect(await text("Note.md")).toContain('see: "[[Install]]"');
  await data.renameFolder("docs/guide", "manual");
  expect(await text("docs/manual/Install.md")).toBe("# Setup\n[back](../index.md) [[Intro]] ![](img/a.png)\n");
  expect(await text("docs/manual/Intro.md")).toBe("[next](./Install.md#setup) [[Install]] [[manual/Install.md]]\n");
  expect(await text("docs/index.md")).toBe("[s](manual/Install.md) [[Install|x]]\n");
  expect(await text("Note.md")).toContain("[[Install]] [[docs/manual/Install]]");
  // The moved file's own relative links are counted anew from the root: ../index.md meant
  // docs/index.md and is now written so. The link to it from docs/manual needs two steps up,
  // ../../Install.md.
  await data.moveFiles(["raw:docs/manual/Install.md"], "");
  expect(await text("Install.md")).toBe("# Setup\n[back](docs/index.md) [[Intro]] ![](docs/manual/img/a.png)\n");
  expect(await text("docs/manual/Intro.md")).toBe("[next](../../Install.md#setup) [[Install]] [[Install.md]]\n");
});

it("finds files and folders in whatever letter case they are written, and lets such links follow", async () => {
  const links = "[p](../course%20notes/plan.md) [[COURSE notes/plan]] ![d](../pics/DOT.png) ![[PICS/dot.PNG]]";
  const { data, text } = await open({
    "Notes/A.md": noteText("a", "A", links),
    "Course notes/Plan.md": "Theirs",
    "Pics/dot.png": "png",
  });
  expect(data.markdownLinkTarget("../course%20notes/plan.md", { sourceNoteId: "a" })).toBe("/Course notes/Plan.md");
  expect(data.resolveAssetSync("PICS/dot.PNG")).toMatchObject({ state: "found", path: "Pics/dot.png" });
  expect(await data.resolveAssetPath("../pics/DOT.png", { sourceNoteId: "a" })).toBe("Pics/dot.png");
  await data.renameFolder("Course notes", "Courses");
  await data.renameFolder("Pics", "Images");
  // Following also puts the letter case right: plan.md becomes Plan.md and DOT.png becomes
  // dot.png, as the files are called, though only the folders were renamed.
  expect(await text("Notes/A.md")).toContain(
    "[p](../Courses/Plan.md) [[Courses/Plan]] ![d](../Images/dot.png) ![[Images/dot.png]]",
  );
});

it("lets every link follow folders that another program renames, and what that has done itself stands", async () => {
  const { data, fs, text } = await open({
    "Work/Plan.md": noteText("plan", "Plan", "[back](../A.md) ![](p.png) [[Work/Bare]]"),
    "Work/Bare.md": "# Bare",
    "Work/p.png": "png",
    "A.md": noteText("a", "A", "[p](Work/Plan.md#x) ![](Work/p.png) [[Work/Plan|see]] [[Plan]] ![[Work/p.png]]"),
    "B.md": noteText("b", "B", "[p](Work/Plan.md) [[Work/Bare]]"),
    "C.md": "---\ncover: Work/p.png\nfiles: [Old/List.md, Old]\n---\n[[Old/List]]",
    "Old/List.md": "a list",
  });
  await data._referenceSources().ensurePrepared();
  await fs.renameDir("Work", "Job");
  await fs.renameDir("Old", "New");
  // The other program has already mended this note and added a word. Its text has to stand,
  // neither changed twice nor replaced by the older one.
  fs.put("B.md", noteText("b", "B", "[p](Job/Plan.md) [[Job/Bare]] mine"));
  await data._catchUpVault();
  await expect
    .poll(() => text("A.md"))
    .toContain("[p](Job/Plan.md#x) ![](Job/p.png) [[Job/Plan|see]] [[Plan]] ![[Job/p.png]]");
  expect(await text("Job/Plan.md")).toContain("[back](../A.md) ![](p.png) [[Job/Bare]]");
  expect(await text("B.md")).toContain("[p](Job/Plan.md) [[Job/Bare]] mine");
  // In the list, Old/List.md is the path of a file and follows; the plain word Old stays, although
  // a folder had that name.
  await expect.poll(() => text("C.md")).toBe("---\ncover: Job/p.png\nfiles: [New/List.md, Old]\n---\n[[New/List]]");
});

it("finds the folder that another program has renamed, although a file of the same name has changed elsewhere", async () => {
  const { data, fs, text } = await open({
    "A.md": noteText("a", "A", "[p](Home/Plan.md)"),
    "Home/Plan.md": noteText("plan", "Plan"),
    "Work/Plan.md": noteText("other", "Plan"),
  });
  await data._referenceSources().ensurePrepared();
  await fs.renameDir("Home", "Zone");
  // A Plan.md in another folder changes in the same go, so the name alone doesn't tell where
  // Home/Plan.md went. It still has to be found in Zone.
  fs.put("Work/Plan.md", noteText("other", "Plan", "mine"));
  await data._catchUpVault();
  await expect.poll(() => text("A.md")).toContain("[p](Zone/Plan.md)");
});

it("tries again to let a picture follow that was renamed while the disk was full, also after another rename", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warned.mockRestore());
  const notes = Array.from({ length: 25 }, (_, at) => `N${at}.md`);
  const { data, fs, text } = await open({
    ...Object.fromEntries(notes.map((path) => [path, noteText(path, path, "![](a.png) [[Plan]]")])),
    "a.png": "png",
    "Plan.md": noteText("plan", "Plan"),
  });
  await data._referenceSources().ensurePrepared();
  // Steps on the notes other than read and stat fail, so the picture and Plan.md can be renamed
  // but no link to them can be written.
  const isFull = ({ operation, path }: { operation: string; path: string }) => {
    if (!["read", "stat"].includes(operation) && /N\d+\.md/.test(path)) throw new Error("The disk is full.");
  };
  fs.beforeStep = isFull;
  await data.renameVaultFile("a.png", "b.png");
  await data.rename("plan", "Road");
  expect(await text("N0.md")).toContain("![](a.png) [[Plan]]");
  fs.beforeStep = null;
  // The links still say a.png, a name from two renames ago, and have to get from there over b.png
  // to c.png. The note's rename, which couldn't reach them either, is made up for as well:
  // [[Plan]] becomes [[Road]].
  await data.renameVaultFile("b.png", "c.png");
  for (const path of notes) expect(await text(path)).toContain("![](c.png) [[Road]]");
});

it("lets links follow a renamed note once a full disk has room again", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { data, fs, text } = await open({
    "Plan.md": noteText("plan", "Plan"),
    "A.md": noteText("a", "A", "[[Plan]] [p](Plan.md)"),
  });
  await data._referenceSources().ensurePrepared();
  // Only these two are faked, so that retries wait for the test's clock while promises run on as
  // usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => {
    vi.useRealTimers();
    warned.mockRestore();
  });
  // Writes fail only once Road.md exists, so the rename itself gets through and just the links are
  // left behind.
  fs.beforeStep = ({ operation }) => {
    if (fs.texts()["Road.md"] && /write/i.test(operation)) throw new Error("The disk is full.");
  };
  await data.rename("plan", "Road");
  await vi.advanceTimersByTimeAsync(40_000);
  expect(await text("A.md")).toContain("[[Plan]] [p](Plan.md)");
  fs.beforeStep = null;
  // In the first 40 seconds no try could get through; within 20 more, one has to come that finds
  // room.
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(async () => expect(await text("A.md")).toContain("[[Road]] [p](Road.md)"));
});

it("renames and moves a note that has a copy of its file beside it, and leaves the copy", async () => {
  const copy = noteText("plan", "Plan", "Old words");
  const { data, text } = await open({
    "Plan.md": noteText("plan", "Plan", "Words"),
    "Plan.sync-conflict-20260101.md": copy,
    "A.md": "[[Plan]] [p](Plan.md)",
  });
  await data.rename("plan", "Road");
  await data.moveFile("plan", "Work");
  expect(await text("Work/Road.md")).toContain("Words");
  expect(await text("Plan.sync-conflict-20260101.md")).toBe(copy);
  expect(await text("A.md")).toBe("[[Road]] [p](Work/Road.md)");
  expect(data.listHiddenCopies().map(({ path }) => path)).toEqual(["Plan.sync-conflict-20260101.md"]);
  // The note takes the name of the copy and then moves to the folder where the copy lies, so a
  // plain move would replace it.
  await data.rename("plan", "Plan.sync-conflict-20260101");
  await data.moveFile("plan", "");
  expect(await text("Plan.sync-conflict-20260101.md")).toBe(copy);
});

it("never replaces a file that another program puts in a move's way at the last moment", async () => {
  const { data, fs, text } = await open({ "a.png": "ours", "Plan.md": noteText("plan", "Plan", "Ours") });
  const putBefore = (path: string, taken: string) => {
    // Strikes at the rename step itself, when img/a.png has already been chosen as free. It
    // removes itself first, so that the next try, under img/a-2.png, goes through.
    fs.beforeStep = ({ operation, path: from }) => {
      if (operation !== "rename" || from !== path) return;
      fs.beforeStep = null;
      fs.put(taken, "theirs");
    };
  };
  putBefore("a.png", "img/a.png");
  expect(await data.moveVaultFile("a.png", "img")).toBe("img/a-2.png");
  putBefore("Plan.md", "Work/Plan.md");
  await data.moveFile("plan", "Work");
  expect([await text("img/a.png"), await text("img/a-2.png")]).toEqual(["theirs", "ours"]);
  expect([await text("Work/Plan.md"), await text("Work/Plan-2.md")]).toEqual([
    "theirs",
    expect.stringContaining("Ours"),
  ]);
});
