/*
 * Checks which files follow a note into a shared folder, which stay with their owner, and how
 * links are rewritten on the way. Each test opens a vault from a table of paths and contents,
 * changes notes as an owner, another member or another program would, and then compares paths and
 * texts. Files follow on their own after a note's change has resolved, so most results are polled
 * for. A file that something outside the shared folder still needs is copied under a new name such
 * as `logo-2.gif`; otherwise it moves.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createIndexChangeBatch } from "../../index/change-batch";
import { noteText, openTestVault, type TestVault } from "../test-vault";

const encode = (text: string) => new TextEncoder().encode(text);

/**
 * For `road` this gives `![[road.gif]] ![[road-far.gif]]`: one picture that will lie among the
 * attachments, and one that will lie in `Photos`.
 */
const pictureOf = (name: string) => `![[${name}.gif]] ![[${name}-far.gif]]`;
const ATTACHED = ["only", "logo", "md", "root", "html", "sealed", "twin", "banner", "bare", "card", "hush", "loose"];
/**
 * The first lines mix the ways to name a file: by bare name, with a width, relative to the note,
 * from the vault's root, percent-encoded and as HTML. The last line names what must not come
 * along: something outside the vault, a web address, an ignored file, one from the inbox, a script
 * and a note.
 */
const BODY = `![[only.gif]] ![[logo.gif|200]] ![](../assets/md.gif) ![x](assets/root.gif) [plan](../assets/my%20plan.txt)

<img src="../assets/html.gif">

[[table.csv]] ![[own.gif]] ![[sealed.gif]] ![[Photos/photo.gif]] ![](../assets/twin.gif)

![](../../outside.gif) ![](https://example.org/x.gif) ![[kept.gif]] ![[mail.gif]] [[run.sh]] [[Diary]]`;

/**
 * Several entries are there to keep a file in its place: `Diary.md` also shows the logo,
 * `Sealed.md` lists `sealed.gif` among its locked assets, and `photo.gif` lies in a folder of its
 * own. `Photos/twin.gif` has the same name as an attachment but other content, and `loose.gif` is
 * named nowhere.
 */
const OWNED = {
  "Team/Plan.md": noteText("plan", "Plan", BODY, "banner: assets/banner.gif\n"),
  "Team/Bare.md": "![[bare.gif]]",
  "Team/assets/own.gif": "own",
  "Team/Hush.md": noteText("hush", "Hush", "![[hush.gif]]", "private: true\n"),
  "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  "Team/Board.canvas.json": JSON.stringify({
    version: 1,
    nodes: [{ id: "n", type: "card", props: { target: { kind: "asset", path: "assets/card.gif" } } }],
    edges: [],
  }),
  "Diary.md": noteText("diary", "Diary", "![[logo.gif]] ![[twin.gif]]"),
  "Sealed.md": "---\nid: sealed\ntitle: S\nlocked: 1\nlockedKey: k\nlockedAssets: [assets/sealed.gif]\n---\nx",
  "Photos/photo.gif": "photo",
  "Photos/twin.gif": "another one",
  ".quimbelignore": "kept.gif\n",
  "assets/kept.gif": "kept",
  "Inbox/mail.gif": "mail",
  "assets/run.sh": "rm",
  "assets/my plan.txt": "plan",
  "assets/table.csv": "a,b",
  ...Object.fromEntries(ATTACHED.map((name) => [`assets/${name}.gif`, `GIF89a${name}`])),
};

