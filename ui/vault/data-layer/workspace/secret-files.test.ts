/*
 * Checks how the data layer decides whether a file in a vault is its owner's alone, judging by the
 * notes, canvases, saved pages and marks that lead to it. A test usually builds a small vault,
 * hooks up marks where they matter, and then compares the answers of `isSecretFile`,
 * `findFilesOnlyIn`, `findPrivateFiles` or `filesShownIn`. Later ones make reads fail or change
 * files behind the data layer's back: there, the question has to be refused rather than answered
 * from old knowledge. The order of steps matters in these, as one question can be what makes the
 * next one answerable.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { DataLayerInternals } from "../internals";
import { noteText, openTestVault } from "../test-vault";

/**
 * Gives a note the same text as id and title, so that `secret("diary", …)` is the note that tests
 * later ask for as "diary".
 */
const secret = (name: string, text: string) => noteText(name, name, text, "private: true\n");

/** What sync remembers of files. */
function followMarks(data: Awaited<ReturnType<typeof openTestVault>>["data"], marks = new Map<string, "secret">()) {
  // Marks go into a plain map, whose keys keep the order of insertion. Tests that compare them as
  // a list therefore check the order of marking, too.
  data.setFileMarks({
    sharedFolders: ["Team"],
    markOf: async (path) => marks.get(path),
    keepSecret: async (path) => void marks.set(path, "secret"),
  });
  // The caller gets the very map that the callbacks use. A mark that a test sets in it by hand
  // counts from the next question on.
  return marks;
}

it("takes over which files were their owner's alone before files were marked", async () => {
  const list = ".quimbel/state/secret-files.json";
  // One entry has no file in the vault and one isn't even a path. Neither may stop the takeover or
  // get a mark, so of the three entries just "Team/scan.png" ends up marked.
  const { data, fs } = await openTestVault({ "Team/scan.png": "", [list]: '["Team/scan.png", "Team/gone.png", 1]' });
  const marks = followMarks(data);
  // This question comes before the marks and the list are looked at, since the takeover must be
  // done by the time it is answered.
  expect(await data.isSecretFile("Team/scan.png")).toBe(true);
  expect([...marks.keys()]).toEqual(["Team/scan.png"]);
  expect(await fs.stat(list)).toBeNull();
});

it("keeps what is made of a secret file as secret", async () => {
  const { data } = await openTestVault({
    "Team/Diary.md": secret("diary", "![[Letter.eml]]"),
    "Team/Diary.canvas.json": "{}",
    "Team/Letter.eml": "Dear",
    "Team/plan.csv": "a,b",
  });
  // The third argument below is the file from which the new one is made. The letter is secret
  // because the diary embeds it, and the canvas because it bears the diary's name. No private note
  // leads to plan.csv, so its copy gets no mark.
  const marks = followMarks(data);
  await data.writeFileNew("Team/letter.pdf", new Uint8Array(), "Team/Letter.eml");
  await data.writeFileNew("Team/board.json", new Uint8Array(), "Team/Diary.canvas.json");
  await data.writeFileNew("Team/plan (2).csv", new Uint8Array(), "Team/plan.csv");
  expect([...marks.keys()]).toEqual(["Team/letter.pdf", "Team/board.json"]);
});

it("keeps a picture as secret as the note for which it is stored, whatever becomes of that or shows it", async () => {
  const { data, fs } = await openTestVault({
    "Team/Diary.md": secret("diary", "![[Plan]]"),
    "Team/Plan.md": noteText("plan", "Plan", "Hello"),
  });
  // The diary embeds the plan, but that doesn't make the plan private: hill.png, stored for the
  // plan, must stay unmarked although it can be reached from the diary.
  const marks = followMarks(data);
  await data.saveAsset("Team/sea.png", new Blob(["sea"]), "Team/Diary.md");
  await data.saveAsset("Team/hill.png", new Blob(["hill"]), "Team/Plan.md");
  // The deletion bypasses the data layer, which learns of it from the search below. From then on,
  // no private note is left to explain why sea.png is secret; its mark has to do.
  await fs.delete("Team/Diary.md");
  await data.discoverExternalChanges();
  expect([...marks.keys()]).toEqual(["Team/sea.png"]);
  expect(await Promise.all(["sea", "hill"].map((name) => data.isSecretFile(`Team/${name}.png`)))).toEqual([
    true,
    false,
  ]);
});

