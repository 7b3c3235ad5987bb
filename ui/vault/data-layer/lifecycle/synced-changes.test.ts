/*
 * Changes files straight in a test vault's file system, as sync or another program would, then
 * reports the paths to the data layer and checks what becomes of the index, links, cards and
 * favourites. The disk changes first, since most reports name paths and carry no text. Where a
 * report brings a function, its answer tells whether nobody but this device has the file at a
 * path: with true its links are rewritten here, with false they are left alone. Following goes on
 * after a report is taken in, so tests poll for rewritten texts and only then compare those that
 * must stay.
 */
import { expect, it } from "vitest";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { noteText, openTestVault } from "../test-vault";

it("takes in what sync wrote, moved and deleted with one event, and what moved stays the same", async () => {
  const { data, fs } = await openTestVault({
    "a.md": noteText("a", "Plan", "See [[Road]]."),
    "b.md": noteText("b", "Road"),
    "c.md": noteText("c", "Old"),
    "photo.png": "p",
  });
  const events: VaultIndexChangeEvent[] = [];
  data.onVaultChange((event) => events.push(event));
  await fs.rename("b.md", "way/b.md");
  await fs.rename("photo.png", "way/photo.png");
  await fs.write("a.md", new TextEncoder().encode(noteText("a", "Plan B", "See [[Road]].")));
  await fs.delete("c.md");
  await data.applySyncedPathChanges([
    { kind: "move", from: "b.md", to: "way/b.md" },
    { kind: "move", from: "photo.png", to: "way/photo.png" },
    { kind: "upsert", path: "a.md" },
    { kind: "delete", path: "c.md" },
  ]);
  // Note b keeps its id and title and only its folder changes, a has its new title although its
  // file is still a.md, and c is gone.
  expect(data.listAllMeta().map(({ id, title, subdir }) => [id, title, subdir])).toEqual([
    ["a", "Plan B", ""],
    ["b", "Road", "way"],
  ]);
  expect(data.index.getAssetMeta("way/photo.png")).toBeTruthy();
  expect(data.index.getAssetMeta("photo.png")).toBeFalsy();
  expect(events).toHaveLength(1);
  await data.shutdown();
});

it("knows both notes if the watcher has seen a move first, and another note at the old path", async () => {
  const { data, fs } = await openTestVault({ "Board.md": noteText("mine", "Board") });
  await fs.rename("Board.md", "Board-2.md");
  await fs.write("Board.md", new TextEncoder().encode(noteText("theirs", "Board")));
  await data.index.catchUpVault(fs);
  // Both paths are in the index by now, and the entry at Board.md is the other note, so it must
  // not be carried over to Board-2.md. The new path is read again, and since a file is still at
  // the old one, that is read again too instead of being dropped.
  await data.applySyncedPathChanges([{ kind: "move", from: "Board.md", to: "Board-2.md" }]);
  expect(["Board.md", "Board-2.md"].map((path) => data.index.getNoteMetaByPath(path)?.id)).toEqual(["theirs", "mine"]);
  await data.shutdown();
});

it("lets links follow a note that somebody else has renamed, where nobody but this device has them", async () => {
  // [[Roadside]] begins like the renamed title and has to stay. In [[ways/road|it]] the folder and
  // the shown text are kept and only the last part becomes the new title, which gives
  // [[ways/Path|it]] though the file is path.md.
  const links = "[[Road]], [[ways/road|it]], [[Roadside]]";
  const { data, fs } = await openTestVault({
    "new.md": noteText("new", "New", links),
    "sent.md": noteText("sent", "Sent", links),
    "ways/road.md": noteText("road", "Road"),
  });
  await fs.rename("ways/road.md", "ways/path.md");
  await fs.write("ways/path.md", new TextEncoder().encode(noteText("road", "Path")));
  const changes = [
    { kind: "move", from: "ways/road.md", to: "ways/path.md" },
    { kind: "upsert", path: "ways/path.md" },
  ] as const;
  await data.applySyncedPathChanges(changes, async () => (path) => path === "new.md");
  await expect.poll(() => fs.texts()["new.md"]).toContain("[[Path]], [[ways/Path|it]], [[Roadside]]");
  expect(fs.texts()["sent.md"]).toContain(links);
  await data.shutdown();
});