it("brings what notes of a folder show from elsewhere along, and leaves a file where something else needs it", async () => {
  const settings = { get: (key: string) => (key === "general.inboxFolder" ? "Inbox" : undefined) };
  const { data, paths, text } = await openTestVault(OWNED, { settings });
  const { comingAlong, heldBack } = await data.previewOwnerShare(["Team"]);
  // Eleven of these come from `Plan.md`, one from `Bare.md` and one from the card on the board.
  // `own.gif` isn't counted, as it lies in `Team` already.
  expect(comingAlong).toHaveLength(13);
  expect(heldBack.map(({ path, code }) => `${path} ${code}`).toSorted()).toEqual([
    "Inbox/mail.gif personal-inbox",
    "Team/Hush.md private-note",
    "assets/kept.gif kept-here",
    "assets/run.sh unshareable-content",
  ]);

  await data.bringShownFiles("Team");
  // The logo, the photo and the sealed picture are copies, hence the `-2`. The twin has really
  // moved, as `assets/twin.gif` is missing from what is left below, but it needs a new name
  // because `Photos/twin.gif` keeps the old one.
  const shown = "banner bare card html logo-2 md only own photo-2 root sealed-2 twin-2".split(" ");
  const files = [...shown.map((name) => `${name}.gif`), "my plan.txt", "table.csv"].toSorted();
  const all = await paths();
  expect(all.filter((path) => path.startsWith("Team/assets/"))).toEqual(files.map((name) => `Team/assets/${name}`));
  // What stays is either needed here (`logo`, `sealed`), held back (`kept`, `run.sh`), shown only
  // by a private note (`hush`) or shown by nobody (`loose`).
  const left = "hush kept logo loose sealed".split(" ").map((name) => `assets/${name}.gif`);
  expect(all.filter((path) => path.startsWith("assets/"))).toEqual([...left, "assets/run.sh"].toSorted());

  const plan = await text("Team/Plan.md");
  expect(plan).toContain("banner: Team/assets/banner.gif");
  // Links keep their manner of writing. A bare name stays as it is unless the file was renamed, a
  // relative path is counted from `Team/Plan.md` again, and a path from the vault's root gets the
  // whole new path.
  expect(plan).toContain("![[only.gif]] ![[logo-2.gif|200]] ![](assets/md.gif) ![x](Team/assets/root.gif)");
  expect(plan).toContain('<img src="assets/html.gif">');
  expect(plan).toContain("![[sealed-2.gif]] ![[Team/assets/photo-2.gif]] ![](assets/twin-2.gif)");
  expect(await text("Team/Board.canvas.json")).toContain("Team/assets/card.gif");
  // The owner's private note must not change, since the logo it shows has stayed where it was.
  expect(await text("Diary.md")).toBe(OWNED["Diary.md"]);

  // Once more there is nothing to do, also where the application ended before a note named its copy.
  await data.update("plan", {}, "![[logo.gif]]");
  // The note names the original again, as if the copy had been made and the link not yet
  // rewritten. The copy that is there has to be found again; otherwise a `logo-3.gif` would turn
  // up.
  await data.bringShownFiles("Team");
  expect(await text("Team/Plan.md")).toContain("![[logo-2.gif]]");
  // Changing a note may add to its history, so versions are left out when the paths are compared.
  const isVersion = (path: string) => path.startsWith(".quimbel/versions/");
  expect((await paths()).filter((path) => !isVersion(path))).toEqual(all.filter((path) => !isVersion(path)));
});