// Without a header, the note gets a new one. With one, the line is added at its end and the title
// stays as written, including the "# mine" that could be taken for a comment.
it.each([
  ["Letter", "---\nprivate: true\n---\nLetter"],
  ["---\ntitle: Letter # mine\n---\nDear", "---\ntitle: Letter # mine\nprivate: true\n---\nDear"],
])("makes a note private that is added for a private one", async (added, expected) => {
  const { data, text } = await openTestVault({
    "Team/Diary.md": secret("diary", ""),
    "Plan.md": noteText("plan", "Plan"),
  });
  await data.saveAsset("Team/assets/Letter.md", new Blob([added]), "Team/Diary.md");
  // The same text, stored for a note that isn't private, must come out unchanged.
  await data.saveAsset("Team/assets/Open.md", new Blob([added]), "Plan.md");
  expect([await text("Team/assets/Letter.md"), await text("Team/assets/Open.md")]).toEqual([expected, added]);
});

it("names what is private with a note: the pictures in it and on its canvas that no shared note shows", async () => {
  const card = (path: string) => ({ id: "1", props: { target: { kind: "asset", path } } });
  const { data } = await openTestVault({
    "Team/Diary.md": secret("diary", "![](scan.png) ![](assets/sea.png) ![](hill.png) [[prices.csv]] ![](/own.png)"),
    "Team/Diary.canvas.json": JSON.stringify({ version: 1, nodes: [card("Team/board.png")], edges: [] }),
    "Team/Plan.md": noteText("plan", "Plan", "![](hill.png)"),
    ...{ "Team/scan.png": "", "Team/assets/sea.png": "", "Team/hill.png": "", "Team/prices.csv": "", "own.png": "" },
    "Team/board.png": "",
  });
  followMarks(data);
  // Three files are left out: hill.png, as the plan shows it too, prices.csv, which is just
  // linked, and own.png, whose leading slash leads to the top of the vault and so out of the
  // shared folder.
  expect(await data.findFilesOnlyIn("diary")).toEqual(["Team/scan.png", "Team/assets/sea.png", "Team/board.png"]);
});

it("names the pictures that a private note's properties show, also if they are written as links", async () => {
  // All three values are written as links, but prices.csv is no picture and must not be named
  // below.
  const header = 'private: true\nbanner: "[[sea.png]]"\nimage: "[[cake.png]]"\nsource: "[[prices.csv]]"\n';
  const { data } = await openTestVault({
    "Team/Diary.md": noteText("diary", "Diary", "Dear", header),
    ...{ "Team/sea.png": "", "Team/cake.png": "", "Team/prices.csv": "" },
  });
  followMarks(data);
  expect(await data.findFilesOnlyIn("diary")).toEqual(["Team/sea.png", "Team/cake.png"]);
});

it("keeps the picture that a private note means, though links by its name show another one", async () => {
  const { data } = await openTestVault({
    "Team/A/Plan.md": noteText("plan", "Plan", "![[image.png]]"),
    "Team/B/Diary.md": secret("diary", "![[image.png]]"),
    "Team/C/Letters.md": secret("letters", "![[scans/page 1.png]]"),
    "Team/D/Trip.md": noteText("trip", "Trip", "![[image.png]]"),
    ...{ "Team/A/image.png": "", "Team/B/image.png": "", "Team/D/image.png": "" },
    ...{ "scans/page 1.png": "", "Team/C/scans/page 1.png": "", "Team/D/page 1.png": "" },
  });
  // Three pictures are called image.png, and each note means the one beside it. For "scans/page
  // 1.png", two files fit, one at the top and one beside the letters, and both are kept.
  // "Team/D/page 1.png" isn't, because it lacks the folder that the link names.
  followMarks(data);
  const secrets: string[] = [];
  for (const { path } of data.index.listAssetMeta()) if (await data.isSecretFile(path)) secrets.push(path);
  // Sorted, as the order in which files are listed isn't what counts here.
  expect(secrets.sort()).toEqual(["Team/B/image.png", "Team/C/scans/page 1.png", "scans/page 1.png"]);
  expect(await data.findFilesOnlyIn("diary")).toEqual(["Team/B/image.png"]);
});