it("lets links, cards and favourites follow a file that somebody else has renamed, where they don't have them", async () => {
  // Names the picture in four ways: by its bare name, relative to the note, from the vault's root,
  // and as a path with something after the bar. The link to Plan.md must follow a rename of its
  // own, and far.png, which two folders have, must stay.
  const body = (name: string) =>
    `![[${name}]] ![](../Team/${name}) [x](/Team/${name}) ![[Team/${name}|9]] [plan](../Team/Plan.md) ![[far.png]]`;
  const card = (path: string) => ({ id: "n", props: { target: { kind: "asset", path } } });
  const board = (path: string) => JSON.stringify({ version: 1, nodes: [card(path)], edges: [] });
  const { data, fs, text } = await openTestVault({
    "Own/Note.md": noteText("own", "Own", body("pic.png"), "banner: Team/pic.png\n"),
    "Own/Bare.md": "![](../Team/pic.png)",
    "Own/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Own/Board.canvas.json": board("Team/pic.png"),
    "Team/Shared.md": noteText("shared", "Shared", "![[pic.png]]"),
    "Team/Plan.md": noteText("plan", "Plan"),
    ...{ "Team/pic.png": "p", "Team/far.png": "f", "Else/far.png": "g" },
  });
  const { revision, groups } = await data.getFavourites();
  const items = [{ id: "f", kind: "asset", path: "Team/pic.png" }] as const;
  await data.updateFavourites({ baseRevision: revision, next: { version: 2, groups, items } });
  const isUnseen = async () => (path: string) => path.startsWith("Own/");
  const rename = async (from: string, to: string) => {
    await fs.rename(from, to);
    await data.applySyncedPathChanges([{ kind: "move", from, to }], isUnseen);
  };
  // The picture gets two new names with another file's rename in between, and nothing waits for
  // the links. Whether a link says pic.png or new.png when the last report comes, it has to end at
  // photo.png.
  await rename("Team/pic.png", "Team/new.png");
  await rename("Team/Plan.md", "Team/Way.md");
  await rename("Team/new.png", "Team/photo.png");
  const expected = body("photo.png").replace("Plan.md", "Way.md");
  await expect.poll(() => text("Own/Note.md")).toContain(expected);
  await expect.poll(() => text("Own/Board.canvas.json")).toBe(board("Team/photo.png"));
  expect(await text("Own/Note.md")).toContain("banner: Team/photo.png");
  await expect.poll(() => text("Own/Bare.md")).toBe("![](../Team/photo.png)");
  expect((await data.getFavourites()).items).toMatchObject([{ path: "Team/photo.png" }]);
  // Lies outside Own/, so isUnseen is false for it and its old link stays.
  expect(await text("Team/Shared.md")).toContain("![[pic.png]]");
  await data.shutdown();
});

it("lets links and cards follow a file that another program has renamed, unless it has only kept the last version so", async () => {
  const board = (name: string) => {
    const card = { id: "n", props: { target: { kind: "asset", path: `Team/${name}` } } };
    return JSON.stringify({ version: 1, nodes: [card], edges: [] });
  };
  const { data, fs, text } = await openTestVault({
    "Team/Note.md": noteText("note", "Note", "![[pic.png]] ![[table.csv]]"),
    "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Team/Board.canvas.json": board("pic.png"),
    ...{ "Team/pic.png": "p", "Team/table.csv": "t" },
  });
  const rename = async (from: string, to: string) => {
    await fs.rename(from, to);
    data.followFilesRenamedOutside([{ from, to }]);
  };
  // A new table.csv takes the old place right after the rename, so the renamed file is only a kept
  // version and links go on to mean table.csv. Nothing takes the place of pic.png, so its links
  // and the card move on to photo.png.
  await rename("Team/table.csv", "Team/table.csv.bak.csv");
  fs.put("Team/table.csv", "t 2");
  await rename("Team/pic.png", "Team/photo.png");
  await data.index.catchUpVault(fs);
  await expect.poll(() => text("Team/Board.canvas.json")).toBe(board("photo.png"));
  await expect.poll(() => text("Team/Note.md")).toContain("![[photo.png]] ![[table.csv]]");
  await data.shutdown();
});