it("has pictures come along with a note that others see from now on, and go back with it", async () => {
  const { data, fs, paths, text } = await openTestVault(
    {
      "Team/Plan.md": noteText("plan", "Plan", ""),
      "Team/Draft.md": noteText("draft", "Draft", "![[draft.gif]]", "private: true\n"),
      "Road.md": noteText("road", "Road", "![](assets/road.gif) ![[logo.gif]]"),
      "Trips/Rome.md": noteText("rome", "Rome", "![[rome.gif]]"),
      "Diary.md": noteText("diary", "Diary", "![[logo.gif]]"),
      ...Object.fromEntries(
        ["road", "logo", "rome", "draft", "passport", "late", "fresh", "words"].map((name) => [
          `assets/${name}.gif`,
          `GIF89a${name}`,
        ]),
      ),
    },
    { listSharedFolders: async () => ["Team"] },
  );
  const attached = async () =>
    (await paths()).flatMap((path) => (path.startsWith("Team/assets/") ? [path.slice("Team/assets/".length)] : []));
  const ownPaths = async () => (await paths()).filter((path) => !path.startsWith("."));
  const before = await ownPaths();
  // Folders stand for the notes in them. The logo is listed as well, although it will be copied
  // and not moved.
  expect(await data.findFilesComingAlong(["Road.md", "Trips"], "Team")).toEqual(
    ["road", "logo", "rome"].map((name) => `assets/${name}.gif`),
  );

  await data.moveFile("road", "Team");
  // Only `Road.md` shows `road.gif`, so it moves and keeps its name. `Diary.md` shows the logo,
  // too, so `Team` gets a copy.
  await expect.poll(attached).toEqual(["logo-2.gif", "road.gif"]);
  await expect.poll(() => text("Team/Road.md")).toContain("![](assets/road.gif) ![[logo-2.gif]]");
  await data.moveFile("road", "");
  // Equal paths mean two things: `road.gif` is back in `assets`, and the copy of the logo is gone.
  await expect.poll(ownPaths).toEqual(before);
  expect(await text("Road.md")).toContain("![](assets/road.gif) ![[logo.gif]]");

  // Who changes their mind at once may change it again.
  await data.moveFile("road", "Team");
  await data.moveFile("road", "");
  await data.moveFile("road", "Team");
  await expect.poll(attached).toEqual(["logo-2.gif", "road.gif"]);

  await data.moveFiles(["folder:Trips"], "Team");
  await expect.poll(attached).toContain("rome.gif");
  // Here the note stays in its place. That others may see it from now on is enough to bring its
  // picture.
  await data.update("draft", { private: false });
  await expect.poll(attached).toContain("draft.gif");

  // So does what a new note shows, and what comes with words of another one.
  const isThere = (name: string) => expect.poll(attached).toContain(name);
  const fresh = await data.create("note", { title: "Fresh" }, "![[fresh.gif]]", "Team");
  await isThere("fresh.gif");
  const carried = await data.textForNote("![[words.gif]]", { from: "diary", to: fresh, agreed: null });
  await data.update(fresh, {}, carried);
  await isThere("words.gif");

  // What others name in a note stays with its owner, whatever becomes of the note.
  const bytes = encode(noteText("plan", "Plan", "![[passport.gif]] ![[rome.gif]]"));
  // Comes before the text is written, so that the names in it are known as those of others by the
  // time the vault takes the text in.
  await data.heedMembersText("Team/Plan.md", bytes);
  await fs.write("Team/Plan.md", bytes);
  await data.applySyncedPathChanges([{ kind: "upsert", path: "Team/Plan.md", bytes }]);
  const come = await attached();
  await data.update("plan", { private: true });
  await data.update("plan", { private: false });
  await data.moveFile("plan", "");
  await data.moveFile("plan", "Team");
  await data.update("plan", { private: true });
  // The note is private while its owner adds `late.gif`. `passport.gif` stands in the same text,
  // but that the owner saves it again doesn't make it the owner's wish.
  await data.update("plan", {}, "![[passport.gif]] ![[late.gif]]");
  await data.update("plan", { private: false });
  // Comparing the whole list shows that `late.gif` came and `passport.gif` did not, after all the
  // changes of place and of privacy.
  await expect.poll(attached).toEqual([...come, "late.gif"].toSorted());
});