it("keeps a private picture also if a shared note beside another of its name names that", async () => {
  const { data } = await openTestVault({
    "Team/A/Diary.md": secret("diary", "![[image.png]]"),
    "Team/B/Plan.md": noteText("plan", "Plan", "![[image.png]]"),
    ...{ "Team/A/image.png": "", "Team/B/image.png": "" },
  });
  followMarks(data);
  // What a note shows is worked out from the bytes that are handed over, together with the path,
  // which decides which image.png is nearest.
  const plan = new TextEncoder().encode(noteText("plan", "Plan", "![[image.png]]"));
  expect([...(await data.filesShownIn("Team/B/Plan.md", plan)).keys()]).toEqual(["Team/B/image.png"]);
  const isSecret = await Promise.all(["A", "B"].map((folder) => data.isSecretFile(`Team/${folder}/image.png`)));
  expect(isSecret).toEqual([true, false]);
});

it("tells which files belong to private notes alone, also where nothing is shared", async () => {
  const { data } = await openTestVault({
    "Diary.md": secret("diary", "![[pay.csv]] [[letter.eml]] ![[page.html]] ![[both.png]] ![[sea.excalidraw]]"),
    ...{ "Diary.excalidraw": "{}", "sea.excalidraw": "{}", "hill.excalidraw": "{}" },
    "Plan.md": noteText("plan", "Plan", "![[both.png]]"),
    "Locked.md": "---\nid: locked\ntitle: Locked\nlocked: 1\nlockedKey: k\nlockedAssets: [sealed.csv]\n---\nAAAA",
    "page.html": "<img src=page_files/a.gif>",
    ...{ "pay.csv": "", "letter.eml": "", "both.png": "", "sealed.csv": "", "page_files/a.gif": "", "loose.png": "" },
  });
  // Asks anew at each call, since the note's change below must show in the next answer.
  const found = async () => [...(await data.findPrivateFiles())].sort();
  const drawings = ["Diary.excalidraw", "sea.excalidraw"];
  const shown = ["letter.eml", "page.html", "page_files/a.gif", "pay.csv", "sealed.csv"];
  expect(await found()).toEqual([...drawings, ...shown].sort());
  await data.update("diary", { private: false });
  // The locked note still holds on to the file that its header lists; all the others depended on
  // the diary.
  expect(await found()).toEqual(["sealed.csv"]);
});

/**
 * Writes addresses in the many ways that saved pages do: with and without quotes, with escapes,
 * entities, a query and sizes. For example, "./My page_files/a%20(1).gif?x=1" has to lead to
 * "Team/My page_files/a (1).gif". The link to plan.gif doesn't show it, and "/plan.gif" isn't the
 * file beside the page.
 */
const PAGE = `<a href="plan.gif">Plan</a> <img src="./My page_files/a%20(1).gif?x=1" srcset="My%20page_files/b.gif 2x, c.gif 3x">
  <link rel=stylesheet href='My page_files/main.css'> <b style="background: url(&quot;My page_files/d &amp; e.gif&quot;)">It's</b>
  <iframe src=My%20page_files/frame.html></iframe> <img src="/plan.gif"> <img src="https://example.org/plan.gif">`;