it("lets them follow also where sync comes before anything else after a start", async () => {
  const before = await openTestVault({
    "Road.md": noteText("road", "Road"),
    "known.md": noteText("known", "Known", "[[Road]]"),
  });
  await before.data.shutdown();
  const { fs } = before;
  // Written while no vault is open: the first start can't have known this note, while known.md was
  // there then. Both have to follow.
  fs.put("new.md", noteText("new", "New", "[[Road]]"));
  const { data } = await openTestVault(fs, { deferSourceReconciliation: true });
  await fs.rename("Road.md", "Path.md");
  await fs.write("Path.md", new TextEncoder().encode(noteText("road", "Path")));
  await data.applySyncedPathChanges([{ kind: "move", from: "Road.md", to: "Path.md" }], async () => () => true);
  for (const path of ["known.md", "new.md"]) await expect.poll(() => fs.texts()[path]).toContain("[[Path]]");
  await data.shutdown();
});

it("lets links follow headings that are renamed before the links have followed the note's new title", async () => {
  // For Way and All parts this gives [[Way#All parts|x]] [[Way]] [x](Way.md#all-parts): the
  // wikilink names the heading as it is written, the Markdown link in lower case with hyphens.
  const links = (name: string, heading: string) =>
    `[[${name}#${heading}|x]] [[${name}]] [x](${name}.md#${heading.toLowerCase().replaceAll(" ", "-")})`;
  const { data, fs } = await openTestVault({
    "Hub.md": noteText("hub", "Hub", "## Part\n\n## Rest"),
    "early.md": noteText("early", "early", links("Hub", "Part")),
    "late.md": noteText("late", "late", links("Hub", "Part")),
    "other.md": noteText("other", "other", links("Hub", "Rest")),
    "plain.md": noteText("plain", "plain", "[x](Hub.md#part)"),
  });
  await data._referenceSources().ensurePrepared();
  const arrive = async (id: string, body: string, path = `${id}.md`) => {
    await fs.write(path, new TextEncoder().encode(noteText(id, path.slice(0, -3), body)));
    await data.applySyncedPathChanges([{ kind: "upsert", path }], async () => () => false);
  };
  await fs.rename("Hub.md", "Way.md");
  await data.applySyncedPathChanges([{ kind: "move", from: "Hub.md", to: "Way.md" }], async () => () => false);
  await arrive("hub", "## Part\n\n## Rest", "Way.md");
  // The heading changes while the links in other notes still say Hub. From here on, the old name
  // Part must be remembered until those notes arrive with the title Way.
  await data.update("hub", {}, "## Part o\n\n## Rest");
  await arrive("early", links("Way", "Part"));
  // For a moment the heading has no text. It must still count as the one once called Part, or the
  // chain from Part over Part o and the empty heading to All parts breaks.
  await data.update("hub", {}, "## \n\n## Rest");
  // Somebody has written there whom the new title hasn't reached either.
  await arrive("late", `${links("Hub", "Part")} more`);
  await data.update("hub", {}, "## All parts\n\n## Rest");
  // A heading put in between must not be taken for the renamed one: Part still leads to All parts,
  // and Rest stays Rest.
  await data.update("hub", {}, "## All parts\n\n## New\n\n## Rest");
  await arrive("late", `${links("Way", "Part")} more`);
  await arrive("other", links("Way", "Rest"));
  await arrive("plain", "[x](Way.md#part)");
  for (const id of ["early", "late"]) {
    await expect.poll(() => fs.texts()[`${id}.md`]).toContain(links("Way", "All parts"));
  }
  await expect.poll(() => fs.texts()["plain.md"]).toContain("[x](Way.md#all-parts)");
  expect(fs.texts()["other.md"]).toContain(links("Way", "Rest"));
  await data.shutdown();
});