it("leaves a picture with its owner that only a canvas shows which stays, until that may leave", async () => {
  const card = (id: string, target: object) => ({ id, type: "card", props: { target } });
  const picture = (name: string) => card(name, { kind: "asset", path: `assets/${name}.gif` });
  const canvas = (...nodes: object[]) => JSON.stringify({ version: 1, nodes, edges: [] });
  const note = (id: string) => card(id, { kind: "meta", id });
  const board = (id: string) => ({ [`Team/${id}.md`]: noteText(id, id, "", "type: canvas\n") });
  const pictures = ["one", "two", "both"].map((name) => [`assets/${name}.gif`, `GIF89a${name}`]);
  // The vault gets this very array, so pushing a folder into it later shares that folder without
  // opening the vault again.
  const shared: string[] = [];
  const { data, paths, text } = await openTestVault(
    {
      ...{ ...board("one"), ...board("two"), ...Object.fromEntries(pictures) },
      "Team/Plan.md": noteText("plan", "Plan", "![[both.gif]]"),
      "Team/one.canvas.json": canvas(picture("one"), picture("both"), note("diary"), note("plan")),
      "Team/two.canvas.json": canvas(picture("two"), note("letter")),
      "Diary.md": noteText("diary", "Diary", ""),
      "Letter.md": noteText("letter", "Letter", ""),
    },
    { listSharedFolders: async () => shared },
  );
  const { comingAlong, heldBack } = await data.previewOwnerShare(["Team"]);
  // Both canvases have a card for a note outside `Team`, so they are held back and their pictures
  // wait. `both.gif` may go because `Plan.md` shows it as well.
  expect(comingAlong).toEqual(["assets/both.gif"]);
  expect(heldBack.map(({ path, code }) => `${path} ${code}`)).toEqual([
    "Team/one.canvas.json out-of-scope-target",
    "Team/two.canvas.json out-of-scope-target",
  ]);
  await data.bringShownFiles("Team");
  shared.push("Team");
  const attached = async () => (await paths()).filter((path) => path.startsWith("Team/assets/"));
  // A copy, since the canvas that stays with its owner still shows the original and must go on
  // naming it.
  expect(await attached()).toEqual(["Team/assets/both-2.gif"]);
  expect(await text("Team/one.canvas.json")).toContain('"assets/both.gif"');

  // Without the letter no card of `two.canvas.json` leads to a note outside any more, which
  // releases `two.gif`. The other canvas still waits for the diary.
  await data.delete_("letter");
  await expect.poll(attached).toEqual(["Team/assets/both-2.gif", "Team/assets/two.gif"]);
  // Moving the diary in has the same effect as deleting the letter: the card's target now lies
  // within the shared folder.
  await data.moveFile("diary", "Team");
  await expect.poll(attached).toContain("Team/assets/one.gif");
  await expect.poll(() => text("Team/one.canvas.json")).toContain('"Team/assets/one.gif"');
});

// A move by another program arrives as a deletion and a creation, in either order. Without an id
// in the note, nothing in its text says that the two belong together.
it.each([
  ["first", ["Plain.md", "Team/Plain.md"]],
  ["last", ["Team/Plain.md", "Plain.md"]],
])(
  "has pictures come along with a note without an id that another program moves, told %s where it was",
  async (_, order) => {
    const { data, fs, paths } = await openTestVault(
      {
        "Team/Plan.md": noteText("plan", "Plan", ""),
        "Plain.md": "![[plain.gif]]",
        "assets/plain.gif": "GIF89a",
        "assets/other.gif": "GIF89a",
      },
      { listSharedFolders: async () => ["Team"] },
    );
    // A note that has no earlier place in the vault. What it shows must stay, as it didn't come
    // from the owner's own notes by a move.
    await fs.write("Team/Fresh.md", encode("![[other.gif]]"));
    await fs.rename("Plain.md", "Team/Plain.md");
    for (const path of ["Team/Fresh.md", ...order]) {
      const batch = createIndexChangeBatch();
      // Each path gets a batch of its own that is committed at once, so the index learns of the
      // two halves of the move one after the other.
      await data.index.reindexVaultPath(fs, path, (await fs.stat(path)) ? "created" : "deleted", batch);
      data.index.commitIndexChanges(batch);
    }
    const attached = async () => (await paths()).filter((path) => path.startsWith("Team/assets/"));
    await expect.poll(attached).toEqual(["Team/assets/plain.gif"]);
  },
);