it("keeps what a private note's saved page shows as private as that, and what a shared note's page shows for others", async () => {
  // Some of these are reached by detours: main.css leads to back.gif and, through more.css, to
  // font.svg, and frame.html leads to deep.gif. The frame also links to itself, so following pages
  // has to come to an end.
  const inPage = ["a (1).gif", "b.gif", "d & e.gif", "font.svg", "back.gif", "deep.gif"];
  const files = inPage.map((name) => `Team/My page_files/${name}`);
  const { data, fs } = await openTestVault({
    "Team/Diary.md": secret("diary", "![[My page.html]]"),
    "Team/Trip.md": noteText("trip", "Trip", "![[Trip.html]]"),
    "Team/My page.html": PAGE,
    "Team/My page_files/main.css": "/* It's */ @import 'more.css'; b { background: url(back.gif) }",
    "Team/My page_files/more.css": 'b { background: url("font.svg") }',
    "Team/My page_files/frame.html": "<img src=deep.gif><a href=frame.html>",
    "Team/Trip.html": '<img src="Trip_files/logo.gif"><img src="c.gif">',
    ...Object.fromEntries(
      [...files, "Team/c.gif", "Team/plan.gif", "Team/Trip_files/logo.gif"].map((path) => [path, "GIF89a"]),
    ),
  });
  const marks = followMarks(data);
  const secrets = async () => {
    const found: string[] = [];
    for (const { path } of data.index.listAssetMeta()) if (await data.isSecretFile(path)) found.push(path);
    // Keeps the names that end in "f" or "g", which here are the .gif and .svg files, so that
    // pages and style sheets don't get into the comparison.
    return found.filter((path) => path.endsWith("f") || path.endsWith("g")).toSorted();
  };
  expect(await secrets()).toEqual(files.toSorted());
  // No page or note shows plan.gif, so it isn't secret, but the owner is told of it before
  // sharing.
  expect((await data.previewOwnerShare(["Team"])).unshown).toEqual(["Team/plan.gif"]);
  expect(await data.findFilesOnlyIn("diary")).toEqual(expect.arrayContaining(files));
  expect(await data.findFilesOnlyIn("diary")).not.toContain("Team/c.gif");
  // A page that was saved from the same site has the same pictures.
  const ask = (path: string) => data.isSecretFile(path, ["Team"], { isCopyOfSecret: async () => true });
  // Both are said to be copies of something secret. That decides for plan.gif, which nothing
  // shows, but not for the logo, which a shared note's page shows.
  expect(await Promise.all(["Team/Trip_files/logo.gif", "Team/plan.gif"].map(ask))).toEqual([false, true]);

  fs.put("Team/Trip.md", noteText("trip", "Trip", "![[Trip.html]] [[My page.html]]"));
  await data.discoverExternalChanges();
  // A link to the page in a shared note is enough to open up the page and, with it, all that it
  // shows.
  expect(await secrets()).toEqual([]);
  // Others may have written the link. What stays with the owner has its mark.
  marks.set("Team/My page.html", "secret");
  // The mark on the page outweighs the shared link and carries over to the pictures in it.
  expect(await secrets()).toEqual(files.toSorted());
});

it("doesn't know whether a new file may leave before the note that shows it can have been saved", async () => {
  const { data } = await openTestVault({ "Team/scan.png": "" });
  const ask = (isNew: boolean) => data.isSecretFile("Team/scan.png", ["Team"], { isNew });
  // For a new file, that no note shows it is no answer yet but an error. The same state gives a
  // plain false once the file isn't new.
  await expect(ask(true)).rejects.toThrow("No note shows");
  expect(await ask(false)).toBe(false);
  await data.create("note", { title: "Diary", private: true }, "![](scan.png)", "Team");
  expect(await ask(true)).toBe(true);
  // Others may have named it without knowing what it is.
  await data.create("note", { title: "Plan" }, "![](scan.png)", "Team");
  expect(await ask(true)).toBe(false);
  const isByOthers = (note: string) => note === "Team/Plan.md";
  // With the plan set aside as written by others, the diary is the one note left that shows the
  // picture, so the answer turns back to true.
  expect(await data.isSecretFile("Team/scan.png", ["Team"], { isByOthers })).toBe(true);
});

it("lets nothing leave after a start before it has seen what other programs wrote while the vault was closed", async () => {
  const first = await openTestVault({ "Team/scan.png": "" });
  await first.data.shutdown();
  const fs = first.fs.restart();
  fs.put("Team/Diary.md", secret("diary", "![](scan.png)"));
  // The promise never settles, so the answer that is awaited below can't depend on the vault being
  // shown.
  const { data } = await openTestVault(fs, { deferSourceReconciliation: true, whenShown: () => new Promise(() => {}) });
  const ask = () => data.isSecretFile("Team/scan.png", ["Team"]);
  await expect(ask()).rejects.toThrow("may have changed");
  // Refusals become null, which keeps the polling going until the diary, written while the vault
  // was closed, has been read.
  await expect.poll(() => ask().catch(() => null)).toBe(true);
});