it("lets links follow a heading to its end when the note gets another title as they are about to", async () => {
  const body = (name: string, heading: string) => `[[${name}#${heading}]]`;
  const { data, fs } = await openTestVault({
    "Hub.md": noteText("hub", "Hub", "## Part"),
    "a.md": noteText("a", "a", body("Hub", "Part")),
    "b.md": noteText("b", "b", body("Hub", "Part")),
  });
  const arrive = async (path: string, id: string, title: string, text: string) => {
    await fs.write(path, new TextEncoder().encode(noteText(id, title, text)));
    await data.applySyncedPathChanges([{ kind: "upsert", path }], async () => () => false);
  };
  let isRenamed = false;
  // Acts at the first read of b.md, when a.md has been rewritten already. The flag is set before
  // any await, because the rename and the arrival cause file steps of their own, which come
  // through here again.
  fs.beforeStep = async ({ operation, path }) => {
    if (isRenamed || operation !== "read" || path !== "b.md") return;
    isRenamed = true;
    await fs.rename("Hub.md", "Way.md");
    await data.applySyncedPathChanges([{ kind: "move", from: "Hub.md", to: "Way.md" }], async () => () => false);
    await arrive("Way.md", "hub", "Way", "## Part o");
  };
  await data.update("hub", {}, "## Part o");
  await data.update("hub", {}, "## Part of it");
  // Splitting gives an empty piece, the frontmatter and the body, so index 2 is the body.
  const texts = () => ["a", "b"].map((id) => fs.texts()[`${id}.md`]!.split("---\n")[2]!.trim());
  // The following stopped halfway: a.md has the first new heading and b.md still the oldest, both
  // under the old title.
  expect(texts()).toEqual([body("Hub", "Part o"), body("Hub", "Part")]);
  // Each note arrives with the heading it had got to, and from there both have to reach the
  // newest: one from Part o, the other from Part.
  await arrive("a.md", "a", "a", body("Way", "Part o"));
  await arrive("b.md", "b", "b", body("Way", "Part"));
  await expect.poll(texts).toEqual([body("Way", "Part of it"), body("Way", "Part of it")]);
  await data.shutdown();
});

// Either way a second a.png appears in Team, and the bare name could then mean that one. The move
// comes from Team/b.png, which this vault has never had.
it.each([
  { what: "bring one of the same name", isRenamed: false },
  { what: "give one of theirs the same name", isRenamed: true },
])(
  "lets notes that only their owner sees go on to show their own pictures when others $what",
  async ({ isRenamed }) => {
    const body = "![[a.png]] ![](a.png) ![[Team/a.png]]";
    const { data, fs } = await openTestVault(
      {
        "Own.md": noteText("own", "Own", body),
        "Typed.md": noteText("typed", "Typed", ""),
        "Team/Secret.md": noteText("secret", "Secret", body).replace("---\n", "---\nprivate: true\n"),
        "Team/Shared.md": noteText("shared", "Shared", body),
        "pics/a.png": "mine",
      },
      { listSharedFolders: async () => ["Team"] },
    );
    await data.applySyncedPathChanges([{ kind: "upsert", path: "Team/Shared.md" }]);
    // Taken before Typed.md is written, and passed on as othersSince with the picture. What is
    // typed here after that moment still gets exact links, whereas Late.md, which comes through
    // sync, doesn't.
    const since = data.now();
    await data.update("typed", {}, body);
    await fs.write("Late.md", new TextEncoder().encode(noteText("late", "Late", body)));
    await fs.write("Team/a.png", new TextEncoder().encode("theirs"));
    const path = "Team/a.png";
    await data.applySyncedPathChanges([
      { kind: "upsert", path: "Late.md" },
      {
        ...(isRenamed ? { kind: "move", from: "Team/b.png", to: path } : { kind: "upsert", path }),
        othersSince: since,
      },
    ]);
    const exact = "![[pics/a.png]] ![](pics/a.png) ![[Team/a.png]]";
    await expect.poll(() => fs.texts()["Team/Secret.md"]).toContain(exact);
    await expect.poll(() => fs.texts()["Own.md"]).toContain(exact);
    await expect.poll(() => fs.texts()["Typed.md"]).toContain(exact);
    // Others see the one, and the other may have been written for the new picture.
    for (const path of ["Team/Shared.md", "Late.md"]) expect(fs.texts()[path]).toContain(body);
    await data.shutdown();
  },
);