it("has pictures go on to the next shared folder with their notes, also if several move at once", async () => {
  const names = ["road", "rome", "nile"];
  const pictures = names.flatMap((name) => [`assets/${name}.gif`, `Photos/${name}-far.gif`]);
  const { data, paths, text } = await openTestVault(
    {
      "Team/Plan.md": noteText("plan", "Plan", ""),
      "Club/Plan.md": noteText("other", "Plan", ""),
      ...Object.fromEntries(names.map((name) => [`${name}.md`, noteText(name, name, pictureOf(name))])),
      ...Object.fromEntries(pictures.map((path) => [path, `GIF89a${path}`])),
    },
    { listSharedFolders: async () => ["Team", "Club"] },
  );
  const ownPaths = async () => (await paths()).filter((path) => !path.startsWith("."));
  const before = await ownPaths();
  const attached = (folder: string) => async () =>
    (await paths()).filter((path) => path.startsWith(`${folder}/assets/`));
  // For `road` in `Team` these are `Team/assets/road-far-2.gif` and `Team/assets/road.gif`. The
  // number stays at 2 in the second folder, too: the copy goes on and isn't copied again.
  const come = (folder: string) =>
    names
      .flatMap((name) => [`${name}-far-2.gif`, `${name}.gif`])
      .map((name) => `${folder}/assets/${name}`)
      .toSorted();
  for (const folder of ["Team", "Club"]) {
    // No waiting for pictures between these moves, so the work for one note may still be under way
    // when the next one arrives.
    for (const name of names) await data.moveFile(name, folder);
    await expect.poll(attached(folder)).toEqual(come(folder));
  }
  for (const name of names) await data.moveFile(name, "");
  await expect.poll(ownPaths).toEqual(before);
  // The paths alone wouldn't show whether links lead back to the originals, so the texts are
  // compared as well.
  for (const name of names) expect(await text(`${name}.md`)).toContain(pictureOf(name));
});

it("has a picture that came along before a start go on with its note alone, and be copied where others show it", async () => {
  // The pictures lie in `Team/assets` from the outset, so this vault has not seen them come along.
  const { data, paths, text } = await openTestVault(
    {
      "Team/Road.md": noteText("road", "Road", "![[road.gif]] ![[both.gif]]"),
      "Team/Plan.md": noteText("plan", "Plan", "![[both.gif]]"),
      "Club/Plan.md": noteText("other", "Plan", ""),
      "Team/assets/road.gif": "GIF89a road",
      "Team/assets/both.gif": "GIF89a both",
    },
    { listSharedFolders: async () => ["Team", "Club"] },
  );
  await data.moveFile("road", "Club");
  const pictures = async () => (await paths()).filter((path) => !path.startsWith(".") && path.endsWith(".gif"));
  // `road.gif` is shown by the moved note alone and goes with it. `Plan.md` still shows
  // `both.gif`, so that one stays and `Club` gets a copy.
  await expect.poll(pictures).toEqual(["Club/assets/both-2.gif", "Club/assets/road.gif", "Team/assets/both.gif"]);
  await expect.poll(() => text("Club/Road.md")).toContain("![[road.gif]] ![[both-2.gif]]");
  await data.moveFile("road", "");
  // The copy goes away and the link names `both.gif` again. `road.gif` stays in `Club`, as it came
  // from another shared folder and not from a place of the owner's own.
  await expect.poll(pictures).toEqual(["Club/assets/road.gif", "Team/assets/both.gif"]);
  expect(await text("Road.md")).toContain("![[road.gif]] ![[both.gif]]");
});