it("keeps what each copy of a private note shows, though all of them have one id", async () => {
  const { data } = await openTestVault({
    "Team/Diary.md": secret("diary", "![[one.png]]"),
    "Team/Diary copy.md": secret("diary", "![[two.png]]"),
    ...{ "Team/one.png": "", "Team/two.png": "", "Team/three.png": "" },
  });
  const ask = (name: string) => data.isSecretFile(`Team/${name}.png`, ["Team"]);
  // Both copies have the id "diary". If one took the other's place, either one.png or two.png
  // would come out as false.
  expect(await Promise.all(["one", "two", "three"].map(ask))).toEqual([true, true, false]);
});

it("can tell whose a file is once a note is gone that couldn't be read for a moment", async () => {
  const fs = new MemoryVaultFs({ "Team/scan.png": "", "Busy.md": "Busy" });
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read" && path === "Busy.md") throw new Error("Another program has it to itself.");
  };
  const { data } = await openTestVault(fs);
  const ask = () => data.isSecretFile("Team/scan.png", ["Team"]);
  // Nobody can say what a note shows that can't be read, so even a file that no readable note
  // names gets no answer.
  await expect(ask()).rejects.toThrow("can’t be read");
  fs.beforeStep = null;
  await fs.delete("Busy.md");
  // It has to look first.
  await expect(ask()).rejects.toThrow("can’t be read");
  expect(await ask()).toBe(false);
});

it("doesn't know whose a file is while a private note has changed that another program has to itself", async () => {
  const fs = new MemoryVaultFs({ "Team/Diary.md": secret("diary", "Dear diary"), "Team/scan.png": "" });
  const { data } = await openTestVault(fs);
  const ask = () => data.isSecretFile("Team/scan.png", ["Team"]);
  expect(await ask()).toBe(false);
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read" && path === "Team/Diary.md") throw new Error("Another program has it to itself.");
  };
  fs.put("Team/Diary.md", secret("diary", "Dear diary ![](scan.png)"));
  await data.discoverExternalChanges();
  // The index still holds the diary's old text, which shows nothing. Answering from that would
  // give false for a picture that is private by now.
  await expect(ask()).rejects.toThrow("can’t be read");
  fs.beforeStep = null;
  await expect(ask()).rejects.toThrow("can’t be read");
  expect(await ask()).toBe(true);
});

it.each<readonly [string, (data: DataLayerInternals) => Promise<void>]>([
  ["searched", (data) => data.discoverExternalChanges()],
  [
    "compared with the index",
    async ({ fs, index }) => {
      // What the scan finds is gathered in the batch, and committing that batch is what brings it
      // into the index.
      const batch = createIndexChangeBatch();
      await index.catchUpScan(fs, batch);
      index.commitIndexChanges(batch);
    },
  ],
])("can tell whose a file is once the vault is %s after a look at an unchanged note failed", async (_, search) => {
  const { data, fs } = await openTestVault({ "Team/Plan.md": noteText("plan", "Plan"), "Team/scan.png": "" });
  fs.beforeStep = ({ path }) => {
    if (path === "Team/Plan.md") throw new Error("Another program has it to itself.");
  };
  // The note is reported as modified though its text is the same. As the look at it fails, it
  // counts as outdated, which the test makes sure of before it searches.
  await data.index.reindexObservedChanges(fs, new Map([["Team/Plan.md", "modified"]]), createIndexChangeBatch());
  fs.beforeStep = null;
  expect(data.index.listOutdated()).toEqual(["Team/Plan.md"]);
  await search(data);
  expect(await data.isSecretFile("Team/scan.png", ["Team"])).toBe(false);
});

it("knows whose a picture is as soon as another program has made the note private that shows it", async () => {
  const { data, fs } = await openTestVault({
    "Team/Plan.md": noteText("plan", "Plan", "![[scan.png]]"),
    "Team/scan.png": "",
  });
  expect(await data.isSecretFile("Team/scan.png", ["Team"])).toBe(false);
  fs.put("Team/Plan.md", secret("plan", "![[scan.png]]"));
  // No search comes between the change and this question, so the question itself has to notice
  // what was written.
  expect(await data.isSecretFile("Team/scan.png", ["Team"])).toBe(true);
});

it("finds what a locked note shows in its header", async () => {
  const { data, fs } = await openTestVault({
    "Team/Diary.md":
      "---\nid: diary\ntitle: Diary\nlocked: 1\nlockedKey: k\nlockedAssets: [Team/scan.png, gone.png]\n---\nx",
    "Team/scan.png": "",
  });
  const shown = await data.filesShownIn("Team/Diary.md", await fs.read("Team/Diary.md"));
  // gone.png is in the header but not in the vault, and so it is left out.
  expect([...shown]).toEqual([["Team/scan.png", true]]);
  // An older program has written this one.
  const other = Uint8Array.from("Caf\xe9 ![[scan.png]]", (letter) => letter.charCodeAt(0));
  // The é becomes the single byte 0xE9, which isn't valid UTF-8 here. The link after it must still
  // be found, and the note itself needn't be in the vault.
  expect([...(await data.filesShownIn("Team/Old.md", other))]).toEqual([["Team/scan.png", true]]);
});

it("finds what a copy of a private note shows that another program has made, with the same id", async () => {
  const { data } = await openTestVault({
    "Team/Diary.md": secret("diary", "Dear"),
    "Team/Diary copy.md": secret("diary", "![[scan.png]]"),
    "Team/scan.png": "",
    "Team/plan.png": "",
  });
  const ask = (path: string) => data.isSecretFile(path, ["Team"]);
  // The diary proper shows nothing, so a look at just one note with this id could miss scan.png.
  expect(await Promise.all(["Team/scan.png", "Team/plan.png"].map(ask))).toEqual([true, false]);
});

it.each([
  ["", 200],
  [", also right after a start", -1],
])(
  "lets notes that others see show theirs where a private picture has its name, whatever either is called later%s",
  async (_, referencesBeforeMove) => {
    const { data, text } = await openTestVault(
      {
        "Team/Diary.md": secret("diary", "![[one.png]]"),
        "Team/Trip.md": noteText("trip", "Trip", "![[one.png]] ![[two.png]] ![](two.png)"),
        ...Object.fromEntries(["one", "one-2", "two", "two-2"].map((name) => [`Team/${name}.png`, name])),
      },
      { referencesBeforeMove, listSharedFolders: async () => ["Team"] },
    );
    data.setFileMarks({
      sharedFolders: ["Team"],
      markOf: async () => undefined,
      keepSecret: async () => {},
      meant: {
        // The two functions are each other's reverse: "Team/one.png" means "Team/one-2.png", and
        // for that, the name in notes is "Team/one.png" again. Names such as "Beach.png" pass
        // through unchanged.
        fileMeantBy: (_, path) => path.replace(/(one|two)\.png$/, "$1-2.png"),
        namesInNotes: (path) => (path.includes("-2") ? [path.replace("-2", "")] : []),
        leaveName: async () => false,
      },
    });
    const shownIn = (standsIn: string) => data.resolveAssetPath("one.png", { standsIn });
    // The same name leads to two files, depending on the note in which it stands: the private
    // diary means the file of that very name, the shared trip the one with "-2".
    expect(await Promise.all(["diary", "trip"].map(shownIn))).toEqual(["Team/one.png", "Team/one-2.png"]);
    await data.renameVaultFile("Team/one.png", "Beach.png");
    await data.renameVaultFile("Team/two-2.png", "Sea.png");
    await expect.poll(() => text("Team/Diary.md")).toContain("![[Beach.png]]");
    // The trip's "one.png" stays, since it never meant the picture that is now Beach.png. Its
    // "two.png" meant two-2.png and follows that to Sea.png, both as an embed and as a Markdown
    // image.
    await expect.poll(() => text("Team/Trip.md")).toContain("![[one.png]] ![[Sea.png]] ![](Sea.png)");
  },
);