it("has what the owner names in a shared note come along, and nothing that others have named, wherever their words go", async () => {
  const names = ["typed", "left", "card", "salary", "wages", "ours", "program", "half"];
  const { data, fs, paths, text } = await openTestVault(
    {
      "Team/Plan.md": noteText("plan", "Plan", "![[left.gif]]"),
      "Team/Bob.md": noteText("bob", "Bob", ""),
      "Team/Hush.md": noteText("hush", "Hush", "![[hush.gif]]", "private: true\n"),
      "Team/hush.gif": "GIF89a",
      "Team/own.gif": "GIF89a",
      "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
      "Diary.md": noteText("diary", "Diary", ""),
      ...Object.fromEntries(names.map((name) => [`assets/${name}.gif`, `GIF89a${name}`])),
    },
    { listSharedFolders: async () => ["Team"] },
  );
  const attached = async () => (await paths()).filter((path) => path.startsWith("Team/assets/"));
  // Plays a change that arrives by sync: the bytes are on the disk first, and then the vault is
  // told of them.
  const take = async (path: string, content: string) => {
    await fs.write(path, encode(content));
    await data.applySyncedPathChanges([{ kind: "upsert", path, bytes: encode(content) }]);
  };
  const theirs = noteText("bob", "Bob", "![[salary.gif]] ![[ours.gif]]");
  // The text heeded here names two files more than the one written below. `hush.gif` is shown by a
  // private note, while nothing keeps `own.gif` from the others.
  await data.heedMembersText("Team/Bob.md", encode(`${theirs}![[hush.gif]] ![[own.gif]]`));
  // Of what lies in the folder, only what is private can be wished for.
  expect(await Promise.all(["hush", "own"].map((name) => data.isOthersWish(`Team/${name}.gif`)))).toEqual([
    true,
    false,
  ]);
  await take("Team/Bob.md", theirs);
  // They meant a picture of their own, which comes a moment later.
  await data.saveNewAsset("Team/ours.gif", encode("GIF89a"));
  // Renaming rewrites Bob's link. The new name must still count as one that others have named, or
  // a rename would be enough to let the file go.
  await data.renameVaultFile("assets/salary.gif", "wages-2.gif", { tellsOthers: true });
  expect(await text("Team/Bob.md")).toContain("![[wages-2.gif]]");

  await data.update("bob", {}, `${(await data.get("bob"))!.content} and words`);
  // The owner copies Bob's words into a new note. The name in them remains the wish of others, and
  // so it does when this note leaves and returns below.
  const copy = await data.create("note", { title: "Copy" }, "![[wages-2.gif]]", "Team");
  // A plugin writes this, not the owner, so `program.gif` doesn't come along. `left.gif` stood in
  // the note before the vault was opened and stays, too.
  await data.update("plan", {}, "![[left.gif]] ![[program.gif]]", "plugin", "plugin:clock/tick");
  const card = { type: "card", props: { target: { kind: "asset", path: "assets/card.gif" } } };
  await data.reviseCanvas("board", () => ({ version: 1, nodes: [{ id: "n", ...card }], edges: [] }));
  // Of all the names written so far, only the card that the owner put on the board brings its
  // picture.
  await expect.poll(attached).toEqual(["Team/assets/card.gif"]);
  await data.moveFile(copy, "");
  await data.moveFile(copy, "Team");
  expect(await text("Team/Board.canvas.json")).toContain("Team/assets/card.gif");

  // Saves as the editor does while somebody types, in contrast to the plugin's change above.
  const type = (body: string) => data.update("plan", {}, body, "manual", "note-session:1", { isTyped: true });
  await type("![[left.gif]] ![[half.gif]]");
  // Replaces `half.gif` at once, so that one is left out of the result. `ours.gif` is now named by
  // its path in `assets`, by the owner, and arrives as `ours-2.gif` because `Team/ours.gif`
  // already has the name.
  await type("![[left.gif]] ![[typed.gif]] ![](../assets/ours.gif)");
  await expect.poll(attached).toEqual(["card", "ours-2", "typed"].map((name) => `Team/assets/${name}.gif`));
});

it("finds what others miss in a folder that was shared before, but nothing that they have named there", async () => {
  const owned = noteText("plan", "Plan", "![[own.gif]]");
  const files = { "assets/own.gif": "GIF89a", "assets/theirs.gif": "GIF89a", "Team/Plan.md": owned };
  const { data, fs } = await openTestVault(files);
  const [path, text] = ["Team/Plan.md", noteText("plan", "Plan", "![[own.gif]] ![[theirs.gif]]")];
  const replaced = { path, bytes: encode(owned), source: "sync-remote", reason: "clean-replacement" } as const;
  // Keeps the text from before the sync in the note's history. Comparing it with the present text
  // tells that `theirs.gif` came in with the others' change, while `own.gif` was there before.
  await data.preserveSyncPreimage({ ...replaced, retention: "history-only", replacedBy: "" });
  await fs.write(path, encode(text));
  await data.applySyncedPathChanges([{ kind: "upsert", path, bytes: encode(text) }]);
  // `theirs.gif` isn't among the files, and `mayBeMore` says that the list need not be complete.
  expect(await data.findMissingFiles("Team")).toEqual({ files: ["assets/own.gif"], mayBeMore: true });
});

it.each([
  ["its note moves", "Road.md", "", (data: TestVault["data"]) => data.moveFile("road", "Team")],
  [
    "its note is private no longer",
    "Team/Road.md",
    "private: true\n",
    (data: TestVault["data"]) => data.update("road", { private: false }),
  ],
])("leaves no picture behind, wherever the application dies as %s", async (_, place, header, show) => {
  const road = noteText("road", "Road", "![](/assets/road.gif) ![[logo.gif]]", header);
  const deps = { listSharedFolders: async () => ["Team"] };
  const disk = {
    [place]: road,
    "Diary.md": noteText("diary", "Diary", "![[logo.gif]]"),
    "assets/road.gif": "GIF89a road",
    "assets/logo.gif": "GIF89a logo",
  };
  // Done means both: the note names the new places, and the files lie there. A note that names a
  // missing file, or a file nobody names, doesn't count.
  const isOver = async ({ text, paths }: TestVault) => {
    const [note, files] = [await text("Team/Road.md"), await paths()];
    const isNamed = note?.includes("![](/Team/assets/road.gif) ![[logo-2.gif]]");
    return isNamed && ["logo-2", "road"].every((name) => files.includes(`Team/assets/${name}.gif`));
  };
  // Has no upper limit of its own. Each round lets the application live one step longer, until a
  // round gets to its end before the stop.
  for (let step = 1; ; step += 1) {
    // A new disk for each round, so that nothing of an earlier round helps or disturbs this one.
    const fs = new MemoryVaultFs(disk);
    const vault = await openTestVault(fs, deps);
    const finish = async () => {
      await show(vault.data);
      await expect.poll(() => isOver(vault), { interval: 1 }).toBe(true);
      return true;
    };
    // True if the whole change was through first, false if the disk stopped at this step.
    const isDone = await Promise.race([finish(), fs.stopAt(step).then(() => false)]);
    const later = await openTestVault(fs.restart(), deps);
    const message = `killed before step ${step}`;
    const isAsBefore = async () => (await later.text(place)) === road;
    // Two outcomes are allowed after the restart: the note is as it was in its old place, or
    // everything is finished without anybody doing more. Polling gives the reopened vault time to
    // finish.
    await expect.poll(async () => (await isAsBefore()) || isOver(later), { interval: 1, message }).toBe(true);
    // Work taken up again has to use the copy made before the stop. A second copy would be named
    // `logo-3.gif`.
    expect(await later.paths()).not.toContain("Team/assets/logo-3.gif");
    // Leaves only after the checks, so the round without an interruption is checked like the
    // others.
    if (isDone) break;
  }
});

it("says that a full disk keeps a picture from others, which comes along once there is room", async () => {
  const fs = new MemoryVaultFs({
    "Road.md": noteText("road", "Road", "![[logo.gif]]"),
    "Diary.md": noteText("diary", "Diary", "![[logo.gif]]"),
    "assets/logo.gif": "GIF89a",
  });
  const onFilesLeftBehind = vi.fn();
  const { data, text } = await openTestVault(fs, { listSharedFolders: async () => ["Team"], onFilesLeftBehind });
  // Fails for paths in `Team/assets/` alone. The note itself can still move, and just its picture
  // finds no room.
  fs.beforeStep = ({ path }) => {
    if (path.startsWith("Team/assets/")) throw Object.assign(new Error("no space"), { code: "ENOSPC" });
  };
  await data.moveFile("road", "Team");
  await vi.waitFor(() => expect(onFilesLeftBehind).toHaveBeenCalledWith("“logo.gif”: The disk is full."));
  // The link must go on naming the original as long as there is no copy for it to lead to.
  expect(await text("Team/Road.md")).toContain("![[logo.gif]]");
  fs.beforeStep = () => {};
  // Nothing is called between making room and this check, so the vault has to try again by itself.
  await expect.poll(() => text("Team/Road.md")).toContain("![[logo-2.gif]]");
});
